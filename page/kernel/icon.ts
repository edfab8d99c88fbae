import first from 'virtual:icons/first'
import { html, nothing, type TemplateResult } from 'lit-html'
import type icons from 'lucide-static/tags.json'

/** An icon of the set, by its present name or by one that the set keeps from before. */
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

/** An icon as text, for rich text that the chat's renderers write. */
export const iconText = (name: IconName, look = '') =>
  `<svg class="lucide ${look}" viewBox="0 0 24 24" aria-hidden="true">${drawings[name] ?? ''}</svg>`

/** One template an icon and look, so that the browser reads each drawing once, however often it stands on the page. */
const templates = new Map<string, TemplateResult>()

/** Draws an icon of the set by its name. `look` adds classes; `ic-spin` turns it. */
export const icon = (name: IconName, look = '') => {
  const key = `${name} ${look}`
  let template = templates.get(key)
  if (!template) {
    const strings = [iconText(name, look)]
    template = html(Object.assign(strings, { raw: strings }))
    templates.set(key, template)
  }
  return template
}

/** Turns beside what is being waited for. */
export const spinner = () => icon('loader-circle', 'ic-spin')

interface Look {
  /** Classes besides its own. */
  look?: string
  /** What it says to those who point at it, where that is more than its name. */
  title?: string
  /** Whether it is set, for one that switches something. */
  pressed?: boolean
  /** Whether what it opens is open. */
  expanded?: boolean
  disabled?: boolean
  /** It has the focus once its dialog opens. */
  first?: boolean
}

/**
 * The template of each picture's button: one with the drawing in it is quicker than two, one inside the other. Where one takes
 * another's place, it is a new button, which a second click doesn't mean.
 */
const buttons = new Map<string, TemplateStringsArray>()

const buttonOf =
  (picture: IconName | '') =>
  (parts: TemplateStringsArray, ...values: unknown[]) => {
    const key = picture + parts[0]
    let strings = buttons.get(key)
    if (!strings) {
      const all = parts.map(part => part.replace(/^\s*>/, `>${picture && iconText(picture)}`))
      strings = Object.assign(all, { raw: all })
      buttons.set(key, strings)
    }
    return html(strings, ...values)
  }

/** A button that is a picture alone, with a name for those who hear the page. */
export const iconButton = (
  picture: IconName,
  name: string,
  act: (event: MouseEvent) => unknown,
  { look = '', title = name, pressed, expanded, disabled }: Look = {},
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

/** One at the end of a row, named for those who don't see which row it is. */
export const rowAction = (picture: IconName, title: string, of: string, act: () => unknown, look = '') =>
  iconButton(picture, `${title}: ${of}`, act, { title, look })

/** One that says what it does, with a picture or without. */
export const wordButton = (
  words: string,
  act: (event: MouseEvent) => unknown,
  look = '',
  picture: IconName | '' = '',
  { title, disabled, first }: Look = {},
) => buttonOf(picture)`<button
  class="btn ${look}"
  type="button"
  title=${title ?? nothing}
  ?autofocus=${first ?? nothing}
  ?disabled=${disabled ?? nothing}
  @click=${act}
>${words}</button>`
