import { dateOf, type Listed, listedThreads } from '../threads/cards'
import { recounted } from './grid-recount'

/** What the sidebar says about all threads. Archived ones don't count. */
export const summaryOf = (threads: Listed[]) => {
  const shown = threads.filter(({ archived }) => !archived)
  const inFolder = new Map<string, number>()
  for (const { folder } of shown) if (folder) inFolder.set(folder, (inFolder.get(folder) ?? 0) + 1)
  const dated = shown.map(thread => ({ thread, date: dateOf(thread) || 0 })).sort((a, b) => b.date - a.date)
  return {
    /** Those that somebody wrote in last, the newest first. */
    recent: dated.slice(0, 10).map(({ thread }) => thread),
    favorites: shown.filter(({ fav }) => fav).length,
    inFolder,
  }
}

export const threadSummary = recounted(() => summaryOf(listedThreads()))
