import { accountState, state } from '../kernel/state'
import { isWhole, type Listed } from '../threads/cards'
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

/** Markup of cards is nobody's words, and a word of the greeting would find every thread. */
const isSaid = ({ content, isHtml, greeting }: ChatMessage) => !isHtml && !greeting && typeof content === 'string'

/** What was said in a thread, in lower case, as it was at that time and length. */
interface Talk {
  at: number
  length: number
  text: string
  /** What was last looked for in vain. No longer search with this in it finds anything there either. */
  lacks?: string
}
const talks = new WeakMap<Thread, Talk>()

const talkOf = (thread: Thread): Talk => {
  const { messages, updatedTs: at } = thread
  const { length } = messages
  const known = talks.get(thread)
  if (known?.at === at && known.length === length) return known
  // Joined by line breaks, which nobody can type into the search field.
  const text = messages.filter(isSaid).map(message => message.content)
  const talk = { at, length, text: text.join('\n').toLowerCase() }
  talks.set(thread, talk)
  return talk
}

const says = (talk: Talk, wanted: string) => {
  if (talk.lacks && wanted.includes(talk.lacks)) return false
  const found = talk.text.includes(wanted)
  if (!found) talk.lacks = wanted
  return found
}

/** Reads all conversations in short turns, which makes each key in the search field faster. */
export const prepareSearch = async () => {
  const threads = [...state.threads]
  while (threads.length) {
    const until = performance.now() + 5
    while (threads.length && performance.now() < until) talkOf(threads.pop()!)
    await new Promise(next => setTimeout(next))
  }
}

/** The test that a thread must pass to be found. Letter case doesn't count, accents do. */
export const searchTest = (search: string, scope: SearchScope): ((thread: Listed) => boolean) => {
  if (!search) return () => true
  const wanted = search.toLowerCase()
  const has = (text?: string) => !!text && text.toLowerCase().includes(wanted)
  const folders = new Set(state.folders.filter(one => has(folderDisplayName(one))).map(({ id }) => id))

  const card = (thread: Listed) => has(thread.title) || has(thread.desc)
  const tags = (thread: Listed) => thread.tags.some(has)
  const folder = (thread: Listed) => folders.has(thread.folder!)
  const date = (thread: Listed) => has(thread.updatedAt)
  // Of a thread that is still to be read nobody knows yet what was said in it.
  const talk = (thread: Listed) => isWhole(thread) && says(talkOf(thread), wanted)
  const tests = {
    geral: (thread: Listed) => card(thread) || tags(thread) || folder(thread) || date(thread) || talk(thread),
    threads: (thread: Listed) => card(thread) || talk(thread),
    tags,
    projetos: folder,
    data: date,
  }
  return tests[scope]
}
