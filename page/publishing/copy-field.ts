import { copyText } from '../chat/actions'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'

/** The id of the field that was just copied. */
let copied = ''

const copy = async (id: string, text: string) => {
  document.querySelector<HTMLInputElement>(`#${id}`)?.select()
  if (!(await copyText(text))) return
  copied = id
  redraw()
  setTimeout(() => {
    copied = ''
    redraw()
  }, 1500)
}

interface CopyFieldOptions {
  label?: string
  /** Classes of the button. */
  look?: string
  mayCopy?: () => boolean
}

/** A read-only text to pass on, such as a link, with a button that copies it. */
export const copyField = (
  id: string,
  text: string,
  { label, look = '', mayCopy = () => true }: CopyFieldOptions,
) => html`<div class="row">
  <input class="field" id=${id} readonly aria-label=${label ?? nothing} .value=${text || '...'} />
  <button class="btn ${look}" ?disabled=${!text} @click=${() => mayCopy() && copy(id, text)}>
    ${icon(copied === id ? 'check' : 'copy')}<span>${copied === id ? t('Copiado!') : t('Copiar')}</span>
  </button>
</div>`
