import { noChange } from 'lit-html'
import { Directive, directive, type PropertyPart } from 'lit-html/directive.js'

/**
 * The text of a field that is edited in place: `.value=${typed(text)}`. A field that has the focus belongs to the
 * person who types; it takes the stored text again once it was left.
 */
class Typed extends Directive {
  render(text: string) {
    return text
  }

  override update({ element, name }: PropertyPart, [text]: [string]) {
    const field = element as unknown as Record<string, string>
    if (document.activeElement !== element && field[name] !== text) field[name] = text
    return noChange
  }
}
export const typed = directive(Typed)
