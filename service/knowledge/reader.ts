import { createRequire } from 'node:module'
import { dirname } from 'node:path'
import { parentPort } from 'node:worker_threads'
import { REASONS } from '../../common/extract/document'
import { readDocument } from '../../common/extract/read'
import { countWords } from '../../common/text'
import { cleanText, cutPassages, type Passage } from './passages'

/** A document to read. It may come from anybody, so it is read in a worker thread, which can be ended at any moment. */
export interface DocumentToRead {
  name: string
  type: string
  bytes: Uint8Array<ArrayBuffer>
  /** The address, if this was fetched from the web. */
  url?: string
  /** The locale for the numbers and dates of a workbook. */
  locale?: string
}

export interface ExtractedText {
  passages: Passage[]
  words: number
  chars: number
  /** Why the file has more text than this, for people. */
  missing?: string
}

export type ReaderMessage = { done: number } | { read: ExtractedText } | { reason: string }

const textOf = async ({
  name,
  type,
  bytes,
  url,
  locale = 'pt-BR',
}: DocumentToRead): Promise<{ text: string | null; reason?: string }> => {
  if (url && /html/.test(type)) {
    // Loaded only when it is needed, since it takes long to start.
    const { readArticle } = await import('./article')
    return { text: readArticle(bytes, type) }
  }
  return readDocument(new File([bytes], name, { type }), {
    language: locale,
    characterMaps: `${dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))}/cmaps/`,
    pages: 2000,
    onProgress: done => parentPort?.postMessage({ done } satisfies ReaderMessage),
  })
}

/** What `readDocument` returns for a file without any text. */
const EMPTY = /^\[.*\]\s*\(sem texto[^)]*\)$/

parentPort!.on('message', async (document: DocumentToRead) => {
  const { text, reason } = await textOf(document)
  const clean = cleanText(text ?? '')
  const missing = reason === REASONS.misnamed ? undefined : reason
  parentPort!.postMessage(
    (clean && !EMPTY.test(clean)
      ? { read: { passages: cutPassages(clean), words: countWords(clean), chars: clean.length, missing } }
      : { reason: reason ?? 'Não foi possível extrair texto do arquivo.' }) satisfies ReaderMessage,
  )
})
