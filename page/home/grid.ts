import { accountState, state } from '../kernel/state'
import { dateOf, type ListedThread, listedThreads, shownCode } from '../threads/cards'
import { folderById } from '../threads/folder'
import { searchTest } from './search'

export type ThreadFilter = 'active' | 'archived' | 'favorites' | 'tags' | 'folder'

declare module '../kernel/state' {
  interface State {
    currentFilter: ThreadFilter
    /** The folder that the grid shows; null unless the filter is "folder". */
    currentFolder: string | null
    /** The tag whose threads the grid shows, until something else is searched. */
    currentTag: string
  }
}
accountState(() => ({ currentFilter: 'active', currentFolder: null, currentTag: '' }))

/** The filter that applies. If the chosen folder was removed, perhaps in another window, that is all threads. */
export const shownFilter = (): ThreadFilter =>
  state.currentFilter === 'folder' && !folderById(state.currentFolder) ? 'active' : state.currentFilter

const isShown = (thread: ListedThread, filter: ThreadFilter) => {
  if (filter === 'archived') return !!thread.archived
  if (thread.archived) return false
  if (filter === 'favorites') return !!thread.fav
  return filter !== 'folder' || thread.folder === state.currentFolder
}

/** Moves each private branch right behind its origin. One whose origin isn't in the list keeps its place. */
const agruparRamosJuntoDaOrigem = (threads: ListedThread[]): ListedThread[] => {
  if (!threads.some(thread => thread.branchOf)) return threads
  const codes = new Set(threads.map(shownCode))
  const branches = new Map<string, ListedThread[]>()
  const roots = threads.filter(thread => {
    const origin = thread.branchOf?.code
    if (!origin || !codes.has(origin)) return true
    branches.set(origin, [...(branches.get(origin) ?? []), thread])
    return false
  })
  // A branch that was made Synced later can have a branch of its own.
  const withBranches = (thread: ListedThread): ListedThread[] => {
    const code = shownCode(thread)
    const children = branches.get(code) ?? []
    branches.delete(code)
    return [thread, ...children.flatMap(withBranches)]
  }
  return roots.flatMap(withBranches)
}

/** The threads of the chosen filter and search: pinned ones first, then by when somebody last wrote in them. */
export const getFilteredThreads = (): ListedThread[] => {
  const { currentTag: tag, currentSearch, searchScope } = state
  const matches = tag ? ({ tags }: ListedThread) => tags.includes(tag) : searchTest(currentSearch, searchScope)
  const filter = shownFilter()
  const dated = listedThreads()
    .filter(thread => isShown(thread, filter) && matches(thread))
    .map(thread => ({ thread, pinned: thread.pinned ? 1 : 0, date: dateOf(thread) || 0 }))
  dated.sort((a, b) => b.pinned - a.pinned || b.date - a.date)
  return agruparRamosJuntoDaOrigem(dated.map(({ thread }) => thread))
}
