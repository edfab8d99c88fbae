import { noChange } from 'lit-html'
import { Directive, directive, type PropertyPart } from 'lit-html/directive.js'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { assignThreadToFolder, updateThread } from '../threads/actions'
import type { ListedThread } from '../threads/cards'
import { folderById, folderDisplayName } from '../threads/folder'
import { limitWords } from './title-words'

/** The text of a field that is edited in place: `.value=${editableText(text)}`. While the field has the focus, its text stays. */
class EditableText extends Directive {
  render(text: string) {
    return text
  }

  override update({ element, name }: PropertyPart, [text]: [string]) {
    const field = element as unknown as Record<string, string>
    if (document.activeElement !== element && field[name] !== text) field[name] = text
    return noChange
  }
}
export const editableText = directive(EditableText)

/** Enter saves the text of a field, and Escape restores the `stored` one. */
const leaveOnKey = (stored: string) => (event: KeyboardEvent) => {
  if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
  event.preventDefault()
  const field = event.target as HTMLInputElement
  if (event.key === 'Escape') field.value = stored
  field.blur()
}

/** The title before the last input. */
let before = ''

const limitTitle = (event: InputEvent) => {
  const field = event.target as HTMLInputElement
  const limited = event.isComposing ? null : limitWords(before, field.value)
  if (!limited) return
  field.value = limited.text
  field.setSelectionRange(limited.caret, limited.caret)
}

/** Stores a title that was edited. If it is empty, the field shows the last one again. */
const storeTitle = ({ id, title }: ListedThread, event: Event) => {
  const field = event.target as HTMLInputElement
  const text = field.value.trim()
  if (text && text !== title) void updateThread(id, 'title', text)
  else field.value = title
}

export const titleField = (thread: ListedThread) => html`<input
  class="title"
  maxlength="120"
  autocomplete="off"
  spellcheck="false"
  aria-label="Título"
  title=${thread.title}
  .value=${editableText(thread.title)}
  @beforeinput=${(event: InputEvent) => {
    if (!event.isComposing) before = (event.target as HTMLInputElement).value
  }}
  @input=${limitTitle}
  @compositionend=${limitTitle}
  @keydown=${leaveOnKey(thread.title)}
  @change=${(event: Event) => storeTitle(thread, event)}
/>`

export const aboutField = ({ id, desc }: ListedThread, hasLine: boolean) => {
  const line = desc.replace(/\s*\n\s*/g, ' ')
  return html`<input
    class="minor about ${hasLine ? '' : 'none'}"
    maxlength="140"
    autocomplete="off"
    placeholder="Descrição"
    aria-label="Descrição"
    title=${desc || t('Descrição')}
    .value=${editableText(line)}
    @keydown=${leaveOnKey(line)}
    @change=${(event: Event) => updateThread(id, 'desc', (event.target as HTMLInputElement).value)}
  />`
}

export const folderField = ({ id, folder }: ListedThread) => {
  const chosen = folderById(folder)
  return html`<label class="folder-pick ${chosen ? '' : 'none'}" style=${chosen ? `--folder: ${chosen.color}` : ''}>
    <select
      title="Projeto"
      aria-label="Projeto"
      @change=${(event: Event) => assignThreadToFolder(id, (event.target as HTMLSelectElement).value)}
    >
      <option value="" .selected=${!chosen}>Sem projeto</option>
      ${state.folders.map(
        one => html`<option value=${one.id} .selected=${one === chosen}>${folderDisplayName(one)}</option>`,
      )}
    </select>
  </label>`
}
