/** A piece of what a terminal shows, and what it is: output, an error, the command itself, or its good end. */
export interface Piece {
  canal: 'saida' | 'erro' | 'cmd' | 'fim'
  texto: string
}

/** How much stays to be read, in characters, and in how many pieces. */
const [MOST, MOST_PIECES] = [400_000, 2000]
/** From here on a piece ends with its line, so that little is drawn at once. */
const LONG = 4000

/** Colours and the like, which some programs write whatever they are told. */
// biome-ignore lint/complexity/useRegexLiterals: the sign can't stand in one
const CONTROLS = new RegExp('\x1b(?:\\[[0-?]*[ -/]*[@-~]|\\][^\x07\x1b]*(?:\x07|\x1b\\\\)|[@-Z\\\\^_])', 'g')

/** A progress bar writes over its own line again and again. */
const lastOf = (line: string) => line.slice(line.lastIndexOf('\r', line.length - 2) + 1)

/** Lines as they look in the end. */
const asShown = (text: string) => {
  const plain = text.replace(CONTROLS, '').replaceAll('\r\n', '\n')
  return plain.includes('\r') ? plain.split('\n').map(lastOf).join('\n') : plain
}

/** Adds to what a terminal shows, of which the oldest goes. */
export const codeTermEscrever = (pieces: Piece[], texto: string, canal: Piece['canal']) => {
  const last = pieces.at(-1)
  const goesOn = last?.canal === canal && !(last.texto.length > LONG && last.texto.endsWith('\n'))
  if (goesOn) pieces.pop()
  const text = asShown(goesOn ? last.texto + texto : texto)
  for (let from = 0; from < text.length; ) {
    const end = text.indexOf('\n', from + LONG) + 1 || text.length
    pieces.push({ canal, texto: text.slice(from, end) })
    from = end
  }
  let length = pieces.reduce((sum, piece) => sum + piece.texto.length, 0)
  while (length > MOST || pieces.length > MOST_PIECES) length -= pieces.shift()!.texto.length
}

/** The pieces in groups of whole lines. */
export const inLines = (pieces: Piece[]) => {
  const groups: Piece[][] = []
  let isBegun = false
  for (const piece of pieces) {
    if (isBegun) groups.at(-1)!.push(piece)
    else groups.push([piece])
    isBegun = !piece.texto.endsWith('\n')
  }
  return groups
}
