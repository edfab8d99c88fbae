import { stripHtmlToText } from '../../common/extract/html'

/** What could be read from a saved conversation. */
export interface SavedConversation {
  text: string
  tags: string[]
  /** Whether it was in Vault Mode. */
  wasVault?: boolean
}

/** A limit for files from others: a thread's card shows all of its tags. */
const MAX_TAGS = 50

/** Parses the data in an exported page. It may come from anybody, so nothing in it is trusted. */
const parseMemory = (json: string): SavedConversation | null => {
  try {
    const { tags, kind, messages } = JSON.parse(json)
    // Hidden messages never reach a model.
    const readable = (messages as { role?: unknown; content?: unknown; inactive?: unknown }[]).filter(
      one => typeof one?.content === 'string' && one.content && !one.inactive,
    )
    return {
      text: readable
        .map(({ role, content }) => `${role === 'user' ? 'Usuário' : 'Assistente'}: ${content}`)
        .join('\n\n'),
      tags: Array.isArray(tags)
        ? tags.filter(tag => typeof tag === 'string' && tag.length <= 40).slice(0, MAX_TAGS)
        : [],
      wasVault: kind === 'cofre' || undefined,
    }
  } catch {
    return null
  }
}

/** The data is in the page's last script element, and contains no `<`. */
const memoryOf = (page: string) => {
  const at = page.lastIndexOf('id="pendrel-memory"')
  return at < 0 ? null : parseMemory(page.slice(page.indexOf('>', at) + 1, page.indexOf('</script', at)))
}

/**
 * Reads a saved conversation: the data of an exported page, the text of another page, or any other text as it is. With `isPage`,
 * as for a file whose name says so, the text may also be only a part of a page.
 */
export const readSaved = (file: string, isPage = false): SavedConversation => {
  const saved = memoryOf(file)
  if (saved) return saved
  // Notes may begin with a tag or with <https://…>. If they were read as a page, all such text would be lost.
  if (!isPage && !/^\s*(<!--.*?-->\s*)?<(\?xml|!doctype|html)\b/is.test(file)) return { text: file, tags: [] }
  const page = new DOMParser().parseFromString(file, 'text/html')
  // `stripHtmlToText` leaves out formulas.
  for (const formula of page.querySelectorAll('math')) formula.replaceWith(formula.textContent)
  // `textContent` would join the paragraphs, and the numbers in a table's cells. Only a `<pre>` keeps the line breaks and the
  // indentation of what people have typed or pasted.
  const readableText = (element: Element) => stripHtmlToText(`<pre>${element.outerHTML}</pre>`)
  const texts = [...page.querySelectorAll(':is(.bubble, .ai, .user):not(:is(.bubble, .ai, .user) *)')]
    .map(readableText)
    .filter(Boolean)
  return { text: texts.join('\n\n') || readableText(page.body), tags: [] }
}
