import { fileStorage } from '../kernel/files'
import { inOneWindow } from '../kernel/one-window'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { ready, storageKey } from './device'
import { filesOf } from './files'
import { isVault, type Thread, threadById } from './thread'

/** What hangs on a thread that was taken away, as the device keeps it until nothing can bring the thread back. */
interface Remains extends Pick<Thread, 'id' | 'bornId' | 'syncId' | 'kind' | 'publicToken'> {
  /** Keys of its stored files. */
  files: string[]
  /** It was taken away here, so what it learnt goes from here too. */
  isOwn: boolean
}

const prefix = () => `${storageKey('pendrel-remains')}/`

const remainsOf = (thread: Thread, isOwn: boolean): Remains => {
  const { id, bornId, syncId, kind, publicToken } = thread
  return { id, bornId, syncId, kind, publicToken, files: filesOf(thread), isOwn }
}

const warn = (error: unknown) => console.warn('[Velmora] Restou algo de uma thread:', error)

/** Notes what hangs on threads that are being taken away: all of it goes by `clearUp`, and nowhere else. */
export const leaveBehind = async (threads: Thread[], isOwn = false) => {
  const all = threads.map(thread => remainsOf(thread, isOwn))
  const left = all.filter(({ files, publicToken }) => isOwn || files.length || publicToken)
  if (!left.length) return
  const keys = left.map(({ id }) => prefix() + id)
  // Other windows hear of it too, and the same thread may have gone before and come back.
  const join = (text: string | undefined, at: number) => {
    const known: Partial<Remains> = JSON.parse(text ?? '{}')
    const files = [...new Set([...left[at].files, ...(known.files ?? [])])]
    return JSON.stringify({ ...left[at], files, isOwn: isOwn || known.isOwn })
  }
  await storage.change(keys, known => known.map(join)).catch(warn)
}

/** Takes a thread's copy out of the cloud. What hangs on the thread goes once that stands, as far as nothing needs it here. */
export const takeFromCloud = async (thread: Thread) => {
  const learnt = async () => {
    // What is just being saved at the service would outlive the rest.
    await services.knowledge?.stopAnalyses(thread).catch(warn)
    await leaveBehind([thread], true)
  }
  await Promise.all([learnt(), services.sync?.removeThreadFromSync(thread)])
  void clearUp()
}

/** How long one window's drafts and threads take to be known in the others, in ms, with time to spare. */
const HEARD = 500

export const heard = () => new Promise(done => setTimeout(done, HEARD))

/** Does what follows from a deletion once all windows have heard of it, and in one of them at a time. */
export const afterDeletion = async (work: () => Promise<void>) => {
  const { currentUser: user } = state
  const begin = async () => (state.currentUser === user ? work() : undefined)
  await heard()
  await inOneWindow('velmora-clear-up', begin)
}

const bornId = ({ id, bornId = id }: Pick<Thread, 'id' | 'bornId'>) => bornId

const clear = async (one: Remains, isGone: boolean, needed: Set<string>) => {
  await Promise.all(one.files.filter(key => !needed.has(key)).map(fileStorage.delete))
  if (!one.isOwn) return
  // It may go on here: as the private thread that it became, from the cloud, or under another name.
  const heirs = state.threads.filter(heir => bornId(heir) === bornId(one))
  await services.knowledge?.forgetThread(one as unknown as Thread, {
    here: !heirs.some(heir => isVault(heir) || !isVault(one)),
    there: isGone && heirs.every(isVault),
  })
}

const fateOf = ({ id, syncId }: Remains) => {
  // What is gone elsewhere stays here until its answer has ended, and shows its files so long.
  if (threadById(id)?.messages.some(({ isStreaming }) => isStreaming)) return 'open'
  return (syncId && services.sync?.fateOf(syncId)) || 'gone'
}

const clearAll = async () => {
  if (!ready()) return
  const left = (await storage.all(prefix())).map(({ key, value }) => {
    const one: Remains = JSON.parse(value)
    return { key, value, one, fate: fateOf(one) }
  })
  if (!left.length) return
  const waits = (fate: string) => fate === 'open' || fate === 'deleted'
  const waiting = left.filter(({ fate }) => waits(fate))
  const needed = new Set([...state.threads.flatMap(filesOf), ...waiting.flatMap(({ one }) => one.files)])
  for (const { key, value, one, fate } of left) {
    // The person's word was about the link too, whatever another device still writes.
    if (fate === 'gone' || fate === 'deleted') services.publishing?.withdraw(one as unknown as Thread)
    // What the device refuses, as a full one may, goes another time.
    const isClear = !waits(fate) && (await clear(one, fate === 'gone', needed).then(() => true, warn))
    const rest = isClear ? null : JSON.stringify(one)
    // The thread may have come back and gone again meanwhile.
    if (rest !== value) await storage.change([key], ([now]) => [now === value ? rest : undefined])
  }
}

/** Clears away what hung on threads that are gone for good. What may come back keeps everything. */
export const clearUp = () => afterDeletion(clearAll).catch(warn)
