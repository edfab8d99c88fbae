import { html, nothing } from './markup'

type ByName<T extends string, Value> = { [Name in T]?: Value }

/** A row of buttons for choosing one of several values; `now` is the chosen one. */
export const choiceBar = <T extends string>(
  choices: ByName<T, unknown>,
  now: T,
  choose: (one: T) => unknown,
  titles: ByName<T, string> = {},
) =>
  html`<div class="seg" role="group">
    ${(Object.keys(choices) as T[]).map(
      name =>
        html`<button type="button" title=${titles[name] ?? nothing} class=${name === now ? 'active' : ''} aria-pressed=${name === now} @click=${() => choose(name)}>${choices[name]}</button>`,
    )}
  </div>`
