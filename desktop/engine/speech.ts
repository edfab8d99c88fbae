import type { EngineEvent, OfTurn } from '../../common/coding'

/** What a model has thought and said until now. */
export interface Said {
  thoughts: string
  text: string
}

/**
 * Tells a part of an answer while it comes. No two parts ever have the same id: the page keeps conversations for years. A text
 * that was `begun` earlier goes on, under the id that it had.
 */
export const newSpeech = (turn: OfTurn, id: string, tell: (event: EngineEvent) => void, begun = { id, text: '' }) => {
  let told: Said = { thoughts: '', text: '' }
  /** Where each of its thoughts begins: it may speak in between. */
  const starts: number[] = []
  /** The last one may still grow. */
  let isThinking = false

  const words = { ...turn, assistantMessageID: begun.id, textID: 't0' }
  const speaks = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...words, delta } })
  const spoke = (): EngineEvent => ({
    type: 'session.next.text.ended',
    data: { ...words, text: begun.text + told.text },
  })
  const nameOf = (at: number) => ({ ...turn, assistantMessageID: id, reasoningID: `r${at}` })
  const thinks = (delta: string): EngineEvent => ({
    type: 'session.next.reasoning.delta',
    data: { ...nameOf(starts.length - 1), delta },
  })
  const thought = (at: number): EngineEvent => ({
    type: 'session.next.reasoning.ended',
    data: { ...nameOf(at), text: told.thoughts.slice(starts[at], starts[at + 1]) },
  })
  const endThought = () => {
    if (isThinking) tell(thought(starts.length - 1))
    isThinking = false
  }

  return {
    id: begun.id,
    /** Tells what is new in all that has come. */
    take({ thoughts, text }: Said) {
      const before = told
      // What passed for the answer may have been thoughts. Another one begins differently.
      const goesOn = text.startsWith(before.text.slice(0, 50))
      if (!goesOn) {
        told = { thoughts, text: '' }
        tell(spoke())
      }
      told = { thoughts, text }
      const more = thoughts.slice(before.thoughts.length)
      if (more && !isThinking) {
        isThinking = true
        starts.push(before.thoughts.length)
        tell({ type: 'session.next.reasoning.started', data: turn })
      }
      if (more) tell(thinks(more))
      const said = goesOn ? text.slice(before.text.length) : text
      if (said) endThought()
      if (said) tell(speaks(said))
    },
    endThought,
    end() {
      endThought()
      if (told.text) tell(spoke())
    },
    /** All that it has said, as one piece, and each thought. */
    soFar(): EngineEvent[] {
      const ended = starts.slice(0, isThinking ? -1 : undefined).map((_, at) => thought(at))
      const whole = begun.text + told.text
      return [
        ...ended,
        ...(isThinking ? [thinks(told.thoughts.slice(starts.at(-1)))] : []),
        ...(whole ? [speaks(whole)] : []),
      ]
    },
  }
}

export type Speech = ReturnType<typeof newSpeech>
