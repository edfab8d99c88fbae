import './panel.css'
import { icon } from '../../kernel/icon'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'

/** One person or record, beside the list that it stands in. */
interface Open {
  /** The record's id, by which its row is marked. */
  of: string
  view: () => unknown
}

declare module '../../kernel/state' {
  interface State {
    consolePanel: Open | null
  }
}
accountState(() => ({ consolePanel: null }))

let opener: Element | null = null

/** Shows it in place of the one before. */
export const openPanel = (of: string, view: () => unknown) => {
  const panel = { of, view }
  if (!state.consolePanel) opener = document.activeElement
  state.consolePanel = panel
  redraw(() => document.querySelector<HTMLElement>('.console-panel')?.focus())
  return panel
}

export const closePanel = () => {
  if (!state.consolePanel) return
  state.consolePanel = null
  redraw(() => opener instanceof HTMLElement && opener.focus())
}

export const isOpen = (of: string) => state.consolePanel?.of === of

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
    ${badge ?? nothing}
    <div class="grow"><h2>${title}</h2>${note ? html`<small class="cut">${note}</small>` : nothing}</div>
    <button class="icon" type="button" title="Fechar" aria-label="Fechar" @click=${closePanel}>${icon('x')}</button>
  </header>
  ${head ?? nothing}
  <div class="panel-body scroller">${body}</div>
  ${foot ? html`<footer>${foot}</footer>` : nothing}
</form>`

/** A row of choices of which one is on. */
export const choiceBar = <T extends string>(choices: [T, unknown][], now: T, choose: (one: T) => unknown) =>
  html`<div class="seg">
    ${choices.map(
      ([name, label]) =>
        html`<button type="button" class=${name === now ? 'active' : ''} aria-pressed=${name === now} @click=${() => choose(name)}>${label}</button>`,
    )}
  </div>`
