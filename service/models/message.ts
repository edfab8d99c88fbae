import { END_OF_DATA, type ModelMessage } from '../../common/chat'
import type { Completion, Turn } from '../../common/completions'
import { answering } from '../memory'

/** The content of a turn. It has none if the model only calls tools. */
export type Said = Pick<Turn, 'content'>

export const textOf = ({ content }: Said) =>
  typeof content === 'string'
    ? content
    : (content ?? []).map(({ type, text }) => (type === 'text' ? `${text}` : '')).join('\n')

/** A prompt as the person wrote it, without the data that the page put in front of it. */
export const withoutData = (text: string) => text.split(END_OF_DATA).at(-1)!.trimStart()

export const picturesOf = ({ content }: Said) =>
  typeof content === 'string' ? 0 : (content ?? []).filter(({ type }) => type === 'image_url').length

/** Wraps a text in the form in which APIs return a complete answer. */
export const whole = (content: string): Completion => ({ choices: [{ message: { role: 'assistant', content } }] })

/** Frees the memory of a conversation once the API has received it: the answer may take minutes. */
export const letGo = (...messages: Said[][]) => {
  for (const list of messages) list.length = 0
  answering.getStore()?.letGo()
}

/** Adds a system message right before the last question, so that the API's cache of the turns above stays valid. */
export const tellBefore = (messages: ModelMessage[], content?: string) => {
  const at = messages.findLastIndex(({ role }) => role === 'user')
  if (content && at >= 0) messages.splice(at, 0, { role: 'system', content })
}
