import { html } from './markup'

/** A row of choices of which one is on. */
export const choiceBar = <T extends string>(choices: [T, unknown][], now: T, choose: (one: T) => unknown) =>
  html`<div class="seg">
    ${choices.map(
      ([name, label]) =>
        html`<button type="button" class=${name === now ? 'active' : ''} aria-pressed=${name === now} @click=${() => choose(name)}>${label}</button>`,
    )}
  </div>`
