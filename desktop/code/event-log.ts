import type { EngineEvent, EngineSession } from '../../common/coding'

/** How many characters of events are kept, as JSON: enough for the latest turns, with the files written there. */
const MAX_KEPT_CHARS = 16 * 1024 * 1024

/** Keeps the events of the engines, numbered by session, so that a page can ask for those that it has missed. */
export const newEventLog = () => {
  /** How many events each session has had, without deltas. Never reset, since the page ignores numbers that it already knows. */
  const counts = new Map<string, number>()
  let entries: { id: string; n: number; text: string }[] = []
  let length = 0
  return {
    /** Stores an event, and returns it with its number. */
    add(event: EngineEvent): EngineEvent {
      const { sessionID: id } = event.data
      if (!id) return event
      const n = counts.get(id) ?? 0
      const numbered = { ...event, n }
      // Deltas aren't stored, since the whole text follows in an event of its own.
      if ('delta' in event.data) return numbered
      const text = JSON.stringify(numbered)
      counts.set(id, n + 1)
      entries.push({ id, n, text })
      length += text.length
      while (length > MAX_KEPT_CHARS) length -= entries.shift()!.text.length
      return numbered
    },
    /** A session's events from number `n` on, without settled questions, and the unfinished parts of its answer. */
    since({ id, waiting, saying }: Pick<EngineSession, 'id' | 'waiting' | 'saying'>, n: number): EngineEvent[] {
      const open = new Set(waiting.map(({ data }) => 'id' in data && data.id))
      const missed = entries.filter(one => one.id === id && one.n >= n).map(({ text }): EngineEvent => JSON.parse(text))
      return [
        ...missed.filter(({ type, data }) => !type.endsWith('asked') || ('id' in data && open.has(data.id))),
        ...saying.map(event => ({ ...event, n: counts.get(id) })),
      ]
    },
    forget() {
      entries = []
      length = 0
    },
  }
}
