import { promptTextOf } from '../../chat/prompt'
import { now } from '../../kernel/clock'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { isDraftChange } from '../../threads/drafts'
import { coopSelf, type Session, sessionParts } from './session'

const hasWritten = ({ thread }: Session) => !!thread && !!promptTextOf(thread).trim()

/**
 * Whether the prompt box still has text from before the session, or from another window, which may not be in the room. Until that
 * is sent or deleted, the others see nothing of it.
 */
let isDraftHidden = false

/** Shows the others what this person has typed in the prompt box. */
export const coopPublishTyping = (text: string) => {
  const { coopSession: session } = state
  const room = session?.room
  if (!room || room.ended) return
  isDraftHidden &&= hasWritten(session)
  if (isDraftHidden && text) return
  const { name = '', color = '' } = coopSelf() ?? {}
  const entry = { name, color, text: text.slice(0, 2000), ts: room.live.serverTimestamp() }
  // A failure doesn't matter: the next keystroke sends all of it again.
  room.write({ [`typing/${room.selfId}`]: entry }).catch(() => {})
}

/** In ms: after that, what somebody was typing disappears, since they may have closed the browser. */
const STALE_MS = 8000

export const typingNow = () => {
  const { coopSession: session } = state
  return Object.entries(session?.typing ?? {}).filter(
    ([id, { text, ts }]) =>
      id !== session?.selfId && typeof text === 'string' && text.trim() && (!ts || now() - ts < STALE_MS),
  )
}

sessionParts.add({
  name: 'typing',
  order: 40,
  begin(session, room) {
    const hideDraft = () => {
      isDraftHidden = hasWritten(session)
    }
    hideDraft()
    // By now, the prompt box shows what another window has typed.
    const onStorage = (event: StorageEvent) => isDraftChange(event, session.thread.id) && hideDraft()
    addEventListener('storage', onStorage)
    room.onEnd.push(() => removeEventListener('storage', onStorage))
    const sweep = setInterval(() => Object.keys(session.typing).length && redraw(), 3000)
    room.onEnd.push(() => clearInterval(sweep))
    room.follow('typing', typing => {
      session.typing = typing ?? {}
      redraw()
    })
  },
})
