import { accountState, state } from '../kernel/state'
import { isLoaded, type ListedThread } from '../threads/cards'
import { folderDisplayName } from '../threads/folder'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

export type SearchScope = 'geral' | 'threads' | 'tags' | 'projetos' | 'data'

/** Where one can search, in the menu's order. The texts are Portuguese, and translated when shown. */
export const SEARCH_SCOPES: { id: SearchScope; name: string; hint: string }[] = [
  { id: 'geral', name: 'Geral', hint: 'Buscar threads...' },
  { id: 'threads', name: 'Threads', hint: 'Buscar nas conversas...' },
  { id: 'tags', name: 'Tags', hint: 'Buscar por tag...' },
  { id: 'projetos', name: 'Projetos', hint: 'Buscar por projeto...' },
  { id: 'data', name: 'Data', hint: 'Buscar por data (ex.: 22/07)...' },
]

declare module '../kernel/state' {
  interface State {
    currentSearch: string
    searchScope: SearchScope
  }
}
accountState(() => ({ currentSearch: '', searchScope: 'geral' }))

/** Whether a message is searched. The markup of cards isn't, nor are greetings, whose words would find every thread. */
const isSearched = ({ content, isHtml, greeting }: ChatMessage) => !isHtml && !greeting && typeof content === 'string'

const PLAIN: Record<string, string> = { '\u00a0': ' ', '\u202f': ' ', '‘': "'", '’': "'", '“': '"', '”': '"' }

/** Most titles and descriptions: Latin letters, digits and signs that `searchable` doesn't change. */
const IS_PLAIN = /^[ -)+-_a-~\u00a1-\u02ff]*$/

/**
 * A text as searches compare it: in lower case, with plain spaces and quotes, and without the marks for bold, italics and code,
 * which people don't see in an answer. Underscores stay: they are mostly part of a name, and "__init__" isn't "infinito". An
 * accented letter is one character, as people type it, and not two, as in names of files from some computers.
 */
const searchable = (text: string) =>
  (IS_PLAIN.test(text)
    ? text
    : text.normalize('NFC').replace(/[\u00a0\u202f‘’“”]|[*`]+/g, sign => PLAIN[sign] ?? '')
  ).toLowerCase()

/** The searchable text of a thread's messages, cached for as long as its time and number of messages stay the same. */
interface ThreadText {
  at: number
  length: number
  text: string
  /** The last text that wasn't found here. A longer one that contains it can't be found either. */
  lacks?: string
}
const threadTexts = new WeakMap<Thread, ThreadText>()

const threadTextOf = (thread: Thread): ThreadText => {
  const { messages, updatedTs: at } = thread
  const { length } = messages
  const cached = threadTexts.get(thread)
  if (cached?.at === at && cached.length === length) return cached
  // Nobody can type a line break into the search field, so no search matches across messages.
  const text = messages.filter(isSearched).map(message => message.content)
  const threadText = { at, length, text: searchable(text.join('\n')) }
  threadTexts.set(thread, threadText)
  return threadText
}

const isFoundIn = (threadText: ThreadText, wanted: string) => {
  if (threadText.lacks && wanted.includes(threadText.lacks)) return false
  const found = threadText.text.includes(wanted)
  if (!found) threadText.lacks = wanted
  return found
}

/** Fills the cache for all threads, a few ms at a time, which makes searching faster while the person types. */
export const prepareSearch = async () => {
  const threads = [...state.threads]
  while (threads.length) {
    const until = performance.now() + 5
    while (threads.length && performance.now() < until) threadTextOf(threads.pop()!)
    await new Promise(next => setTimeout(next))
  }
}

/** Returns the test for threads that match a search. It ignores upper and lower case, but not accents. */
export const searchTest = (search: string, scope: SearchScope): ((thread: ListedThread) => boolean) => {
  // Phone keyboards add a space to each word that they complete.
  const wanted = searchable(search).trim()
  if (!wanted) return () => true
  const has = (text?: string) => !!text && searchable(text).includes(wanted)
  const folders = new Set(state.folders.filter(one => has(folderDisplayName(one))).map(({ id }) => id))

  const card = (thread: ListedThread) => has(thread.title) || has(thread.desc)
  const tags = (thread: ListedThread) => thread.tags.some(has)
  const folder = (thread: ListedThread) => folders.has(thread.folder!)
  const date = (thread: ListedThread) => has(thread.updatedAt)
  // The messages of a thread that is still to be read aren't known yet.
  const messages = (thread: ListedThread) => isLoaded(thread) && isFoundIn(threadTextOf(thread), wanted)
  const tests = {
    geral: (thread: ListedThread) => card(thread) || tags(thread) || folder(thread) || date(thread) || messages(thread),
    threads: (thread: ListedThread) => card(thread) || messages(thread),
    tags,
    projetos: folder,
    data: date,
  }
  return tests[scope]
}
