import { dateOf, type Listed, listedThreads } from '../threads/cards'
import { recounted } from './grid-recount'

/** What the sidebar says about all threads. Archived ones don't count. */
export interface Summary {
  /** The ten that somebody wrote in last, the newest first. */
  recent: Listed[]
  favorites: number
  inFolder: Map<string, number>
}

const MOST = 10

export const summaryOf = (threads: Listed[]): Summary => {
  const shown = threads.filter(({ archived }) => !archived)
  const inFolder = new Map<string, number>()
  for (const { folder } of shown) if (folder) inFolder.set(folder, (inFolder.get(folder) ?? 0) + 1)
  const dated = shown.map(thread => ({ thread, date: dateOf(thread) || 0 })).sort((a, b) => b.date - a.date)
  return {
    recent: dated.slice(0, MOST).map(({ thread }) => thread),
    favorites: shown.filter(({ fav }) => fav).length,
    inFolder,
  }
}

export const threadSummary = recounted(() => summaryOf(listedThreads()))
