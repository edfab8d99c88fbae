import type { EngineEvent, EngineSession } from '../../common/coding'

/** Characters that are kept of what all sessions have told, as JSON: the latest turns, with the files that were written there. */
const MOST = 16 * 1024 * 1024

/** All that engines tell, numbered session by session. Whoever has missed something asks for what came from a number on. */
export const newLog = () => {
  /** How many events each session has told. It counts on, whatever is forgotten: the page takes no number twice. */
  const counts = new Map<string, number>()
  let kept: { id: string; n: number; text: string }[] = []
  let length = 0
  return {
    /** Keeps an event, and gives it its number. */
    add(event: EngineEvent): EngineEvent {
      const { sessionID: id } = event.data
      if (!id) return event
      const n = counts.get(id) ?? 0
      const numbered = { ...event, n }
      // What is being said comes as a whole once it has ended.
      if ('delta' in event.data) return numbered
      const text = JSON.stringify(numbered)
      counts.set(id, n + 1)
      kept.push({ id, n, text })
      length += text.length
      while (length > MOST) length -= kept.shift()!.text.length
      return numbered
    },
    /** What a session has told from a number on, without questions that nobody waits for any more, and what it is saying. */
    since({ id, waiting, saying }: Pick<EngineSession, 'id' | 'waiting' | 'saying'>, n: number): EngineEvent[] {
      const open = new Set(waiting.map(({ data }) => 'id' in data && data.id))
      const told = kept.filter(one => one.id === id && one.n >= n).map(({ text }): EngineEvent => JSON.parse(text))
      return [
        ...told.filter(({ type, data }) => !type.endsWith('asked') || ('id' in data && open.has(data.id))),
        ...saying.map(event => ({ ...event, n: counts.get(id) })),
      ]
    },
    forget() {
      kept = []
      length = 0
    },
  }
}
