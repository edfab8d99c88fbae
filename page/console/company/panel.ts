import './panel.css'
import { attempt, type Source } from '../../account/source'
import { choiceBar } from '../../kernel/choices'
import { iconButton, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'

/** One person or record, beside the list that it stands in. */
interface Open {
  /** The record's id, by which its row is marked. */
  of: string
  view: () => unknown
}

export const beside = ownState('consolePanel', () => ({ now: null as Open | null }))

let opener: Element | null = null

/** Shows it in place of the one before. */
export const openPanel = (of: string, view: () => unknown) => {
  const panel = { of, view }
  if (!beside.now) opener = document.activeElement
  beside.now = panel
  redraw(() => document.querySelector<HTMLElement>('.console-panel')?.focus())
  return panel
}

export const closePanel = () => {
  if (!beside.now) return
  beside.now = null
  redraw(() => opener instanceof HTMLElement && opener.focus())
}

export const isOpen = (of: string) => beside.now?.of === of

interface Parts {
  /** Stands before the title. */
  badge?: unknown
  title: unknown
  note?: unknown
  /** Stays in sight above the body. */
  head?: unknown
  body: unknown
  foot?: unknown
  submit?: () => unknown
}

/** What a panel is made of. */
export const panelView = ({ badge, title, note, head, body, foot, submit }: Parts) => html`<form
  class="console-panel"
  tabindex="-1"
  @submit=${async (event: Event) => {
    const form = event.currentTarget as HTMLFormElement
    form.ariaBusy = 'true'
    await submit?.()
    form.ariaBusy = null
  }}
  @keydown=${({ key }: KeyboardEvent) => key === 'Escape' && closePanel()}
>
  <header>
    ${badge}
    <div class="grow"><h2>${title}</h2>${note ? html`<small class="cut">${note}</small>` : nothing}</div>
    ${iconButton('x', t('Fechar'), closePanel)}
  </header>
  ${head}
  <div class="panel-body scroller">${body}</div>
  ${foot ? html`<footer>${foot}</footer>` : nothing}
</form>`

/** What a panel shows of its record at a time. */
interface RecordPart {
  label: string
  /** Stands before the record's name. */
  title: string
  body: unknown
  /** What its button says, and does. Without that, the part is only looked at. */
  yes?: string
  save?: () => Promise<unknown>
  /** A button of its own. */
  foot?: unknown
}

interface OpenRecord<T> {
  list: Source<T[]>
  id: string
  isThis: (one: T) => boolean
  /** What can be limited, without which nothing is saved. */
  limits: Source<unknown>
  tab: string
  /** `false` stands for a part that isn't for whoever looks. `show` leads to another. */
  view: (
    one: T,
    tab: string,
    show: (tab: string) => void,
  ) => Pick<Parts, 'badge' | 'note' | 'foot'> & { name: unknown; parts: Record<string, RecordPart | false> }
}

/** Shows a record of a list in parts, for as long as it stands there. */
export const openRecord = <T>({ list, id, isThis, limits, tab, view }: OpenRecord<T>) => {
  void limits.load()
  void list.load()
  const show = (next: string) => {
    tab = next
    redraw()
  }
  const panel = openPanel(id, () => {
    const record = list.value?.find(isThis)
    if (!record) return undefined
    const { name, parts, foot, ...rest } = view(record, tab, show)
    const all = Object.entries(parts).filter((part): part is [string, RecordPart] => !!part[1])
    const { title, body, yes, save, foot: own } = (all.find(([name]) => name === tab) ?? all[0])[1]
    return panelView({
      ...rest,
      title: html`${title} ${name}`,
      head:
        all.length > 1
          ? choiceBar(Object.fromEntries(all.map(([name, { label }]) => [name, label])), tab, show)
          : nothing,
      body,
      foot: html`${yes ? html`<button class="btn go" ?disabled=${!limits.value}>${yes}</button>` : own || nothing}
        ${wordButton(yes ? t('Cancelar') : t('Fechar'), closePanel, `quiet ${own ? 'spare' : ''}`)}
        ${foot || nothing}`,
      async submit() {
        if (!save) return
        if ((await attempt(save)) && beside.now === panel) closePanel()
        await list.load()
      },
    })
  })
}
