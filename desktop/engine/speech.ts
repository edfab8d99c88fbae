import type { EngineEvent } from '../../common/coding'
import { pass, type Session, tell, turnOf } from './session'

/** What a model has thought and said until now. */
interface Said {
  thoughts: string
  text: string
}

/**
 * Tells a part of an answer while it comes. No two parts ever have the same id: the page keeps conversations for years. A text
 * that was `begun` earlier goes on, under the id that it had.
 */
export const newSpeech = (session: Session, id: string, begun = { id, text: '' }) => {
  const turn = turnOf(session)
  let told: Said = { thoughts: '', text: '' }
  /** Where its latest thought begins: it may speak in between. */
  let start = 0
  let isThinking = false

  const words = { ...turn, assistantMessageID: begun.id, textID: 't0' }
  const speaks = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...words, delta } })
  /** As much of its text as was told as a whole. */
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

  /** Tells all until now as a whole, though more may come. */
  const pause = () => {
    endThought()
    if (told.text !== ended) endWords()
  }

  /** All of what may still grow, each as one piece. */
  const soFar = () => {
    const whole = begun.text + told.text
    return [isThinking ? thinks(told.thoughts.slice(start)) : [], whole ? speaks(whole) : []].flat()
  }
  session.saying.add(soFar)

  return {
    id: begun.id,
    /** Tells what is new in all that has come. */
    take({ thoughts, text }: Said) {
      const before = told
      // What passed for the answer may have been thoughts: the answer itself begins differently.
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
