import { partirFences } from '../content/fences'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { isInside } from './paths'

/** A file's text that a conversation has: a model read it, or a reply was written there. */
export interface KnownText {
  place: string
  version: string
  /** It is only the beginning of the file. */
  isPart?: boolean
  /** It came there from a reply. */
  isWritten?: boolean
}

const textsOf = (messages: ChatMessage[], place: string) =>
  messages
    .flatMap(({ knownText }) => (knownText as KnownText | undefined) ?? [])
    .filter(known => isInside(known.place, place) && isInside(place, known.place))

/** Whether a reply broke off in the middle of this code. */
const isBrokenOff = ({ content = '', failure, isStreaming }: ChatMessage, code: string) => {
  if (!failure && !isStreaming) return false
  // Behind a block that has its end, an empty text follows.
  const last = partirFences(`${content}\n`).at(-1)
  return last?.type === 'code' && last.code.startsWith(code.trimEnd())
}

/**
 * Why a reply's code can't take the place of what a file says now: a Portuguese text. The reply was made from the text that the
 * conversation had by then; what was written from replies since then stands in them still.
 */
export const whyNotOver = ({ messages }: Thread, reply: ChatMessage, code: string, place: string, version: string) => {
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
