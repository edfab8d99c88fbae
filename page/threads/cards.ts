import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { threadCode } from './code'
import { ready } from './device'
import { type LogEntry, type Thread, threadById, threadDateMs } from './thread'

/** The fields that a card copies from its thread. */
const SHOWN = [
  'id',
  'title',
  'givenTitle',
  'desc',
  'tags',
  'fav',
  'pinned',
  'archived',
  'folder',
  'kind',
  'code',
  'updatedAt',
  'lastDownloaded',
  'branchOf',
  'privateBranch',
  'coopRoom',
  'coopMembers',
] as const

/** Represents a thread in lists until that is loaded. It has no messages, so it can't be saved or synced by mistake. */
interface Card extends Pick<Thread, (typeof SHOWN)[number]> {
  /** When somebody last wrote in the thread, in ms; null if unknown. */
  date: number | null
  /** The number of messages. */
  count: number
  /** The last entry of the thread's history. */
  log?: LogEntry
}

const cardOf = (thread: Thread) => ({
  ...Object.fromEntries(SHOWN.map(field => [field, thread[field]])),
  date: threadDateMs(thread),
  count: thread.messages.length,
  log: thread.logs.at(-1),
})

/** A thread in a list: the thread itself, or its card until it is loaded. */
export type Listed = Thread | Card

export const isWhole = (one: Listed): one is Thread => 'messages' in one

export const dateOf = (one: Listed) => (isWhole(one) ? threadDateMs(one) : (one.date ?? Number.NaN))
export const shownCode = (one: Listed) => (isWhole(one) ? threadCode(one) : (one.code ?? ''))
export const countOf = (one: Listed) => (isWhole(one) ? one.messages.length : one.count)
export const countText = (n: number) => (n === 1 ? t('1 mensagem') : t('{n} mensagens', { n }))
export const lastLogOf = (one: Listed) => (isWhole(one) ? one.logs.at(-1) : one.log)

declare module '../kernel/state' {
  interface State {
    /** The cards of the last visit. Empty once the threads are loaded. */
    cards: Card[]
  }
}
accountState(() => ({ cards: [] }))

/** All threads of the account, for lists. */
export const listedThreads = (): Listed[] =>
  state.cards.length ? [...state.threads, ...state.cards.filter(({ id }) => !threadById(id))] : state.threads

const keyOf = () => `pendrel-cards:${state.currentUser?.userId}`

/** Loads the cards of the last visit. Resolves to whether there are any. */
export const recallCards = async (): Promise<boolean> => {
  const key = keyOf()
  try {
    const cards = JSON.parse((await storage.get(key))?.value ?? '[]')
    if (key === keyOf() && !ready()) state.cards = cards
  } catch (error) {
    // The lists fill up once the threads are loaded.
    console.warn('[Velmora] Cartões ilegíveis:', error)
  }
  return state.cards.length > 0
}

/** In ms. */
const DEBOUNCE = 2000
let timer: ReturnType<typeof setTimeout> | undefined
let kept = ''

/** Stores the cards for the next start. They are derived from the threads, so losing them does no harm. */
const keepCards = () => {
  clearTimeout(timer)
  timer = undefined
  if (!ready() || state.isDeviceFull) return
  const text = JSON.stringify(state.threads.map(cardOf))
  if (text === kept) return
  kept = text
  storage.set(keyOf(), text).catch(error => console.warn('[Velmora] Cartões não guardados:', error))
}

/** Stores the cards once the browser is idle. */
export const keepCardsLater = () => {
  clearTimeout(timer)
  timer = setTimeout(() => requestIdleCallback(keepCards, { timeout: 10_000 }), DEBOUNCE)
}

/** Stores cards that are still waiting, since the page may close. */
export const keepCardsNow = () => timer && keepCards()
