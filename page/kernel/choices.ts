import { html, nothing } from './markup'

type ByName<T extends string, Value> = { [Name in T]?: Value }

/** A row of buttons for choosing one of several values, of which `chosen` is the current one. */
export const choiceBar = <T extends string>(
  choices: ByName<T, unknown>,
  chosen: T,
  choose: (one: T) => unknown,
  titles: ByName<T, string> = {},
) =>
  html`<div class="seg" role="group">
    ${(Object.keys(choices) as T[]).map(
      name =>
        html`<button type="button" title=${titles[name] ?? nothing} class=${name === chosen ? 'active' : ''} aria-pressed=${name === chosen} @click=${() => choose(name)}>${choices[name]}</button>`,
    )}
  </div>`
