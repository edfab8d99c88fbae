import '../../kernel/old-browsers'
import { type DocumentText, shortened } from '../../../common/extract/document'
import { readDocument } from '../../../common/extract/read'
import { CharacterMaps } from './character-maps'

export interface ToWorker {
  file: File
  /** The maximum number of characters. */
  most: number
  /** The locale in which the numbers and dates of workbooks are written. */
  language: string
}

/** The text is sent in pieces before the result. */
export type FromWorker = { done: number } | { piece: string } | { result: DocumentText; length: number }

/** How many characters are sent at once, so that the page isn't blocked. */
const PIECE_CHARS = 500_000

const tell = (message: FromWorker) => postMessage(message)

addEventListener('message', async ({ data: { file, most, language } }: MessageEvent<ToWorker>) => {
  const options = {
    language,
    characterMaps: CharacterMaps,
    onProgress: (done: number) => tell({ done }),
  }
  const { text: whole, ...result } = await readDocument(file, options)
  const text = whole && shortened(whole, most).text
  for (let at = 0; text && at < text.length; at += PIECE_CHARS) tell({ piece: text.slice(at, at + PIECE_CHARS) })
  tell({ result: { ...result, text: text && '' }, length: whole?.length ?? 0 })
})
