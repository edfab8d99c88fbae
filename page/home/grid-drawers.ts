import { now } from '../kernel/clock'
import { cachedPerLocale, i18nLocale, t } from '../kernel/language'
import { dateOf, type ListedThread } from '../threads/cards'

/** A group of the grid: threads that were used at about the same time, in the order of the list. */
export interface Drawer {
  key: string
  name: string
  /** Lower comes first. */
  order: number
  /** When the month began, for the drawer of a month. */
  from?: number
  threads: ListedThread[]
}

const HOUR = 3_600_000

const months = cachedPerLocale(locale => new Intl.DateTimeFormat(locale, { month: 'long', year: 'numeric' }))

const monthName = (date: Date) => {
  const name = months().format(date)
  return name.charAt(0).toLocaleUpperCase(i18nLocale()) + name.slice(1)
}

/** The drawer for a time. `present` is the current one. */
export const threadDateBucket = (time: number, present: number): Omit<Drawer, 'threads'> => {
  if (Number.isNaN(time)) return { key: 'older', name: t('Mais antigas'), order: 9999 }
  const hours = (present - time) / HOUR
  if (hours < 24) return { key: 'recent', name: t('Recentes'), order: 0 }
  if (hours < 4 * 24) return { key: 'days3', name: t('3 dias anteriores'), order: 1 }
  if (hours < 15 * 24) return { key: 'fortnight', name: t('Últimas 2 semanas'), order: 2 }
  const date = new Date(time)
  const today = new Date(present)
  const monthsAgo = 12 * (today.getFullYear() - date.getFullYear()) + today.getMonth() - date.getMonth()
  return {
    key: `m_${date.getFullYear()}_${date.getMonth()}`,
    order: 100 + monthsAgo,
    from: new Date(date.getFullYear(), date.getMonth()).getTime(),
    // A getter, since formatting a date is slow: only drawers near the visible area need it.
    get name() {
      return monthName(date)
    },
  }
}

export const threadDrawers = (threads: ListedThread[], present = now()): Drawer[] => {
  const drawers = new Map<string, Drawer>()
  let drawer: Drawer | undefined
  let previousTime = 0
  for (const thread of threads) {
    const time = dateOf(thread)
    // Most threads are from the same month as the one before, and working out a month is slow.
    if (!drawer?.from || !(time >= drawer.from && time <= previousTime)) {
      const bucket = threadDateBucket(time, present)
      drawer = drawers.get(bucket.key)
      if (!drawer) drawers.set(bucket.key, (drawer = Object.assign(bucket, { threads: [] })))
    }
    previousTime = time
    drawer.threads.push(thread)
  }
  return [...drawers.values()].sort((a, b) => a.order - b.order)
}
