import type { DocumentText } from './document'
import { readDocument } from './read'

export type FromWorker = { done: number } | { result: DocumentText }

const tell = (message: FromWorker) => postMessage(message)

addEventListener('message', async ({ data: file }: MessageEvent<File>) => {
  const options = { language: navigator.language, onProgress: (done: number) => tell({ done }) }
  tell({ result: await readDocument(file, options) })
})
