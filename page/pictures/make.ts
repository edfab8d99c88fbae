import type { PictureRequest } from '../../common/pictures'
import type { Prompt } from '../chat/prompt'
import { requestAIResponse } from '../chat/reply'
import { type Turn, takeTurn } from '../chat/turn'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { getCurrentImageModel, getCurrentImageProvider } from '../models/providers'
import { changeTimeOf } from '../threads/changes'
import { type ChatMessage, isPrompt, newAnswer, replaceFields, translatableContent } from '../threads/message'
import { getImageRatioSize } from '../threads/modes'
import { isVault, type Thread } from '../threads/thread'
import { cloudOnlyText } from './card'
import { generateImage } from './generate'

/** The request for a picture in this thread, with the present settings. */
const pictureRequestFor = ({ imageRatio = '1:1', imageRes = '' }: Thread, prompt: string): PictureRequest => ({
  prompt,
  size: getImageRatioSize(imageRatio, imageRes),
  provider: getCurrentImageProvider()?.provider ?? '',
  model: getCurrentImageModel(),
})

/** Makes the picture of a message. If that fails, the `old` one comes back. */
const make = async (turn: Turn, message: ChatMessage, old?: ChatMessage) => {
  const picture = message.picture!
  const began = () => {
    if (old) old.nextPicture = picture
    turn.saveSoon()
  }
  const work = async () => {
    const genImageUrl = await generateImage(picture, turn.request, { signal: turn.signal, began })
    delete picture.task
    return { genImageUrl, ...translatableContent({ text: 'Imagem gerada' }, `: ${picture.prompt.slice(0, 100)}`) }
  }
  return (await turn.write(message, work, old)) ? message : null
}

/** Answers a prompt with a picture. Since pictures are made in the cloud, a Vault thread's own model answers in words instead. */
export const requestImageGeneration = (prompt: Prompt) => {
  const { thread, text, message: asked } = prompt
  if (isVault(thread)) {
    coopToast(cloudOnlyText(), undefined, thread)
    return requestAIResponse(prompt)
  }
  if (asked.attachedFiles?.length) {
    coopToast(t('A imagem é feita só a partir do texto: os arquivos anexados não vão junto.'), undefined, thread)
  }
  const picture = pictureRequestFor(thread, text)
  const message = newAnswer({ picture })
  return takeTurn(thread, turn => make(turn, message), undefined, message)
}

/** Whether a picture that was begun is still the one to make: the person has chosen no other format or AI since. */
const isStillWanted = ({ size, provider, model }: PictureRequest, wanted: PictureRequest) =>
  size === wanted.size && (!state.hasChosenImageAi || (provider === wanted.provider && model === wanted.model))

/**
 * Replaces a picture by a new one. If that took too long at an earlier try, or the page was closed, it isn't ordered again, unless
 * the person has chosen another format or AI since.
 */
export const makeAgain = async (message: ChatMessage, thread: Thread) => {
  const { genImageUrl, failure, failureWords, nextPicture, ...rest } = message
  const earlier = thread.messages.slice(0, thread.messages.indexOf(message))
  // A picture that somebody else has made in a room comes without its request, but below its prompt.
  const prompt = message.picture?.prompt ?? earlier.findLast(isPrompt)?.content ?? ''
  const begun = nextPicture ?? message.picture
  const work = (turn: Turn) => {
    const wanted = pictureRequestFor(thread, prompt)
    const picture = begun?.task && isStillWanted(begun, wanted) ? begun : wanted
    const old = genImageUrl ? { ...message } : undefined
    // The new picture counts as a later version of the old one, so it starts with that one's time.
    replaceFields(message, { ...rest, content: '', changedTs: changeTimeOf(message), picture })
    return make(turn, message, old)
  }
  await takeTurn(thread, work, undefined, message)
}
