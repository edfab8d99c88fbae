import { Readability } from '@mozilla/readability'
import { parseHTML } from 'linkedom'
import { decodeText } from '../../common/extract/encoding'
import { stripHtmlToText } from '../../common/extract/html'
import { newParser } from '../../common/extract/markup'

/** Whether a page is nested too deeply: the time to find its article grows with the square of the depth. */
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

/** The article of a web page with its author and date, without menus and the like, and with headings as in Markdown. */
export const readArticle = (bytes: Uint8Array, type: string): string => {
  const source = decodeText(bytes, type.match(/charset=["']?([\w-]+)/i)?.[1])
  const article = articleIn(source)
  const marked = (article?.content ?? source).replace(
    /<h([1-6])\b[^<>]*>/gi,
    (tag, depth) => `${tag + '#'.repeat(depth)} `,
  )
  const text = stripHtmlToText(marked)
  if (!article?.title) return text
  // The parser takes the author's name out of the content, and the date is often outside of it.
  const origin = [article.byline, article.publishedTime].filter(part => part && !text.includes(part))
  return [`# ${article.title}`, origin.join(', '), text].filter(Boolean).join('\n\n')
}
