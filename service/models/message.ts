import { END_OF_DATA, type ModelMessage } from '../../common/chat'
import type { Completion, Turn } from '../../common/completions'
import { answering } from '../memory'

/** Whoever only calls tools says nothing. */
export type Said = Pick<Turn, 'content'>

export const textOf = ({ content }: Said) =>
  typeof content === 'string'
    ? content
    : (content ?? []).map(({ type, text }) => (type === 'text' ? `${text}` : '')).join('\n')

/** What somebody wrote themselves, without data that goes along in front of it. */
export const withoutData = (text: string) => text.split(END_OF_DATA).at(-1)!.trimStart()

export const picturesOf = ({ content }: Said) =>
  typeof content === 'string' ? 0 : (content ?? []).filter(({ type }) => type === 'image_url').length

/** An answer of the service's own, in the form of others. */
export const whole = (content: string): Completion => ({ choices: [{ message: { role: 'assistant', content } }] })

/** Lets go of a conversation that a model has by now: the answer may take minutes. */
export const letGo = (...messages: Said[][]) => {
  for (const list of messages) list.length = 0
  answering.getStore()?.letGo()
}

/** Adds what is to be known for the last question right before it: what models keep of the turns before stays good. */
export const tellBefore = (messages: ModelMessage[], content?: string) => {
  const at = messages.findLastIndex(({ role }) => role === 'user')
  if (content && at >= 0) messages.splice(at, 0, { role: 'system', content })
}
