import { dateOf, type Listed, listedThreads } from '../threads/cards'
import { recounted } from './grid-recount'

const MOST = 10

/** What the sidebar says about all threads. Archived ones don't count. */
export const summaryOf = (threads: Listed[]) => {
  const recent: { thread: Listed; date: number }[] = []
  const inFolder = new Map<string, number>()
  let favorites = 0
  for (const thread of threads) {
    if (thread.archived) continue
    if (thread.fav) favorites++
    if (thread.folder) inFolder.set(thread.folder, (inFolder.get(thread.folder) ?? 0) + 1)
    const date = dateOf(thread) || 0
    let place = recent.length
    while (place > 0 && recent[place - 1].date < date) place--
    if (place === MOST) continue
    recent.splice(place, 0, { thread, date })
    if (recent.length > MOST) recent.pop()
  }
  // `recent` holds the threads with the newest messages, sorted by time.
  return { recent: recent.map(({ thread }) => thread), favorites, inFolder }
}

export const threadSummary = recounted(() => summaryOf(listedThreads()))
