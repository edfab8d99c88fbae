import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { writtenElsewhere } from '../threads/message-locks'
import { isBeingStored } from '../threads/store'
import type { Thread } from '../threads/thread'
import { carryOutDeletion, readDeletions } from './deletions'
import { downloadMissing } from './downloads'
import { mergeFolders, sendFolders } from './folders'
import { mergeDuplicates } from './incoming'
import { endNewAnswers } from './new-answers'
import { isSyncable, sendThread } from './outgoing'
import { reportDeletions } from './presence'
import { type Session, tryLater } from './session'

/** How many threads are uploaded at once. */
const MAX_UPLOADS = 6

/** Threads whose upload failed, with their `updatedTs` then. One that is too big waits for its next change. */
const failures = new WeakMap<Thread, { at: number; isTooBig: boolean }>()

const failureOf = (thread: Thread) => {
  const failure = failures.get(thread)
  return failure?.at === thread.updatedTs ? failure : undefined
}

/**
 * Messages that are still being written. A thread in which nothing else is new isn't uploaded, or each step of an answer would
 * send all of it again.
 */
const unfinishedMessages = ({ messages }: Thread) => messages.filter(({ isStreaming }) => isStreaming)

/** All messages since the prompt that is being answered, such as tool cards and the unfinished answer. */
const messagesSincePrompt = ({ messages }: Thread) => {
  const last = messages.findLastIndex(({ isStreaming }) => isStreaming)
  const prompt = messages.findLastIndex(({ role }, at) => at < last && role === 'user')
  return messages.slice(prompt + 1, last + 1)
}

const isUnsent = (thread: Thread, excludedMessages = unfinishedMessages) => {
  const { unsent, sentTs } = thread
  if (!unsent || !sentTs) return !sentTs
  const { messages: changed = [], fields = {} } = unsent
  const excluded = new Set(excludedMessages(thread).map(({ mid }) => mid))
  return !changed.length || Object.keys(fields).length > 0 || changed.some(mid => !excluded.has(mid))
}

/** Whether the cloud has all of a thread, is getting it, or can't get it for now. */
type UploadState = 'arrived' | 'going' | 'waiting'

export const uploadStateOf = (session: Session | null, thread: Thread): UploadState => {
  if (!isUnsent(thread)) return 'arrived'
  const canUpload = session?.online && !state.currentUser?.guest && isSyncable(thread) && !failureOf(thread)
  return canUpload ? 'going' : 'waiting'
}

/** How often the finished steps of a running answer are uploaded, in ms. Each time, the whole thread is sent. */
const UPLOAD_STEPS_EVERY_MS = 60_000

const isDue = (thread: Thread) =>
  now() > (thread.sentTs ?? 0) + UPLOAD_STEPS_EVERY_MS || isUnsent(thread, messagesSincePrompt)

/** The threads that have to be uploaded, whichever window has changed them. */
const unsentThreads = ({ uploading }: Session) =>
  state.threads.filter(
    thread => isUnsent(thread) && !uploading.has(thread.syncId!) && !failureOf(thread)?.isTooBig && isSyncable(thread),
  )

/** The messages that other windows were writing at the last check, by `mid`. */
let writtenByOthers = new Set<string>()

/** Checks what other windows are writing. Call it after each change, since a page that is being closed has no time for it. */
export const findWrittenByOthers = async () => {
  writtenByOthers = await writtenElsewhere()
}

/** Whether no other window is writing in a thread. If one is, it uploads the thread: here, the answer looks interrupted. */
const isOursToSend = ({ messages }: Thread) => !messages.some(({ mid }) => writtenByOthers.has(mid))

/** Whether this device has nothing left to upload or to delete in the cloud. Threads that are too big for it don't count. */
export const isAllSent = (session: Session) =>
  !session.ended && !session.deleting.size && !unsentThreads(session).length

/** Tells the person that a thread could not be uploaded. */
const tellFailure = ({ title }: Thread, isTooBig: boolean) => {
  const text = isTooBig
    ? 'A thread "{titulo}" é grande demais para a nuvem e fica só neste aparelho.'
    : 'A thread "{titulo}" ainda não foi para a nuvem. Ela está salva neste aparelho.'
  coopToast(t(text, { titulo: title }))
}

/** Tells the person once that the account is full. */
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
      // What was being sent when the connection broke is sent again when it is back.
      if (message === 'disconnect' || !session.online) return
      console.error(`[Velmora sync] ${problem}`, error)
      const isTooBig = code === 'TOO_BIG'
      const isKnown = !thread || failures.has(thread)
      if (thread) failures.set(thread, { at: thread.updatedTs, isTooBig })
      // A retry doesn't help in a full account. The next change or deletion tries again.
      if (code === 'QUOTA_EXCEEDED') {
        isFull = true
        return tellFull(session)
      }
      failed = true
      if (!isKnown) tellFailure(thread, isTooBig)
    }
  }
  // Another window may have closed before it could carry out its deletions.
  await attempt(readDeletions(session), 'falha ao ler as exclusões deste aparelho')
  for (const deletion of [...session.deleting.values()]) {
    const what = deletion.kind === 'threads' ? 'thread' : 'pasta'
    await attempt(carryOutDeletion(session, deletion), `falha ao remover ${what} da nuvem`)
  }
  await mergeDuplicates()
  // `state.folders` may belong to another account by now.
  if (session.ended) return
  // An erasure of the account takes away folders too.
  await mergeFolders(session)
  // Folders first: a device that receives a thread finds its folder.
  await attempt(sendFolders(session), 'falha ao subir pastas')

  await findWrittenByOthers()
  // A thread that is being written to the device is sent after that, when its changes are noted.
  const waiting = unsentThreads(session).filter(
    thread => isDue(thread) && !isBeingStored(thread) && isOursToSend(thread),
  )
  const work = async () => {
    for (let thread = waiting.pop(); thread; thread = waiting.pop()) {
      if (session.ended || !session.online) return
      // Another window may have sent the thread since.
      if (!isUnsent(thread)) continue
      await attempt(sendThread(session, thread), 'falha ao subir threads (o app segue funcionando local)', thread)
    }
  }
  await Promise.all(Array.from({ length: MAX_UPLOADS }, work))
  endNewAnswers(session, thread => state.threads.includes(thread) && uploadStateOf(session, thread) === 'going')
  void downloadMissing(session).then(() => isAllSent(session) && reportDeletions(session))
  if (failed || (!isFull && unsentThreads(session).length)) tryLater(session, send)
}

/** Sends the last changes at once, since a page that is being closed can't do it later. */
export const sendAtOnce = (session: Session, onFailure: () => void) => {
  if (!session.online || !session.hasPulled) return
  const waiting = unsentThreads(session)
    .filter(isOursToSend)
    .sort((one, other) => one.updatedTs - other.updatedTs)
  sendFolders(session).catch(onFailure)
  for (const thread of waiting.slice(-MAX_UPLOADS)) sendThread(session, thread).catch(onFailure)
}

/** Sends all changes and deletions of this device. One round at a time: what changes meanwhile is sent in the next one. */
export const send = async (session: Session) => {
  await session.sending
  if (session.ended || !session.online || !session.hasPulled) return
  session.sending ??= sendAll(session).finally(() => {
    session.sending = undefined
  })
  await session.sending
}
