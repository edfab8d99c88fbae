import { Readability } from '@mozilla/readability'
import { parseHTML } from 'linkedom'
import { stripHtmlToText } from '../../common/extract/html'
import { newParser } from '../../common/extract/markup'

/** In the letters that the page was written with: it says so itself, or its server does. */
const decode = (bytes: Uint8Array, type: string) => {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 2048))
  const label = (type.match(/charset=["']?([\w-]+)/i) ?? head.match(/<meta[^>]+charset=["']?([\w-]+)/i))?.[1]
  try {
    return new TextDecoder(label).decode(bytes)
  } catch {
    // A name that nobody knows; nearly all pages are UTF-8.
    return new TextDecoder().decode(bytes)
  }
}

/** Finding the article takes the square of a page's depth. */
const isDeep = (source: string) => {
  try {
    newParser({}, false, 300).end(source)
    return false
  } catch {
    return true
  }
}

const articleIn = (source: string) => {
  if (isDeep(source)) return null
  const { document } = parseHTML(source)
  return new Readability(document as unknown as Document, { maxElemsToParse: 100_000 }).parse()
}

/** What a web page is about, without what its site puts around every page; the headings as in Markdown. */
export const readArticle = (bytes: Uint8Array, type: string): string => {
  const source = decode(bytes, type)
  const article = articleIn(source)
  const marked = (article?.content ?? source).replace(
    /<h([1-6])\b[^<>]*>/gi,
    (tag, depth) => `${tag + '#'.repeat(depth)} `,
  )
  const text = stripHtmlToText(marked)
  return article?.title ? `# ${article.title}\n\n${text}` : text
}
