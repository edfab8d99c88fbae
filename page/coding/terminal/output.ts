/** Text in a terminal: output (`saida`), errors (`erro`), a command (`cmd`), or the line that says that it succeeded (`fim`). */
export interface Piece {
  canal: 'saida' | 'erro' | 'cmd' | 'fim'
  texto: string
}

/** How much output is kept, in characters and in pieces. */
const [MAX_CHARS, MAX_PIECES] = [400_000, 2000]
/** A piece that is longer than this ends with its line, so that new output redraws only a little. */
const LONG_PIECE_CHARS = 4000

/** Escape sequences, such as colours, which some programs write even if they are told not to. */
// biome-ignore lint/complexity/useRegexLiterals: it contains control characters
const CONTROLS = new RegExp('\x1b(?:\\[[0-?]*[ -/]*[@-~]|\\][^\x07\x1b]*(?:\x07|\x1b\\\\)|[@-Z\\\\^_])', 'g')

/** What a line shows in the end: a progress bar overwrites its line after each carriage return. */
const finalLine = (line: string) => line.slice(line.lastIndexOf('\r', line.length - 2) + 1)

/** Output as a terminal shows it in the end. */
const finalOutput = (text: string) => {
  const plain = text.replace(CONTROLS, '').replaceAll('\r\n', '\n')
  return plain.includes('\r') ? plain.split('\n').map(finalLine).join('\n') : plain
}

/** Appends output to a terminal's pieces. Beyond the limits, the oldest ones are dropped. */
export const codeTermEscrever = (pieces: Piece[], texto: string, canal: Piece['canal']) => {
  const last = pieces.at(-1)
  const continues = last?.canal === canal && !(last.texto.length > LONG_PIECE_CHARS && last.texto.endsWith('\n'))
  if (continues) pieces.pop()
  const text = finalOutput(continues ? last.texto + texto : texto)
  for (let from = 0; from < text.length; ) {
    const end = text.indexOf('\n', from + LONG_PIECE_CHARS) + 1 || text.length
    pieces.push({ canal, texto: text.slice(from, end) })
    from = end
  }
  let length = pieces.reduce((sum, piece) => sum + piece.texto.length, 0)
  while (length > MAX_CHARS || pieces.length > MAX_PIECES) length -= pieces.shift()!.texto.length
}

/** The pieces in groups, each of which ends with a whole line. */
export const lineGroups = (pieces: Piece[]) => {
  const groups: Piece[][] = []
  let isBegun = false
  for (const piece of pieces) {
    if (isBegun) groups.at(-1)!.push(piece)
    else groups.push([piece])
    isBegun = !piece.texto.endsWith('\n')
  }
  return groups
}
