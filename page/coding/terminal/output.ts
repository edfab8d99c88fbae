/** A piece of what a terminal shows, and what it is: output, an error, the command itself, or its good end. */
export interface Piece {
  canal: 'saida' | 'erro' | 'cmd' | 'fim'
  texto: string
}

/** How much stays to be read, in characters, and in how many pieces. */
const [MOST, MOST_PIECES] = [200_000, 2000]
/** Up to here a piece grows; then another one begins, so that little is drawn again. */
const LONG = 4000

/** Colours and the like, which some programs write whatever they are told. */
// biome-ignore lint/complexity/useRegexLiterals: the sign can't stand in one
const CONTROLS = new RegExp('\x1b(?:\\[[0-?]*[ -/]*[@-~]|\\][^\x07\x1b]*(?:\x07|\x1b\\\\)|[@-Z\\\\^_])', 'g')

/** Lines as they look in the end: a progress bar writes over its own again and again. */
const asShown = (text: string) =>
  text
    .replace(CONTROLS, '')
    .replaceAll('\r\n', '\n')
    .replace(/[^\n]*\r(?=[^\n])/g, '')

/** Adds to what a terminal shows, of which the oldest goes. */
export const codeTermEscrever = (pieces: Piece[], texto: string, canal: Piece['canal']) => {
  const last = pieces.at(-1)
  if (last?.canal === canal && last.texto.length < LONG) last.texto = asShown(last.texto + texto)
  else pieces.push({ canal, texto: asShown(texto) })
  let length = pieces.reduce((sum, piece) => sum + piece.texto.length, 0)
  while (length > MOST || pieces.length > MOST_PIECES) length -= pieces.shift()!.texto.length
}
