import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { threadCode } from './code'
import { areThreadsLoaded, storageKey } from './device'
import { type LogEntry, type Thread, threadById, threadDateMs } from './thread'

/** The fields that a card copies from its thread. */
const CARD_FIELDS = [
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
interface Card extends Pick<Thread, (typeof CARD_FIELDS)[number]> {
  /** When somebody last wrote in the thread, in ms; null if unknown. */
  date: number | null
  /** The number of messages. */
  count: number
  /** The last entry of the thread's history. */
  log?: LogEntry
}

const cardOf = (thread: Thread) => ({
  ...Object.fromEntries(CARD_FIELDS.map(field => [field, thread[field]])),
  date: threadDateMs(thread),
  count: thread.messages.length,
  log: thread.logs.at(-1),
})

/** A thread in a list: the thread itself, or its card until it is loaded. */
export type ListedThread = Thread | Card

export const isLoaded = (one: ListedThread): one is Thread => 'messages' in one

export const dateOf = (one: ListedThread) => (isLoaded(one) ? threadDateMs(one) : (one.date ?? Number.NaN))
export const shownCode = (one: ListedThread) => (isLoaded(one) ? threadCode(one) : (one.code ?? ''))
export const messageCountOf = (one: ListedThread) => (isLoaded(one) ? one.messages.length : one.count)
export const messageCountText = (n: number) => (n === 1 ? t('1 mensagem') : t('{n} mensagens', { n }))
export const lastLogOf = (one: ListedThread) => (isLoaded(one) ? one.logs.at(-1) : one.log)

declare module '../kernel/state' {
  interface State {
    /** The cards of the last visit. Empty once the threads are loaded. */
    cards: Card[]
  }
}
accountState(() => ({ cards: [] }))

/** All threads of the account, for lists. */
export const listedThreads = (): ListedThread[] =>
  state.cards.length ? [...state.threads, ...state.cards.filter(({ id }) => !threadById(id))] : state.threads

const keyOf = () => storageKey('pendrel-cards')

/** Loads the cards of the last visit. Resolves to whether there are any. */
export const restoreCards = async (): Promise<boolean> => {
  const key = keyOf()
  try {
    const cards = JSON.parse((await storage.get(key))?.value ?? '[]')
    if (key === keyOf() && !areThreadsLoaded()) state.cards = cards
  } catch (error) {
    // The lists fill up once the threads are loaded.
    console.warn('[Velmora] Cartões ilegíveis:', error)
  }
  return state.cards.length > 0
}

const DEBOUNCE_MS = 2000
let timer: ReturnType<typeof setTimeout> | undefined
let storedCards = ''

/** Stores the cards for the next start. They are derived from the threads, so losing them does no harm. */
const storeCards = () => {
  clearTimeout(timer)
  timer = undefined
  if (!areThreadsLoaded() || state.isDeviceFull) return
  const text = JSON.stringify(state.threads.map(cardOf))
  if (text === storedCards) return
  storedCards = text
  storage.set(keyOf(), text).catch(error => console.warn('[Velmora] Cartões não guardados:', error))
}

/** Stores the cards once the browser is idle. */
export const storeCardsWhenIdle = () => {
  clearTimeout(timer)
  timer = setTimeout(() => requestIdleCallback(storeCards, { timeout: 10_000 }), DEBOUNCE_MS)
}

/** Stores cards that are still waiting, since the page may close. */
export const storeCardsNow = () => timer && storeCards()
