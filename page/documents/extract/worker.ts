import type { DocumentText } from '../../../common/extract/document'
import { readDocument } from '../../../common/extract/read'
import { CharacterMaps } from './character-maps'

/** The text comes first, piece by piece. */
export type FromWorker = { done: number } | { piece: string } | { result: DocumentText }

/** Characters that the page takes over at once, so that it can draw in between. */
const PIECE = 500_000

const tell = (message: FromWorker) => postMessage(message)

addEventListener('message', async ({ data: file }: MessageEvent<File>) => {
  const options = {
    language: navigator.language,
    characterMaps: CharacterMaps,
    onProgress: (done: number) => tell({ done }),
  }
  const { text, ...result } = await readDocument(file, options)
  for (let at = 0; text && at < text.length; at += PIECE) tell({ piece: text.slice(at, at + PIECE) })
  tell({ result: { ...result, text: text && '' } })
})
