import { cleanCard } from '../content/clean'
import { fileStorage } from '../kernel/files'
import { newTable, type Row } from '../kernel/table'
import {
  type ActionContext,
  copyCodeFromBlock,
  downloadCode,
  downloadMdDoc,
  enviarSelecoesAoPrompt,
  previewFromBlock,
  sendListSelections,
  toggleCodeExpand,
} from './code-actions'

/**
 * What buttons in rendered text and stored cards do, by their `data-act`. These names are stored with threads, so none may be
 * renamed or reused. If its feature is missing, a button does nothing.
 */
export const cardActions = newTable<
  Row & {
    /** `source` is the button, or the field whose value changed. */
    act(source: HTMLElement, around: ActionContext): void
  }
>()

cardActions.add(
  { name: 'copy-code', act: copyCodeFromBlock },
  { name: 'download-code', act: downloadCode },
  { name: 'preview-code', act: previewFromBlock },
  { name: 'expand-code', act: toggleCodeExpand },
  { name: 'download-document', act: downloadMdDoc },
  { name: 'send-list', act: sendListSelections },
  { name: 'send-steps', act: enviarSelecoesAoPrompt },
)

/** Runs the action of a clicked button or changed field. Listen with it on the element that holds rendered text or cards. */
export const runCardAction = (event: Event, context: ActionContext) => {
  const source = (event.target as Element).closest<HTMLElement>('[data-act]')
  if (!source || (event.type === 'change') !== source.matches('input, select, textarea')) return
  cardActions.get(source.dataset.act!)?.act(source, context)
}

/** Shows the pictures that a prompt carried, from this device's file store. */
const fillPictures = async (host: Element) => {
  for (const card of host.querySelectorAll<HTMLElement>('.chat-img-card[data-img-storage]')) {
    const file = await fileStorage.getFile(card.dataset.imgStorage!).catch(() => null)
    // The picture is on another device, so the card shows only its name.
    if (!file) continue
    const picture = new Image()
    picture.className = 'cimg-preview'
    picture.alt = ''
    picture.src = URL.createObjectURL(new Blob([file], { type: card.dataset.imgMime || 'image/png' }))
    picture.onload = picture.onerror = () => URL.revokeObjectURL(picture.src)
    card.querySelector('.cimg-loading')?.remove()
    card.prepend(picture)
  }
}

const drawn = new WeakMap<Element, string>()

/** Shows a stored card. Each time, it is sanitised: it may come from another device or an older version. */
export const showCard = (host: Element | undefined, markup: string) => {
  if (!host || drawn.get(host) === markup) return
  drawn.set(host, markup)
  host.innerHTML = cleanCard(markup)
  for (const button of host.querySelectorAll<HTMLElement>('[data-act]')) {
    if (!cardActions.get(button.dataset.act!)) button.removeAttribute('data-act')
  }
  void fillPictures(host)
}
