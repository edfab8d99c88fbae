/** What a saved file holds of a conversation. */
export interface Saved {
  text: string
  tags: string[]
}

/** Nobody gives a thread more, and each stands on its card. */
const MOST_TAGS = 50

/** The memory of an exported page. Anybody may have written it. */
const remembered = (json: string): Saved | null => {
  try {
    const { messages, tags } = JSON.parse(json)
    const said = (messages as { role?: unknown; content?: unknown }[]).filter(
      one => typeof one?.content === 'string' && one.content,
    )
    return {
      text: said.map(({ role, content }) => `${role === 'user' ? 'Usuário' : 'Assistente'}: ${content}`).join('\n\n'),
      tags: Array.isArray(tags)
        ? tags.filter(tag => typeof tag === 'string' && tag.length <= 40).slice(0, MOST_TAGS)
        : [],
    }
  } catch {
    return null
  }
}

/** The element is the page's last one, and no text in it can end it. */
const memoryOf = (page: string) => {
  const at = page.lastIndexOf('id="pendrel-memory"')
  return at < 0 ? null : remembered(page.slice(page.indexOf('>', at) + 1, page.indexOf('</script', at)))
}

/** Reads a saved conversation: an exported page by its memory, another page by its text, and any other text as it is. */
export const readSaved = (file: string): Saved => {
  const saved = memoryOf(file)
  if (saved) return saved
  // Notes may begin with a tag, or with an address in such brackets. Read as a page, they would lose all that looks like one.
  if (!/^\s*(<!--.*?-->\s*)?<(\?xml|!doctype|html)\b/is.test(file)) return { text: file, tags: [] }
  const page = new DOMParser().parseFromString(file, 'text/html')
  for (const silent of page.querySelectorAll('script, style')) silent.remove()
  const said = [...page.querySelectorAll(':is(.bubble, .ai, .user):not(:is(.bubble, .ai, .user) *)')]
    .map(one => one.textContent.trim())
    .filter(Boolean)
  return { text: said.join('\n\n') || (page.body.textContent ?? '').trim(), tags: [] }
}
