import type { EngineEvent } from '../../common/coding'
import { forwardEvent, type Session, sendEvent, turnOf } from './session'

/** Everything that a model has thought and written so far. */
interface ModelOutput {
  thoughts: string
  text: string
}

/**
 * Sends the events for one part of an answer while it arrives. `id` must be unique for ever, since the page stores conversations
 * for years. With `earlier`, the text continues that part under its id.
 */
export const newAnswerStream = (session: Session, id: string, earlier = { id, text: '' }) => {
  const turn = turnOf(session)
  let sent: ModelOutput = { thoughts: '', text: '' }
  /** Where the latest thought begins in `thoughts`, since the model may write text in between. */
  let start = 0
  let isThinking = false

  const textPart = { ...turn, assistantMessageID: earlier.id, textID: 't0' }
  const textDelta = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...textPart, delta } })
  /** The text for which an event with the whole text was already sent. */
  let endedText = ''
  const endText = () => {
    endedText = sent.text
    sendEvent(session, 'session.next.text.ended', { ...textPart, text: earlier.text + endedText })
  }
  const thoughtPart = () => ({ ...turn, assistantMessageID: id, reasoningID: `r${start}` })
  const thoughtDelta = (delta: string): EngineEvent => ({
    type: 'session.next.reasoning.delta',
    data: { ...thoughtPart(), delta },
  })
  const endThought = () => {
    const text = sent.thoughts.slice(start)
    if (isThinking) sendEvent(session, 'session.next.reasoning.ended', { ...thoughtPart(), text })
    isThinking = false
  }

  /** Sends everything so far as a whole, though more may come. */
  const pause = () => {
    endThought()
    if (sent.text !== endedText) endText()
  }

  /** The unfinished thought and text so far, each as one event. */
  const soFar = () => {
    const fullText = earlier.text + sent.text
    return [isThinking ? thoughtDelta(sent.thoughts.slice(start)) : [], fullText ? textDelta(fullText) : []].flat()
  }
  session.openParts.add(soFar)

  return {
    id: earlier.id,
    /** Takes everything that has arrived so far, and sends what is new. */
    take({ thoughts, text }: ModelOutput) {
      const previous = sent
      // If the text now begins differently, the earlier one was a thought, and is taken back.
      const isContinued = text.startsWith(previous.text.slice(0, 50))
      if (!isContinued) {
        sent = { thoughts, text: '' }
        endText()
      }
      sent = { thoughts, text }
      const newThoughts = thoughts.slice(previous.thoughts.length)
      if (newThoughts && !isThinking) {
        isThinking = true
        start = previous.thoughts.length
        sendEvent(session, 'session.next.reasoning.started', {})
      }
      if (newThoughts) forwardEvent(session, thoughtDelta(newThoughts))
      const added = isContinued ? text.slice(previous.text.length) : text
      if (!added) return
      endThought()
      forwardEvent(session, textDelta(added))
    },
    endThought,
    pause,
    end() {
      pause()
      session.openParts.delete(soFar)
    },
  }
}

export type AnswerStream = ReturnType<typeof newAnswerStream>
