import type { ModelMessage } from '../../common/chat'

export const textOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? content : content.map(part => (part.type === 'text' ? part.text : '')).join('\n')

export const picturesOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? 0 : content.filter(part => part.type === 'image_url').length

/** Adds what is to be known for the last question right before it: what models keep of the turns before stays good. */
export const tellBefore = (messages: ModelMessage[], content?: string): ModelMessage[] => {
  const at = messages.findLastIndex(({ role }) => role === 'user')
  return content && at >= 0 ? messages.toSpliced(at, 0, { role: 'system', content }) : messages
}
