/** Splits a text that arrives in pieces into lines, in linear time however small the pieces are. */
export const newLineSplitter = () => {
  let unfinished: string[] = []
  let length = 0
  return {
    /** Returns the lines that this piece completes. */
    add(piece: string) {
      const lines = piece.split('\n')
      const last = lines.pop()!
      if (lines.length) {
        lines[0] = unfinished.join('') + lines[0]
        unfinished = []
        length = 0
      }
      unfinished.push(last)
      length += last.length
      return lines
    },
    /** The length of the unfinished line. */
    waiting: () => length,
    /** The unfinished line. */
    rest: () => unfinished.join(''),
  }
}

export async function* linesIn(pieces: AsyncIterable<string>) {
  const lines = newLineSplitter()
  for await (const piece of pieces) yield* lines.add(piece)
  yield lines.rest()
}

/**
 * Yields the text of a response body as it arrives. `mapError` can replace the error of a lost connection, which each browser
 * words differently.
 */
export async function* textPieces(body: ReadableStream<Uint8Array>, mapError = (error: Error) => error) {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(error => Promise.reject(mapError(error)))
      if (done) break
      yield decoder.decode(value, { stream: true })
    }
  } finally {
    // Tells the sender to stop.
    void reader.cancel().catch(() => {})
  }
}

/** The data in a line of server-sent events. Empty for every other line. */
export const eventDataOf = (line: string) => (line.startsWith('data:') ? line.slice(5).trim() : '')
