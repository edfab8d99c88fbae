import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'
import { live } from 'lit-html/directives/live.js'
import { html, redraw } from './markup'

/** Writes to a field only when the record's entry has changed, so that a redraw never replaces what somebody is typing. */
class BoundDirective extends Directive {
  private shown: unknown

  render(..._: [record: object, name: string, then: () => unknown]) {
    return noChange
  }

  override update({ element }: ElementPart, [record, name, then]: [object, string, () => unknown]) {
    const field = element as unknown as { value: unknown; checked: boolean; oninput: unknown }
    const entries = record as Record<string, unknown>
    const property = element.getAttribute('type') === 'checkbox' ? 'checked' : 'value'
    // A select's options are drawn after this: `option` marks the chosen one instead.
    if (!element.matches('select') && entries[name] !== this.shown)
      field[property] = this.shown = entries[name] as never
    field.oninput = () => {
      entries[name] = this.shown = field[property]
      then()
    }
    return noChange
  }
}
const boundDirective = directive(BoundDirective)

/** Binds a field to an entry of a record, both ways: `<input ${bound(record, 'name')} />`. `then` runs after each input. */
export const bound = <T extends object>(record: T, name: keyof T & string, then: () => unknown = redraw) =>
  boundDirective(record, name, then)

/** An option of a select; `chosen` is the select's current value. */
export const option = (chosen: unknown, value: string, label: unknown = value) =>
  html`<option value=${value} .selected=${live(value === chosen)}>${label}</option>`

/** A labelled checkbox. `field` is what `bound` returns. */
export const checkbox = (field: unknown, label: unknown) =>
  html`<label class="row check"><input type="checkbox" ${field} />${label}</label>`

/** The value of the field that an event comes from. */
export const fieldValue = ({ currentTarget }: Event) => (currentTarget as HTMLInputElement).value

/** For the attribute `pattern`: a count as people type it, also with separators, as in 1.000, 1 000 or 10,00,000. */
export const COUNT_PATTERN = String.raw`\s*\d{1,3}((?<mark>[.,'’\s])(\d{2,3}\k<mark>)*\d{3})?\s*|\s*\d+\s*`

/**
 * A count that somebody typed; 0 if nothing, and NaN if it is none, such as 1,5. In a field of the type `number`, browsers take
 * 1.000 for 1, or for nothing.
 */
export const typedCount = (typed: unknown) =>
  new RegExp(`^(${COUNT_PATTERN})?$`).test(String(typed)) ? Number(String(typed).replace(/\D/g, '')) : Number.NaN

/** For a form's submit event: the trimmed values of its fields, by their names. */
export const formValues = ({ currentTarget }: Event): Record<string, string> =>
  Object.fromEntries(
    Array.from(new FormData(currentTarget as HTMLFormElement), ([name, value]) => [name, String(value).trim()]),
  )

/** The file that was just picked. Empties the field, or picking the same file again would fire no event. */
export const pickedFile = ({ currentTarget }: Event) => {
  const field = currentTarget as HTMLInputElement
  const file = field.files?.[0]
  field.value = ''
  return file
}
