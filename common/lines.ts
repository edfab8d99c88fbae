/** Cuts a text that comes in pieces into its lines. Each is put together once, however small the pieces are. */
export const newLines = () => {
  let begun: string[] = []
  let length = 0
  return {
    /** The lines that end in this piece. */
    add(piece: string) {
      const lines = piece.split('\n')
      const last = lines.pop()!
      if (lines.length) {
        lines[0] = begun.join('') + lines[0]
        begun = []
        length = 0
      }
      begun.push(last)
      length += last.length
      return lines
    },
    /** Characters of the line that has no end yet. */
    waiting: () => length,
    /** What came behind the last line's end. */
    rest: () => begun.join(''),
  }
}

export async function* linesIn(pieces: AsyncIterable<string>) {
  const lines = newLines()
  for await (const piece of pieces) yield* lines.add(piece)
  yield lines.rest()
}

/**
 * The text of an answer as it comes. What browsers say of a connection that broke is in their own words: `broken` says it
 * in others.
 */
export async function* textIn(body: ReadableStream<Uint8Array>, broken = (error: Error) => error) {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(error => Promise.reject(broken(error)))
      if (done) break
      yield decoder.decode(value, { stream: true })
    }
  } finally {
    // Nobody waits for what is left, and whoever sends it learns that it may stop.
    void reader.cancel().catch(() => {})
  }
}

/** What a line of an event stream says, with or without the blank behind the colon. Empty for every other line. */
export const dataOf = (line: string) => (line.startsWith('data:') ? line.slice(5).trim() : '')
