import '../../kernel/old-browsers'
import { type DocumentText, shortened } from '../../../common/extract/document'
import { readDocument } from '../../../common/extract/read'
import { CharacterMaps } from './character-maps'

export interface ToWorker {
  file: File
  /** So much of the text is wanted. */
  most: number
}

/** The text comes first, piece by piece. */
export type FromWorker = { done: number } | { piece: string } | { result: DocumentText; length: number }

/** Characters that the page takes over at once, so that it can draw in between. */
const PIECE = 500_000

const tell = (message: FromWorker) => postMessage(message)

addEventListener('message', async ({ data: { file, most } }: MessageEvent<ToWorker>) => {
  const options = {
    language: navigator.language,
    characterMaps: CharacterMaps,
    onProgress: (done: number) => tell({ done }),
  }
  const { text: whole, ...result } = await readDocument(file, options)
  const text = whole && shortened(whole, most).text
  for (let at = 0; text && at < text.length; at += PIECE) tell({ piece: text.slice(at, at + PIECE) })
  tell({ result: { ...result, text: text && '' }, length: whole?.length ?? 0 })
})
