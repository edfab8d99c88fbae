import { createRequire } from 'node:module'
import { dirname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { Readability } from '@mozilla/readability'
import { parseHTML } from 'linkedom'
import { stripHtmlToText } from '../../page/documents/extract/html'
import { readDocument } from '../../page/documents/extract/read'
import { cleanText, countWords, cutPassages, type Passage } from './passages'

/** What is to be read. It comes from anybody, so it is read in a thread of its own, which may be ended at any moment. */
export interface ToRead {
  name: string
  type: string
  bytes: Uint8Array<ArrayBuffer>
  /** The web address that it came from. */
  url?: string
}

export interface ReadText {
  passages: Passage[]
  words: number
  chars: number
}

export type FromReader = { done: number } | { read: ReadText } | { reason: string }

/** The article of a web page, without what stands around it on every page of its site; its headings as in Markdown. */
const readPage = (source: string) => {
  const { document } = parseHTML(source)
  const article = new Readability(document as unknown as Document, { maxElemsToParse: 100_000 }).parse()
  const marked = (article?.content ?? source).replace(
    /<h([1-6])\b[^>]*>/gi,
    (tag, depth) => `${tag + '#'.repeat(depth)} `,
  )
  const text = stripHtmlToText(marked)
  return article?.title ? `# ${article.title}\n\n${text}` : text
}

const textOf = async ({ name, type, bytes, url }: ToRead): Promise<{ text: string | null; reason?: string }> => {
  if (url && /html/.test(type)) {
    const charset = type.match(/charset=["']?([\w-]+)/i)?.[1]
    const head = new TextDecoder('latin1').decode(bytes.subarray(0, 2048))
    const label = charset ?? head.match(/<meta[^>]+charset=["']?([\w-]+)/i)?.[1]
    let decoder = new TextDecoder()
    try {
      decoder = new TextDecoder(label)
    } catch {
      // A name that nobody knows; nearly all pages are UTF-8.
    }
    return { text: readPage(decoder.decode(bytes)) }
  }
  return readDocument(new File([bytes], name, { type }), {
    language: 'pt-BR',
    characterMaps: `${dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))}/cmaps/`,
    onProgress: done => parentPort?.postMessage({ done } satisfies FromReader),
  })
}

/** A file that was read without finding anything says so in brackets. */
const EMPTY = /^\[.*\]\s*\(sem texto[^)]*\)$/

const { text, reason } = await textOf(workerData as ToRead)
const clean = cleanText(text ?? '')
parentPort?.postMessage(
  (clean && !EMPTY.test(clean)
    ? { read: { passages: cutPassages(clean), words: countWords(clean), chars: clean.length } }
    : { reason: reason ?? 'Não foi possível extrair texto do arquivo.' }) satisfies FromReader,
)
