import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { threadCode } from './code'
import { ready } from './device'
import { type LogEntry, type Thread, threadById, threadDateMs } from './thread'

/** What lists show of a thread as it stands there. */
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

/**
 * What lists show of a thread that has yet to be read from this device. It holds no messages, so nothing that saves,
 * sends or searches threads can take it for one.
 */
interface Card extends Pick<Thread, (typeof SHOWN)[number]> {
  /** When somebody last wrote in it, in ms; null when nobody can tell. */
  date: number | null
  /** The number of its messages. */
  count: number
  /** What happened in it last. */
  log?: LogEntry
}

const cardOf = (thread: Thread) => ({
  ...Object.fromEntries(SHOWN.map(field => [field, thread[field]])),
  date: threadDateMs(thread),
  count: thread.messages.length,
  log: thread.logs.at(-1),
})

/** A thread as lists know it. */
export type Listed = Thread | Card

export const isWhole = (one: Listed): one is Thread => 'messages' in one

export const dateOf = (one: Listed) => (isWhole(one) ? threadDateMs(one) : (one.date ?? Number.NaN))
export const shownCode = (one: Listed) => (isWhole(one) ? threadCode(one) : (one.code ?? ''))
export const countOf = (one: Listed) => (isWhole(one) ? one.messages.length : one.count)
export const countText = (n: number) => (n === 1 ? t('1 mensagem') : t('{n} mensagens', { n }))
export const lastLogOf = (one: Listed) => (isWhole(one) ? one.logs.at(-1) : one.log)

declare module '../kernel/state' {
  interface State {
    /** The account's threads as this device last listed them. Empty once the threads themselves are there. */
    cards: Card[]
  }
}
accountState(() => ({ cards: [] }))

/** All threads of the account, for lists. */
export const listedThreads = (): Listed[] =>
  state.cards.length ? [...state.threads, ...state.cards.filter(({ id }) => !threadById(id))] : state.threads

const keyOf = () => `pendrel-cards:${state.currentUser?.userId}`

/** Lists the account's threads as they were when the page closed. Answers whether there are any. */
export const recallCards = async (): Promise<boolean> => {
  const key = keyOf()
  try {
    const cards = JSON.parse((await storage.get(key))?.value ?? '[]')
    if (key === keyOf() && !ready()) state.cards = cards
  } catch (error) {
    // They come with the threads.
    console.warn('[Velmora] Cartões ilegíveis:', error)
  }
  return state.cards.length > 0
}

/** How long a change waits for the next ones, in ms. */
const LATER = 2000
let timer: ReturnType<typeof setTimeout> | undefined
let kept = ''

/** Keeps what is listed for the next start. It follows from the threads, so nothing is lost when the page closes first. */
const keepCards = () => {
  clearTimeout(timer)
  timer = undefined
  if (!ready() || state.isDeviceFull) return
  const text = JSON.stringify(state.threads.map(cardOf))
  if (text === kept) return
  kept = text
  storage.set(keyOf(), text).catch(error => console.warn('[Velmora] Cartões não guardados:', error))
}

/** The same once the person rests for a moment. */
export const keepCardsLater = () => {
  clearTimeout(timer)
  timer = setTimeout(() => requestIdleCallback(keepCards, { timeout: 10_000 }), LATER)
}

/** Before the page closes: what was changed a moment ago. */
export const keepCardsNow = () => timer && keepCards()
