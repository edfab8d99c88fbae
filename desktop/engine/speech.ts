import type { EngineEvent } from '../../common/coding'
import { pass, type Session, tell, turnOf } from './session'

/** Everything that a model has thought and written so far. */
interface Said {
  thoughts: string
  text: string
}

/**
 * Sends the events for one part of an answer while it arrives. `id` must be unique for ever, since the page stores conversations
 * for years. With `begun`, the text continues an earlier one under its id.
 */
export const newSpeech = (session: Session, id: string, begun = { id, text: '' }) => {
  const turn = turnOf(session)
  let told: Said = { thoughts: '', text: '' }
  /** Where the latest thought begins in `thoughts`, since the model may write text in between. */
  let start = 0
  let isThinking = false

  const words = { ...turn, assistantMessageID: begun.id, textID: 't0' }
  const speaks = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...words, delta } })
  /** The text for which an event with the whole text was already sent. */
  let ended = ''
  const endWords = () => {
    ended = told.text
    tell(session, 'session.next.text.ended', { ...words, text: begun.text + ended })
  }
  const thoughtNow = () => ({ ...turn, assistantMessageID: id, reasoningID: `r${start}` })
  const thinks = (delta: string): EngineEvent => ({
    type: 'session.next.reasoning.delta',
    data: { ...thoughtNow(), delta },
  })
  const endThought = () => {
    const text = told.thoughts.slice(start)
    if (isThinking) tell(session, 'session.next.reasoning.ended', { ...thoughtNow(), text })
    isThinking = false
  }

  /** Sends everything so far as a whole, though more may come. */
  const pause = () => {
    endThought()
    if (told.text !== ended) endWords()
  }

  /** The unfinished thought and text so far, each as one event. */
  const soFar = () => {
    const whole = begun.text + told.text
    return [isThinking ? thinks(told.thoughts.slice(start)) : [], whole ? speaks(whole) : []].flat()
  }
  session.saying.add(soFar)

  return {
    id: begun.id,
    /** Takes everything that has arrived so far, and sends what is new. */
    take({ thoughts, text }: Said) {
      const before = told
      // If the text now begins differently, the earlier one was a thought, and is taken back.
      const goesOn = text.startsWith(before.text.slice(0, 50))
      if (!goesOn) {
        told = { thoughts, text: '' }
        endWords()
      }
      told = { thoughts, text }
      const more = thoughts.slice(before.thoughts.length)
      if (more && !isThinking) {
        isThinking = true
        start = before.thoughts.length
        tell(session, 'session.next.reasoning.started', {})
      }
      if (more) pass(session, thinks(more))
      const said = goesOn ? text.slice(before.text.length) : text
      if (!said) return
      endThought()
      pass(session, speaks(said))
    },
    endThought,
    pause,
    end() {
      pause()
      session.saying.delete(soFar)
    },
  }
}

export type Speech = ReturnType<typeof newSpeech>
