import { newMenu } from '../kernel/menu'
import './header.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import { refocusField } from '../kernel/focus'
import { isMobileLayout, isPhone, openRightDrawer } from '../kernel/frame'
import { type IconName, icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { ownState } from '../kernel/state'
import { newTable, type Piece, pieces, type Row } from '../kernel/table'
import { updateThread } from '../threads/actions'
import { threadCode } from '../threads/code'
import { onActiveThreadChange } from '../threads/open'
import { activeThread, formatDate, type Thread } from '../threads/thread'
import { archiveCurrentThread, saveAsHtml } from './archive'
import { threadKindBadge } from './kind-chooser'
import { promptField } from './prompt'

/** The parts of the top bar after an open thread's title. */
export const threadHeader = newTable<Piece>()

/** The entries of the menu of an open thread. */
export const threadActions = newTable<
  Row & {
    icon: IconName
    /** Portuguese; translated when shown. */
    label: string
    act: (thread: Thread) => void
    /** If this returns false, the entry is hidden. */
    when?: () => boolean
  }
>()

threadActions.add(
  { name: 'panel', order: 18, icon: 'panel-right', label: 'Abrir painel', act: openRightDrawer, when: isPhone },
  { name: 'archive', order: 50, icon: 'archive', label: 'Arquivar', act: archiveCurrentThread },
  {
    name: 'export',
    order: 60,
    icon: 'download',
    label: 'Salvar HTML',
    act: saveAsHtml,
    when: () => !!services.exporting,
  },
)

/** The title while it is being typed. Neither a redraw nor a title that a model gives meanwhile replaces it. */
const moduleState = ownState('threadHeader', () => ({ typedTitle: null as { thread: Thread; text: string } | null }))

/** Saves the title that was typed. An empty one is ignored. */
const updateChatTitle = () => {
  const { thread, text } = moduleState.typedTitle ?? {}
  moduleState.typedTitle = null
  if (thread && text?.trim() && text.trim() !== thread.title) {
    void updateThread(thread.id, 'title', text)
  }
  redraw()
}
onActiveThreadChange(updateChatTitle)

const titleTooltip = (thread: Thread) => {
  const texts = [`#${threadCode(thread)}`, `${t('Atualizado:')} ${formatDate(thread.updatedAt)}`]
  if (thread.lastDownloaded) texts.push(`${t('Último download:')} ${formatDate(thread.lastDownloaded)}`)
  return texts.join(' · ')
}

const titleField = (thread: Thread) => {
  const text = moduleState.typedTitle?.thread === thread ? moduleState.typedTitle.text : thread.title
  const handleKey = (event: KeyboardEvent) => {
    if (event.isComposing) return
    if (event.key === 'Escape') moduleState.typedTitle = null
    if (event.key !== 'Escape' && event.key !== 'Enter') return
    // The focus moves to the prompt box, which must not get this key.
    event.preventDefault()
    ;(event.target as HTMLElement).blur()
    refocusField(promptField())
  }
  // The invisible copy of the text gives the field its width.
  return html`<h1 class="thread-title" title=${titleTooltip(thread)}>
    <span aria-hidden="true">${text}</span>
    <input
      aria-label="Título da thread"
      autocomplete="off"
      .value=${live(text)}
      @input=${(event: Event) => {
        moduleState.typedTitle = { thread, text: (event.target as HTMLInputElement).value }
        redraw()
      }}
      @keydown=${handleKey}
      @blur=${updateChatTitle}
    />
  </h1>`
}

const menu = newMenu('.thread-menu')

const actionsMenu = () => {
  const thread = activeThread()
  const label = isMobileLayout() ? t('Ações') : t('Mais ações')
  return html`<div class="thread-menu">
    ${iconButton('ellipsis', label, () => menu.toggle(), { expanded: menu.open })}
    ${
      menu.open && thread
        ? html`<div class="menu">
            ${threadActions.rows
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

threadHeader.add(
  { name: 'kind', order: 10, view: threadKindBadge },
  { name: 'gap', order: 50, view: () => html`<span class="grow"></span>` },
  { name: 'actions', order: 90, view: actionsMenu },
)

/** Returns to the grid. After a key press, the focus moves to the thread's card there. */
const back = ({ id }: Thread, event: MouseEvent) => {
  showScreen('grid')
  if (!event.detail) redraw(() => document.querySelector<HTMLElement>(`.card[data-id="${id}"] .continue-btn`)?.focus())
}

/** The open thread's part of the top bar. */
export const chatHeader = () => {
  const thread = activeThread()
  if (!thread) return ''
  return html`<div class="thread-head">
    <div class="row parts" id="chatHeader">
      ${iconButton('arrow-left', t('Voltar'), event => back(thread, event))}
      ${keyed(thread.id, titleField(thread))} ${pieces(threadHeader)}
    </div>
  </div>`
}
