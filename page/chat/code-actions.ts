import { announce } from '../kernel/announce'
import { iconHtml } from '../kernel/icon'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import type { Thread } from '../threads/thread'
import { copyText } from './actions'
import { previewCode } from './preview'
import type { FillPrompt } from './prompt'
import { tellBusy } from './turn'

/* What the buttons in rendered text do. Each finds its code or list by its own place in the page. */

/** What the actions of a text's buttons need to know about the place that shows it. */
export interface ActionContext {
  /** The thread that the text belongs to, if any. */
  thread?: Thread
  /** Adds a text to the prompt box of that place. */
  fillPrompt: FillPrompt
}

const wrapper = (button: Element) => button.closest<HTMLElement>('.code-block-wrapper')

/** The code without its syntax highlighting. */
export const codeOf = (button: Element) => wrapper(button)?.querySelector('.code-block')?.textContent ?? ''

export const copyCodeFromBlock = async (button: HTMLElement) => {
  if (!(await copyText(codeOf(button)))) return
  announce(t('Copiado!'))
  button.innerHTML = `${iconHtml('check')}<span>${t('Copiado!')}</span>`
  setTimeout(() => {
    button.innerHTML = iconHtml('copy')
  }, 2000)
}

/** File systems take names of up to 255 bytes, to which browsers add ".crdownload" for a while, and " (1)" to a second copy. */
const MAX_NAME_BYTES = 230

/** Shortens a name that is too long for a file, and keeps its ending. Browsers would call the file just "download". */
const fittingName = (name: string) => {
  const ending = name.match(/\.\w{1,10}$/)?.[0] ?? ''
  const bytes = new TextEncoder().encode(name.slice(0, name.length - ending.length))
  const room = MAX_NAME_BYTES - ending.length
  // With `stream`, the decoder leaves out a character that was cut.
  return bytes.length > room ? new TextDecoder().decode(bytes.subarray(0, room), { stream: true }) + ending : name
}

export const downloadFile = (name: string, type: string, content: BlobPart) => {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([content], { type }))
  link.download = fittingName(name)
  link.click()
  // By then the browser has taken the file, however large it is.
  setTimeout(() => URL.revokeObjectURL(link.href), 4000)
}

export const downloadCode = (button: HTMLElement) => {
  const language = wrapper(button)?.dataset.lang ?? ''
  const ending = language === 'markdown' ? 'md' : /^(?:html|svg|md)$/.test(language) ? language : 'txt'
  downloadFile(`code.${ending}`, 'text/plain', codeOf(button))
}

export const downloadMdDoc = (card: HTMLElement) =>
  downloadFile(
    card.querySelector('.md-dl-name')?.textContent ?? 'documento.md',
    'text/markdown',
    card.dataset.text ?? '',
  )

export const previewFromBlock = (button: HTMLElement, { thread }: ActionContext) => previewCode(codeOf(button), thread)

export const toggleCodeExpand = (button: HTMLElement) => {
  const folded = wrapper(button)?.querySelector('.code-block')?.classList.toggle('collapsed')
  button.innerHTML = folded
    ? `${iconHtml('chevron-down')}${t('Expandir')}`
    : `${iconHtml('chevron-up')}${t('Recolher')}`
}

const ticked = (list: Element) => [...list.querySelectorAll<HTMLInputElement>('input:checked')]

const nothingTicked = () => coopToast(t('Selecione ao menos uma opção.'))

/** Adds the ticked options to the prompt. The list stays enabled, to add more. */
export const sendListSelections = (button: HTMLElement, { fillPrompt }: ActionContext) => {
  const list = button.closest('.sel-list')
  if (!list) return
  const chosen = ticked(list).map(box => `- ${box.dataset.text}`)
  if (!chosen.length) return nothingTicked()
  fillPrompt(chosen.join('\n'))
  coopToast(t('{n} opção(ões) adicionada(s) ao prompt.', { n: chosen.length }))
}

/** A suggested next step as one line, including the details below it. */
const stepOf = (box: Element) => {
  const words = box.nextElementSibling!.cloneNode(true) as Element
  const details = words.querySelector('.md-next-sub')
  details?.remove()
  const step = words.textContent.trim()
  return details ? `${step.replace(/:$/, '')}: ${details.textContent}` : step
}

/** Adds the ticked next steps to the prompt, and disables the panel. */
export const enviarSelecoesAoPrompt = (button: HTMLElement, { thread, fillPrompt }: ActionContext) => {
  const panel = button.closest('.md-next-panel')
  if (!panel) return
  if (thread && state.answering === thread) return tellBusy()
  const chosen = ticked(panel).map(stepOf)
  if (!chosen.length) return nothingTicked()
  fillPrompt(chosen.length > 1 ? chosen.map(text => `- ${text}`).join('\n') : chosen[0])
  panel.classList.add('md-next-sent')
  for (const control of panel.querySelectorAll<HTMLInputElement | HTMLButtonElement>('input, button')) {
    control.disabled = true
  }
  coopToast(t('Seleções enviadas ao prompt. É só revisar e enviar.'))
}
