import first from 'virtual:icons/first'
import { html, nothing, type TemplateResult } from 'lit-html'
import type icons from 'lucide-static/tags.json'

/** A name of the icon set: a present one, or one of these former ones, which the set still has. */
export type IconName =
  | keyof typeof icons
  | 'building-2'
  | 'circle-alert'
  | 'circle-help'
  | 'history'
  | 'home'
  | 'link-2-off'
  | 'music'
  | 'shield-alert'
  | 'smile'
  | 'trash-2'
  | 'triangle-alert'

/** The drawings that are loaded: those of the sign-in, until `all-icons.ts` adds the others. */
export const drawings = { ...first }

/** An icon as an HTML string, for code that composes markup as text. */
export const iconHtml = (name: IconName, look = '') =>
  `<svg class="lucide ${look}" viewBox="0 0 24 24" aria-hidden="true">${drawings[name] ?? ''}</svg>`

/** One template per icon and look, so that the browser parses each drawing once, however often it is on the page. */
const templates = new Map<string, TemplateResult>()

/** Draws an icon. `look` adds classes, such as `ic-spin`, which makes it turn. */
export const icon = (name: IconName, look = '') => {
  const key = `${name} ${look}`
  let template = templates.get(key)
  if (!template) {
    const strings = [iconHtml(name, look)]
    template = html(Object.assign(strings, { raw: strings }))
    templates.set(key, template)
  }
  return template
}

export const spinner = () => icon('loader-circle', 'ic-spin')

interface ButtonOptions {
  /** More classes for the button. */
  look?: string
  /** The tooltip, if it isn't the button's name. */
  title?: string
  /**
   * What a button with words would do, as far as only the text around it says so. Screen readers say it with the button, since the
   * Tab key reaches that without passing the text.
   */
  about?: string
  /** For a button that switches something on and off: whether that is on. */
  pressed?: boolean
  /** For a button that opens something: whether that is open. */
  expanded?: boolean
  disabled?: boolean
  /** Whether the button gets the focus when its dialog opens. */
  autofocus?: boolean
}

/**
 * Templates of buttons by their icon, since one with the drawing in it is faster than a nested one. It also makes lit-html create
 * a new element where one icon replaces another, so that the second click of a double click doesn't press the new button.
 */
const buttons = new Map<string, TemplateStringsArray>()

const buttonOf =
  (picture: IconName | '') =>
  (parts: TemplateStringsArray, ...values: unknown[]) => {
    const key = picture + parts[0]
    let strings = buttons.get(key)
    if (!strings) {
      const texts = parts.map(part => part.replace(/^\s*>/, `>${picture && iconHtml(picture)}`))
      strings = Object.assign(texts, { raw: texts })
      buttons.set(key, strings)
    }
    return html(strings, ...values)
  }

/** A button with only an icon. Screen readers say its `name`. */
export const iconButton = (
  picture: IconName,
  name: string,
  act: (event: MouseEvent) => unknown,
  { look = '', title = name, pressed, expanded, disabled }: ButtonOptions = {},
) => buttonOf(picture)`<button
  class="icon ${look}"
  type="button"
  title=${title}
  aria-label=${name}
  aria-pressed=${pressed ?? nothing}
  aria-expanded=${expanded ?? nothing}
  ?disabled=${disabled ?? nothing}
  @click=${act}
></button>`

/** An icon button at the end of a list's row. Screen readers also say which row it is for. */
export const rowAction = (picture: IconName, title: string, row: string, act: () => unknown, look = '') =>
  iconButton(picture, `${title}: ${row}`, act, { title, look })

/** A button with words on it, and with an icon if `picture` names one. */
export const wordButton = (
  words: string,
  act: (event: MouseEvent) => unknown,
  look = '',
  picture: IconName | '' = '',
  { title, about, disabled, autofocus }: ButtonOptions = {},
) => buttonOf(picture)`<button
  class="btn ${look}"
  type="button"
  title=${title ?? nothing}
  aria-description=${about || nothing}
  ?autofocus=${autofocus ?? nothing}
  ?disabled=${disabled ?? nothing}
  @click=${act}
>${words}</button>`
