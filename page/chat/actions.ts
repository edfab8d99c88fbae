import { withoutMarkers } from '../content/markers'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { ownState } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import type { ChatMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import { addLog, dateText, type Thread } from '../threads/thread'
import { stopIfHidden } from './turn'

/** Whether the notice about hidden messages was closed. Going back to another prompt shows it again. */
export const banner = ownState('restoreBanner', () => ({ _restoreBannerDismissed: false }))

/** Copies without the clipboard API, which pages over plain HTTP don't have. */
const copyBySelecting = (text: string) => {
  const focused = document.activeElement as HTMLElement | null
  const field = document.createElement('textarea')
  field.value = text
  field.style.cssText = 'position: fixed; opacity: 0'
  // While a dialog is open, nothing outside of it can be selected.
  const place = focused?.closest('dialog') ?? document.body
  place.append(field)
  field.select()
  const copied = document.execCommand('copy')
  field.remove()
  focused?.focus({ preventScroll: true })
  return copied
}

/** Copies a text, and resolves to whether that worked. If not, the person is told to copy it by hand. */
export const copyText = async (text: string) => {
  const copied = await (navigator.clipboard?.writeText(text) ?? Promise.reject()).then(
    () => true,
    () => copyBySelecting(text),
  )
  if (!copied) coopToast(t('O navegador não deixou copiar. Marque o texto e copie.'))
  return copied
}

export const copyResponse = async (message: ChatMessage) => {
  const text = withoutMarkers(message.content ?? '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  if (await copyText(text)) coopToast(t('Resposta copiada!'))
}

export const rateResponse = (thread: Thread, message: ChatMessage, stars: number) => {
  const at = thread.messages.indexOf(message)
  if (at < 0) return
  thread.ratings[at] = stars
  void saveThread(thread)
  // Stars for a generated picture say nothing about how the person likes answers to be written.
  if (message.role === 'ai' && !message.genImageUrl) {
    services.skills?.styleRegisterRating(stars, message.content ?? '', thread)
  }
}

export const toggleFavoriteMessage = (thread: Thread, message: ChatMessage) => {
  const at = thread.messages.indexOf(message)
  if (at < 0) return
  const others = thread.favorites.filter(favorite => favorite.messageIndex !== at)
  if (others.length === thread.favorites.length) {
    const kind = message.role === 'ai' ? 'ai' : 'user'
    others.push({ content: message.content ?? '', timestamp: dateText(), messageIndex: at, kind })
  }
  thread.favorites = others
  void saveThread(thread)
}

export const removeFavoriteFromList = (thread: Thread, at: number) => {
  if (!thread.favorites[at]) return
  thread.favorites.splice(at, 1)
  void saveThread(thread)
}

const setHidden = (message: ChatMessage, hidden: boolean) => {
  if (!!message.inactive === hidden) return 0
  if (hidden) message.inactive = true
  else delete message.inactive
  return 1
}

/** Goes back to an earlier prompt: the messages after it are hidden, from models too, and can be restored. */
export const restoreToActivity = (thread: Thread, at: number) => {
  const promptIndex = thread.activities[at]?.messageIndex
  if (promptIndex === undefined) return
  let hidden = 0
  thread.messages.forEach((message, index) => {
    if (index > promptIndex) hidden += setHidden(message, true)
    else setHidden(message, false)
  })
  stopIfHidden(thread)
  banner._restoreBannerDismissed = false
  addLog(thread, 'restore', 'Voltou ao prompt ({n} mensagens ocultadas)', { n: hidden })
  void saveThread(thread)
}

export const restoreAllMessages = (thread: Thread) => {
  const restored = thread.messages.reduce((count, message) => count + setHidden(message, false), 0)
  banner._restoreBannerDismissed = false
  if (restored) addLog(thread, 'restore', 'Restaurou {n} mensagens', { n: restored })
  void saveThread(thread)
}

export const toggleMessageActive = (thread: Thread, message: ChatMessage) => {
  setHidden(message, !message.inactive)
  void saveThread(thread)
}

export const dismissRestoreBanner = () => {
  banner._restoreBannerDismissed = true
  redraw()
}
