import { partirFences } from '../content/fences'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { isInside } from './paths'

/** A version of a file that a conversation has, because a model read it or a reply was saved to the file. */
export interface KnownText {
  /** The file's full path. */
  place: string
  version: string
  /** Whether only the beginning of the file was read. */
  isPart?: boolean
  /** Whether it was saved from a reply. */
  isWritten?: boolean
}

const textsOf = (messages: ChatMessage[], place: string) =>
  messages
    .flatMap(({ knownText }) => (knownText as KnownText | undefined) ?? [])
    .filter(known => isInside(known.place, place) && isInside(place, known.place))

/** Whether a reply broke off in the middle of this code. */
const isBrokenOff = ({ content = '', failure, isStreaming }: ChatMessage, code: string) => {
  if (!failure && !isStreaming) return false
  // After a complete block, the last part is an empty text.
  const last = partirFences(`${content}\n`).at(-1)
  return last?.type === 'code' && last.code.trim().startsWith(code.trim())
}

/**
 * Why a reply's code must not replace a file whose content is now `version`: a Portuguese text, or undefined if it may. A file
 * that the conversation knows must still be as the model knew it when it replied, or as it was saved from a reply since: nothing
 * is lost then, as the conversation still has that text.
 */
export const whyNotOverwrite = (
  { messages }: Thread,
  reply: ChatMessage,
  code: string,
  place: string,
  version: string,
) => {
  if (isBrokenOff(reply, code)) return 'esta resposta parou no meio do código.\n\nPeça uma nova resposta.'
  const at = messages.indexOf(reply)
  const source = textsOf(messages.slice(0, at), place).at(-1)
  const written = textsOf(messages.slice(at), place).filter(({ isWritten }) => isWritten)
  if (written.some(text => text.version === version)) return
  if (source?.isPart) {
    return 'a IA só leu o começo deste arquivo, e o resto se perderia.\n\nPeça só o trecho que muda e troque-o você mesmo, ou peça a mudança a um agente em Código/Terminal.'
  }
  if (source ? source.version !== version : written.length) {
    return 'este arquivo mudou, e a IA não sabe o que ele diz agora.\n\nPeça a ela que o leia de novo e refaça a mudança.'
  }
}
