import { html, nothing } from './markup'

export type Choice<T = string> = [name: T, label: unknown, title?: string]

/** A row of choices of which one is on. */
export const choiceBar = <T extends string>(choices: Choice<T>[], now: T, choose: (one: T) => unknown) =>
  html`<div class="seg">
    ${choices.map(
      ([name, label, title = nothing]) =>
        html`<button type="button" title=${title} class=${name === now ? 'active' : ''} aria-pressed=${name === now} @click=${() => choose(name)}>${label}</button>`,
    )}
  </div>`
