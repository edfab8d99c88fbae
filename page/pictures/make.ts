import type { WantedPicture } from '../../common/pictures'
import { stoppedEarly, unlessClosing } from '../chat/errors'
import type { Prompt } from '../chat/prompt'
import { failed, requestAIResponse } from '../chat/reply'
import { takeTurn } from '../chat/turn'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { getCurrentImageModel, getCurrentImageProvider } from '../models/providers'
import { clockOf } from '../threads/changes'
import { type ChatMessage, newMessage, replaceFields } from '../threads/message'
import { getImageRatioSize } from '../threads/modes'
import { storeThread } from '../threads/store'
import { activeThread, getThreadKind, type Thread } from '../threads/thread'
import { generateImage } from './generate'

/** What a picture of this thread is asked for with, as everything is chosen now. */
const wantedFor = ({ imageRatio = '1:1', imageRes = '' }: Thread, prompt: string): WantedPicture => ({
  prompt,
  size: getImageRatioSize(imageRatio, imageRes),
  provider: getCurrentImageProvider()?.provider ?? '',
  model: getCurrentImageModel(),
})

/** Has the picture of a message made, in the thread that asked. Where that fails, the `old` one comes back. */
const make = (thread: Thread, message: ChatMessage, old?: ChatMessage) =>
  takeTurn(thread, async turn => {
    const wanted = message.picture!
    if (!thread.messages.includes(message)) thread.messages.push(message)
    turn.open(message, () => old ?? { ...message, ...failed(stoppedEarly()) })
    void storeThread(thread)
    redraw()
    let address = ''
    let failure = ''
    try {
      address = await generateImage(wanted, turn.request, { signal: turn.signal, began: turn.grew })
    } catch (error) {
      if (!turn.signal.aborted) await unlessClosing()
      failure = turn.signal.aborted ? stoppedEarly() : (error as Error).message
    }
    if (!turn.stands()) return null
    turn.close(message)
    if (address) {
      delete wanted.task
      message.genImageUrl = address
      message.content = `${t('Imagem gerada')}: ${wanted.prompt.slice(0, 100)}`
    } else if (old) {
      replaceFields(message, old)
      coopToast(failure)
    } else Object.assign(message, failed(failure))
    // A newer copy of the thread may have come from elsewhere without it.
    if (!thread.messages.includes(message)) thread.messages.push(message)
    return address ? message : null
  })

/** Answers a prompt with a picture. Pictures are made in the cloud: what a Vault thread asks for stays with its own model. */
export const requestImageGeneration = (prompt: Prompt) => {
  const { thread, text, reply } = prompt
  if (getThreadKind(thread) === 'cofre') {
    coopToast(
      t('Imagens são feitas na nuvem, e esta thread é privada (Modo Cofre): só o texto vai para o seu servidor local.'),
    )
    return requestAIResponse(thread, prompt)
  }
  const picture = wantedFor(thread, text)
  return make(thread, newMessage({ ...reply, role: 'ai', content: '', ts: Date.now(), picture }))
}

/** Makes another picture in the place of this one, or goes on with one that took too long. */
export const makeAgain = async (message: ChatMessage) => {
  const thread = activeThread()
  if (!thread || !message.picture) return
  const old = { ...message }
  const { prompt, task } = message.picture
  const { genImageUrl, failure, ...rest } = message
  const picture = task ? message.picture : wantedFor(thread, prompt)
  // The new picture is a later version of the old one.
  replaceFields(message, { ...rest, content: '', changedTs: clockOf(message), picture })
  if (!(await make(thread, message, genImageUrl ? old : undefined))) replaceFields(message, old)
}
