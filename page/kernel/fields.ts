import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart } from 'lit-html/directive.js'
import { live } from 'lit-html/directives/live.js'
import { html, redraw } from './markup'

/** A field keeps what somebody types in it until the record says something else. */
class Bound extends Directive {
  private shown: unknown

  render(..._: [record: object, name: string, then: () => unknown]) {
    return noChange
  }

  override update({ element }: ElementPart, [record, name, then]: [object, string, () => unknown]) {
    const field = element as unknown as { value: unknown; checked: boolean; oninput: unknown }
    const entries = record as Record<string, unknown>
    const own = element.getAttribute('type') === 'checkbox' ? 'checked' : 'value'
    // What a list offers stands in it only after this: `option` says which one is chosen.
    if (!element.matches('select') && entries[name] !== this.shown) field[own] = this.shown = entries[name] as never
    field.oninput = () => {
      entries[name] = this.shown = field[own]
      then()
    }
    return noChange
  }
}
const into = directive(Bound)

/** Makes a field show an entry of a record, and write there what somebody types, ticks or chooses: `<input ${bound(record, 'name')} />`. */
export const bound = <T extends object>(record: T, name: keyof T & string, then: () => unknown = redraw) =>
  into(record, name, then)

/** Something that a list offers; `now` is what is chosen there. */
export const option = (now: unknown, value: string, label: unknown = value) =>
  html`<option value=${value} .selected=${live(value === now)}>${label}</option>`

/** A box to tick, which `field` binds to its record. */
export const tick = (field: unknown, label: unknown) =>
  html`<label class="row check"><input type="checkbox" ${field} />${label}</label>`

/** What stands in the field that somebody just changed. */
export const fieldValue = ({ currentTarget }: Event) => (currentTarget as HTMLInputElement).value

/** What stands in the fields of a form that is being sent, by their names, without the spaces around it. */
export const typedIn = ({ currentTarget }: Event): Record<string, string> =>
  Object.fromEntries(
    Array.from(new FormData(currentTarget as HTMLFormElement), ([name, value]) => [name, String(value).trim()]),
  )

/** The file that somebody just picked. The same one can be picked again. */
export const pickedFile = ({ currentTarget }: Event) => {
  const field = currentTarget as HTMLInputElement
  const file = field.files?.[0]
  field.value = ''
  return file
}
