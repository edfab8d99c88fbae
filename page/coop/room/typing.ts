import { writtenIn } from '../../chat/prompt'
import { now } from '../../kernel/clock'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopSelf, type Session, sessionParts } from './session'

const hasWritten = ({ thread }: Session) => !!thread && !!writtenIn(thread).trim()

/** The person wrote there before the session began. Nobody reads along until that was sent or taken away. */
let isAlone = false

/** Shows the others what stands in this person's prompt box. Empty text: nothing. */
export const coopPublishTyping = (text: string) => {
  const { coopSession: session } = state
  const room = session?.room
  if (!room || room.ended) return
  isAlone &&= hasWritten(session)
  if (isAlone && text) return
  const { name = '', color = '' } = coopSelf() ?? {}
  const entry = { name, color, text: text.slice(0, 2000), ts: room.live.serverTimestamp() }
  // Of no concern: the next letter tries again.
  room.write({ [`typing/${room.selfId}`]: entry }).catch(() => {})
}

/** Whoever closed their browser in the middle of a word stops typing after so many ms. */
const STALE = 8000

export const typingNow = () => {
  const { coopSession: session } = state
  return Object.entries(session?.typing ?? {}).filter(
    ([id, { text, ts }]) =>
      id !== session?.selfId && typeof text === 'string' && text.trim() && (!ts || now() - ts < STALE),
  )
}

sessionParts.add({
  name: 'typing',
  order: 40,
  begin(session, room) {
    isAlone = hasWritten(session)
    const sweep = setInterval(() => Object.keys(session.typing).length && redraw(), 3000)
    room.onEnd.push(() => clearInterval(sweep))
    room.follow('typing', typing => {
      session.typing = typing ?? {}
      redraw()
    })
  },
})
