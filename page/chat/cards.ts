import DOMPurify from 'dompurify'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import type { ChatMessage } from '../threads/message'
import {
  copyCodeFromBlock,
  downloadCode,
  downloadMdDoc,
  enviarSelecoesAoPrompt,
  previewFromBlock,
  sendListSelections,
  toggleCodeExpand,
} from './code-actions'

/**
 * What a button in rendered text or in a stored card may do, by the name in its `data-act`. Threads keep these names, so
 * none is ever renamed or used for something else. A feature fills in its own when it loads; where it is missing, its
 * button does nothing.
 */
const ACTS = [
  'copy-code',
  'download-code',
  'preview-code',
  'expand-code',
  'download-document',
  'send-list',
  'send-steps',
  'save-image',
  'open-integrations',
  'task-create',
  'task-edit',
  'task-cancel',
  'task-app',
  'task-board',
] as const
type Act = (typeof ACTS)[number]

/** `source` is the button, or the field whose value changed; `message` the one that holds it. */
export const cardActions: Partial<Record<Act, (source: HTMLElement, message?: ChatMessage) => void>> = {
  'copy-code': copyCodeFromBlock,
  'download-code': downloadCode,
  'preview-code': previewFromBlock,
  'expand-code': toggleCodeExpand,
  'download-document': downloadMdDoc,
  'send-list': sendListSelections,
  'send-steps': enviarSelecoesAoPrompt,
}

/** The one listener for all of them: for clicks and changes of an element that holds rendered text or cards. */
export const carryOut = (event: Event) => {
  const source = (event.target as Element).closest<HTMLElement>('[data-act]')
  if (!source || (event.type === 'change') !== source.matches('input, select, textarea')) return
  const index = source.closest<HTMLElement>('[data-message-index]')?.dataset.messageIndex
  cardActions[source.dataset.act as Act]?.(source, state.currentChatMessages[Number(index)])
}

const purifier = DOMPurify()
purifier.addHook('afterSanitizeAttributes', element => {
  const act = element.getAttribute('data-act')
  if (act && !ACTS.includes(act as Act)) element.removeAttribute('data-act')
  if (element.tagName !== 'A') return
  element.setAttribute('target', '_blank')
  element.setAttribute('rel', 'noopener noreferrer')
})

/** Shows the pictures that a prompt carried, from this device's file store. */
const fillPictures = async (host: Element) => {
  for (const card of host.querySelectorAll<HTMLElement>('.chat-img-card[data-img-storage]')) {
    const file = await fileStorage.getFile(card.dataset.imgStorage!).catch(() => null)
    // Another device has the picture: its name stands here.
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

/**
 * Draws a stored card. It may come from another device or an older build, so it is cleaned each time: nothing in it runs,
 * and no element can pass for one of the page's own.
 */
export const showCard = (host: Element | undefined, markup: string) => {
  if (!host || drawn.get(host) === markup) return
  drawn.set(host, markup)
  host.innerHTML = purifier.sanitize(markup, {
    USE_PROFILES: { html: true, svg: true },
    FORBID_TAGS: ['style', 'form'],
    FORBID_ATTR: ['id', 'name'],
  })
  void fillPictures(host)
}
