import { newMenu } from '../kernel/menu'
import './header.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import { addTo, isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { archiveCurrentThread, saveAsHtml } from './archive'
import { threadCode } from './code'
import { threadKindBadge } from './kind'
import { onThreadChange, switchView } from './open'
import { saveThread } from './store'
import { activeThread, type Thread } from './thread'

/** What stands in the top bar behind an open thread's title. Features add theirs with `addTo` when they load. */
export const threadHeader: { order: number; view: () => unknown }[] = []

/** An entry of the menu of an open thread. Features add theirs when they load. */
export interface ThreadAction {
  order: number
  icon: string
  /** Portuguese; translated when shown. */
  label: string
  act: (thread: Thread) => void
  /** Whether it shows at all. */
  when?: () => boolean
}

const actions: ThreadAction[] = []

export const addThreadAction = (action: ThreadAction) => {
  actions.push(action)
  actions.sort((a, b) => a.order - b.order)
}

addThreadAction({ order: 50, icon: 'archive', label: 'Arquivar', act: archiveCurrentThread })
addThreadAction({
  order: 60,
  icon: 'download',
  label: 'Salvar HTML',
  act: () => void saveAsHtml(),
  when: () => !!services.exporting,
})
addThreadAction({
  order: 70,
  icon: 'globe',
  label: 'Link público',
  act: thread => services.publishing?.openDialog(thread),
  when: () => !!services.publishing,
})

/** A title that is being typed: neither a redraw nor a name that a model gives meanwhile takes it away. */
let typed: { thread: Thread; text: string } | null = null

/** Gives the open thread the title that was typed. An empty one is no name, so the last one stays. */
const updateChatTitle = () => {
  const { thread, text } = typed ?? {}
  typed = null
  if (thread && text?.trim() && text.trim() !== thread.title) {
    thread.title = text.trim()
    void saveThread(thread)
  }
  redraw()
}
onThreadChange(updateChatTitle)

const about = (thread: Thread) => {
  const texts = [`#${threadCode(thread)}`, `${t('Atualizado:')} ${thread.updatedAt}`]
  if (thread.lastDownloaded) texts.push(`${t('Último download:')} ${thread.lastDownloaded}`)
  return texts.join(' · ')
}

const titleField = (thread: Thread) => {
  const text = typed?.thread === thread ? typed.text : thread.title
  const key = (event: KeyboardEvent) => {
    if (event.isComposing) return
    if (event.key === 'Escape') typed = null
    if (event.key === 'Escape' || event.key === 'Enter') (event.target as HTMLElement).blur()
  }
  // The unseen copy of the text gives the field its width.
  return html`<h1 class="thread-title" title=${about(thread)}>
    <span aria-hidden="true">${text}</span>
    <input
      aria-label="Título da thread"
      autocomplete="off"
      .value=${live(text)}
      @input=${(event: Event) => {
        typed = { thread, text: (event.target as HTMLInputElement).value }
        redraw()
      }}
      @keydown=${key}
      @blur=${updateChatTitle}
    />
  </h1>`
}

const menu = newMenu('.thread-menu')

const actionsMenu = () => {
  const thread = activeThread()
  const label = isMobileLayout() ? t('Ações') : t('Mais ações')
  return html`<div class="thread-menu">
    <button class="icon" title=${label} aria-label=${label} aria-expanded=${menu.open} @click=${() => menu.toggle()}>
      ${icon('ellipsis')}
    </button>
    ${
      menu.open && thread
        ? html`<div class="menu">
            ${actions
              .filter(action => action.when?.() ?? true)
              .map(
                action => html`<button
                  @click=${() => {
                    menu.toggle(false)
                    action.act(thread)
                  }}
                >${icon(action.icon)} ${t(action.label)}</button>`,
              )}
          </div>`
        : ''
    }
  </div>`
}

addTo(threadHeader, 10, threadKindBadge)
addTo(threadHeader, 50, () => html`<span class="grow"></span>`)
addTo(threadHeader, 90, actionsMenu)

/** Who uses the keyboard goes on from the card of the thread that they leave. */
const back = ({ id }: Thread, event: MouseEvent) => {
  switchView('grid')
  if (!event.detail) redraw(() => document.querySelector<HTMLElement>(`.card[data-id="${id}"] .continue-btn`)?.focus())
}

/** The open thread's part of the top bar. */
export const chatHeader = () => {
  const thread = activeThread()
  if (!thread) return ''
  return html`<div class="thread-head" id="chatHeader">
    <button class="icon" title="Voltar" aria-label="Voltar" @click=${(event: MouseEvent) => back(thread, event)}>
      ${icon('arrow-left')}
    </button>
    ${keyed(thread.id, titleField(thread))} ${threadHeader.map(piece => piece.view())}
  </div>`
}
