import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { writtenElsewhere } from '../threads/elsewhere'
import { isBeingStored } from '../threads/store'
import type { Thread } from '../threads/thread'
import { carryOut, readDeletions } from './deletions'
import { mergeFolders, sendFolders } from './folders'
import { bringMissing } from './following'
import { joinTwins } from './incoming'
import { isSyncable, sendThread } from './outgoing'
import { tellFollowed } from './presence'
import { type Session, tryLater } from './session'

/** So many threads are on their way at once. */
const TOGETHER = 6

/** Threads that could not be sent, with the time of that state. One that is too big waits for its next change. */
const failures = new WeakMap<Thread, { at: number; isTooBig: boolean }>()

const failureOf = (thread: Thread) => {
  const failure = failures.get(thread)
  return failure?.at === thread.updatedTs ? failure : undefined
}

/** Answers that are still being written are nothing to send: with them alone, a thread would go up again and again. */
const growing = ({ messages }: Thread) => messages.filter(({ isStreaming }) => isStreaming)

/** The same with what an answer has come to since its prompt, such as what tools did for it. */
const growingSteps = ({ messages }: Thread) => {
  const last = messages.findLastIndex(({ isStreaming }) => isStreaming)
  const prompt = messages.findLastIndex(({ role }, at) => at < last && role === 'user')
  return messages.slice(prompt + 1, last + 1)
}

const isUnsent = (thread: Thread, waits = growing) => {
  const { unsent, sentTs } = thread
  if (!unsent || !sentTs) return !sentTs
  const { messages: changed = [], fields = {} } = unsent
  const waiting = new Set(waits(thread).map(({ mid }) => mid))
  return !changed.length || Object.keys(fields).length > 0 || changed.some(mid => !waiting.has(mid))
}

/** Whether the cloud has a thread as it stands here, is about to have it, or has to be waited for. */
type Arrival = 'arrived' | 'going' | 'waiting'

export const arrivalOf = (session: Session | null, thread: Thread): Arrival => {
  if (!isUnsent(thread)) return 'arrived'
  const mayGo = session?.online && !state.currentUser?.guest && isSyncable(thread) && !failureOf(thread)
  return mayGo ? 'going' : 'waiting'
}

/** So often the steps of an answer go up before its end, in ms: each time the whole thread does. */
const STEPS_EVERY = 60_000

const isDue = (thread: Thread) => now() > (thread.sentTs ?? 0) + STEPS_EVERY || isUnsent(thread, growingSteps)

/** What the cloud has yet to hear, whoever was to tell it. */
const unsentThreads = ({ writing }: Session) =>
  state.threads.filter(
    thread => isUnsent(thread) && !writing.has(thread.syncId!) && !failureOf(thread)?.isTooBig && isSyncable(thread),
  )

/** The messages that other windows were writing at the last look. */
let written = new Set<string>()

/** What is stored of an answer that another window is writing says that it broke off: that window sends the thread itself. */
const isOwn = ({ messages }: Thread) => !messages.some(({ mid }) => written.has(mid))

/** Whether the account has all that this device says and deleted. */
export const isAllSaid = (session: Session) =>
  !session.ended && !session.deleting.size && !unsentThreads(session).length

/** Says of a thread that it stays behind. */
const tellFailure = ({ title }: Thread, isTooBig: boolean) => {
  const text = isTooBig
    ? 'A thread "{titulo}" é grande demais para a nuvem e fica só neste aparelho.'
    : 'A thread "{titulo}" ainda não foi para a nuvem. Ela está salva neste aparelho.'
  coopToast(t(text, { titulo: title }))
}

/** Says once that the account has no room for more. */
const tellFull = (session: Session) => {
  if (session.isFull) return
  session.isFull = true
  coopToast(t('Sua conta está cheia, e o que é novo fica só neste aparelho. Exclua threads de que não precisa mais.'))
}

const sendAll = async (session: Session) => {
  let failed = false
  let isFull = false
  const attempt = async (work: Promise<unknown>, problem: string, thread?: Thread) => {
    try {
      await work
    } catch (error) {
      if (session.ended) return
      const { message, code } = error as Error & { code?: string }
      // What was on its way when the connection broke goes when it is back.
      if (message === 'disconnect' || !session.online) return
      console.error(`[Velmora sync] ${problem}`, error)
      const isTooBig = code === 'TOO_BIG'
      const isKnown = !thread || failures.has(thread)
      if (thread) failures.set(thread, { at: thread.updatedTs, isTooBig })
      // Trying again makes no room: the next change or deletion does that.
      if (code === 'QUOTA_EXCEEDED') {
        isFull = true
        return tellFull(session)
      }
      failed = true
      if (!isKnown) tellFailure(thread, isTooBig)
    }
  }
  // Another window may have closed before it came to its own.
  await attempt(readDeletions(session), 'falha ao ler as exclusões deste aparelho')
  for (const deletion of [...session.deleting.values()]) {
    const what = deletion.kind === 'threads' ? 'thread' : 'pasta'
    await attempt(carryOut(session, deletion), `falha ao remover ${what} da nuvem`)
  }
  await joinTwins()
  // Another account's folders may stand here by now.
  if (session.ended) return
  // An erasure of the account takes away folders too.
  await mergeFolders(session)
  // Folders first: a device that receives a thread finds its folder.
  await attempt(sendFolders(session), 'falha ao subir pastas')

  written = await writtenElsewhere()
  // What is being stored comes after that: then it is noted what was changed.
  const waiting = unsentThreads(session).filter(thread => isDue(thread) && !isBeingStored(thread) && isOwn(thread))
  const work = async () => {
    for (let thread = waiting.pop(); thread; thread = waiting.pop()) {
      if (session.ended || !session.online) return
      // Another window may have sent it since.
      if (!isUnsent(thread)) continue
      await attempt(sendThread(session, thread), 'falha ao subir threads (o app segue funcionando local)', thread)
    }
  }
  await Promise.all(Array.from({ length: TOGETHER }, work))
  void bringMissing(session).then(() => isAllSaid(session) && tellFollowed(session))
  if (failed || (!isFull && unsentThreads(session).length)) tryLater(session, send)
}

/** Sends the last changes in this very moment: a page that is being closed does nothing after it. */
export const sendAtOnce = (session: Session, failed: () => void) => {
  if (!session.online || !session.begun) return
  const last = unsentThreads(session)
    .filter(isOwn)
    .sort((one, other) => one.updatedTs - other.updatedTs)
  sendFolders(session).catch(failed)
  for (const thread of last.slice(-TOGETHER)) sendThread(session, thread).catch(failed)
}

/** Sends what was changed and deleted here. One round at a time: what comes meanwhile has the next. */
export const send = async (session: Session) => {
  await session.sending
  if (session.ended || !session.online || !session.begun) return
  session.sending ??= sendAll(session).finally(() => {
    session.sending = undefined
  })
  await session.sending
}
