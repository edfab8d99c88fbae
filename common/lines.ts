/** Splits a text that arrives in pieces into lines, in linear time however small the pieces are. */
export const newLines = () => {
  let begun: string[] = []
  let length = 0
  return {
    /** Returns the lines that this piece completes. */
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
    /** The length of the unfinished line. */
    waiting: () => length,
    /** The unfinished line. */
    rest: () => begun.join(''),
  }
}

export async function* linesIn(pieces: AsyncIterable<string>) {
  const lines = newLines()
  for await (const piece of pieces) yield* lines.add(piece)
  yield lines.rest()
}

/**
 * Yields the text of a response body as it arrives. `broken` turns a connection's error, which each browser words differently,
 * into another.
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
    // The sender learns that it may stop.
    void reader.cancel().catch(() => {})
  }
}

/** The data in a line of server-sent events. Empty for every other line. */
export const dataOf = (line: string) => (line.startsWith('data:') ? line.slice(5).trim() : '')
