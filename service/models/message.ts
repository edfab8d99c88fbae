import { END_OF_DATA, type ModelMessage } from '../../common/chat'
import type { Completion, CompletionMessage } from '../../common/completions'
import { memoryShare } from '../memory'

/** The content of a turn. It has none if the model only calls tools. */
export type WithContent = Pick<CompletionMessage, 'content'>

export const textOf = ({ content }: WithContent) =>
  typeof content === 'string'
    ? content
    : (content ?? []).map(({ type, text }) => (type === 'text' ? `${text}` : '')).join('\n')

/** A prompt as the person wrote it, without the data that the page put in front of it. */
export const withoutPageData = (text: string) => text.split(END_OF_DATA).at(-1)!.trimStart()

export const countPictures = ({ content }: WithContent) =>
  typeof content === 'string' ? 0 : (content ?? []).filter(({ type }) => type === 'image_url').length

/** Wraps a text in the form in which APIs return a complete answer. */
export const asCompletion = (content: string): Completion => ({
  choices: [{ message: { role: 'assistant', content } }],
})

/** Frees the memory of a conversation once the API has received it: the answer may take minutes. */
export const freeMessages = (...messages: WithContent[][]) => {
  for (const list of messages) list.length = 0
  memoryShare.getStore()?.reset()
}

/** Adds a system message right before the last question, so that the API's cache of the turns above stays valid. */
export const insertBeforeQuestion = (messages: ModelMessage[], content?: string) => {
  const at = messages.findLastIndex(({ role }) => role === 'user')
  if (content && at >= 0) messages.splice(at, 0, { role: 'system', content })
}
