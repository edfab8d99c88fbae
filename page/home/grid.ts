import { accountState, state } from '../kernel/state'
import { threadCode } from '../threads/code'
import { type Thread, threadDateMs } from '../threads/thread'
import { searchTest } from './search'

export type ThreadFilter = 'active' | 'archived' | 'favorites' | 'tags' | 'folder'

declare module '../kernel/state' {
  interface State {
    currentFilter: ThreadFilter
    /** The folder that the grid shows; null unless the filter is "folder". */
    currentFolder: string | null
  }
}
accountState(() => ({ currentFilter: 'active', currentFolder: null }))

const isShown = (thread: Thread) => {
  if (state.currentFilter === 'archived') return !!thread.archived
  if (thread.archived) return false
  if (state.currentFilter === 'favorites') return !!thread.fav
  return state.currentFilter !== 'folder' || thread.folder === state.currentFolder
}

/** Each private branch right after its origin; one whose origin is not in the list keeps its place. */
export const agruparRamosJuntoDaOrigem = (threads: Thread[]): Thread[] => {
  if (!threads.some(thread => thread.branchOf)) return threads
  const codes = new Set(threads.map(threadCode))
  const branches = new Map<string, Thread[]>()
  const rest = threads.filter(thread => {
    const origin = thread.branchOf?.code
    if (!origin || !codes.has(origin)) return true
    branches.set(origin, [...(branches.get(origin) ?? []), thread])
    return false
  })
  // A branch that was made Synced later can have a branch of its own.
  const family = (thread: Thread): Thread[] => {
    const code = threadCode(thread)
    const own = branches.get(code) ?? []
    branches.delete(code)
    return [thread, ...own.flatMap(family)]
  }
  return rest.flatMap(family)
}

/** The threads of the chosen filter and search: pinned ones first, then by when somebody last wrote in them. */
export const getFilteredThreads = (): Thread[] => {
  const found = searchTest(state.currentSearch, state.searchScope)
  const dated = state.threads
    .filter(thread => isShown(thread) && found(thread))
    .map(thread => ({ thread, pinned: thread.pinned ? 1 : 0, date: threadDateMs(thread) || 0 }))
  dated.sort((a, b) => b.pinned - a.pinned || b.date - a.date)
  return agruparRamosJuntoDaOrigem(dated.map(({ thread }) => thread))
}
