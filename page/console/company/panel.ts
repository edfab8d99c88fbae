import './panel.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { runOrAlert, type Source } from '../../account/source'
import { choiceBar } from '../../kernel/choices'
import { iconButton, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import type { RecordEdit } from './record-edit'

/** The open panel beside a list, with one of its records. */
interface OpenPanel {
  /** The record's id, by which its row is marked. */
  id: string
  view: () => unknown
}

export const sidePanel = ownState('consolePanel', () => ({ now: null as OpenPanel | null }))

let opener: Element | null = null

/** Opens a panel for the record with this id, in place of any other panel. */
export const openPanel = (id: string, view: () => unknown) => {
  const panel = { id, view }
  if (!sidePanel.now) opener = document.activeElement
  sidePanel.now = panel
  redraw(() => document.querySelector<HTMLElement>('.console-panel')?.focus())
  return panel
}

export const closePanel = () => {
  if (!sidePanel.now) return
  sidePanel.now = null
  redraw(() => opener instanceof HTMLElement && opener.focus())
}

export const isOpen = (id: string) => sidePanel.now?.id === id

interface PanelContent {
  /** Shows before the title. */
  badge?: unknown
  title: unknown
  note?: unknown
  /** Stays in sight above the body. */
  head?: unknown
  body: unknown
  foot?: unknown
  submit?: () => unknown
}

/** The layout of a panel. */
export const panelView = ({ badge, title, note, head, body, foot, submit }: PanelContent) => html`<form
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

/** A tab in the panel of a record. */
interface RecordPart {
  label: string
  /** Shows before the record's name. */
  title: string
  body: unknown
  /** What is edited in this tab, and the action and label of its save button. */
  saving?: { edit: RecordEdit<object>; save(): Promise<unknown>; label: string }
  /** Another button, for a tab without a save button. */
  foot?: unknown
}

interface OpenRecord<T> {
  list: Source<T[]>
  id: string
  isThis: (one: T) => boolean
  /** What can be limited. Nothing can be saved until this is loaded. */
  limits: Source<unknown>
  tab: string
  /** A tab that the admin may not see is `false`. `show` opens another tab. */
  view: (
    one: T,
    tab: string,
    show: (tab: string) => void,
  ) => Pick<PanelContent, 'badge' | 'note' | 'foot'> & { name: unknown; parts: Record<string, RecordPart | false> }
}

/** Opens the panel of a record, with tabs. It is empty once the record is no longer in the list. */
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
    const { name, parts, foot, ...layout } = view(record, tab, show)
    const tabs = Object.entries(parts).filter((part): part is [string, RecordPart] => !!part[1])
    const { title, body, saving, foot: extraButton } = (tabs.find(([name]) => name === tab) ?? tabs[0])[1]
    return panelView({
      ...layout,
      title: html`${title} ${name}`,
      head:
        tabs.length > 1
          ? choiceBar(Object.fromEntries(tabs.map(([name, { label }]) => [name, label])), tab, show)
          : nothing,
      body,
      foot: html`${
        // Each tab has its own button, or the second click of a double click would also save the tab that shows next.
        saving
          ? keyed(saving.label, html`<button class="btn go" ?disabled=${!limits.value}>${saving.label}</button>`)
          : extraButton || nothing
      }
        ${wordButton(saving ? t('Cancelar') : t('Fechar'), closePanel, `quiet ${extraButton ? 'spare' : ''}`)}
        ${foot || nothing}`,
      // A second click while it is being saved would save the state before the first one.
      submit: () =>
        saving?.edit.work.run(async () => {
          const { edit, save } = saving
          if (await runOrAlert(save)) {
            // From now on, the tab follows the list again, which is loaded below.
            edit.now = structuredClone(edit.before)
            // What was edited in another tab isn't saved yet, and would be lost with the panel.
            const unsaved = tabs.find(([, part]) => part.saving?.edit.hasChanges)
            if (sidePanel.now === panel) {
              if (!unsaved) closePanel()
              else {
                show(unsaved[0])
                coopToast(t('Salvo. Nesta aba também há mudanças por salvar.'))
              }
            }
          }
          await list.load()
          return undefined
        }),
    })
  })
}
