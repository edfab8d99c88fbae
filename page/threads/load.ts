import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, ready, storageKey } from './device'
import { takeFolders } from './folder'
import { readStored, type Stored, stepsKey } from './steps'
import { adopt, followMissed } from './store'
import { type Thread, threadById } from './thread'
import { isVirginThread } from './virgin'

/** Takes up the account's folders and settings: two records, which the page's first drawing needs. */
export const loadDocuments = async () => {
  const account = state.currentUser?.userId
  const [folders, settings] = [storageKey('pendrel-folders'), storageKey('pendrel-settings')]
  const found = (await Promise.all([storage.all(folders), storage.all(settings)])).flat()
  if (state.currentUser?.userId !== account) return
  const textOf = (key: string) => found.find(one => one.key === key)?.value
  takeFolders(textOf(folders))
  const text = textOf(settings)
  services.models?.restoreSettings(text ? parsed<object>(settings, text) : undefined)
}

/** So many records are read at a time, and so many milliseconds are spent on them before the page has its turn. */
const SLICE = 100
const TURN = 8

/**
 * Work that runs once for all who ask for it, as long as the same person is signed in. Whoever signs out and in again has it
 * done anew: what it had found was cleared.
 */
export const oncePerSignIn = <Answer>(work: () => Promise<Answer>) => {
  const running = new WeakMap<object, Promise<Answer>>()
  return () => {
    const user = state.currentUser ?? {}
    const answer = running.get(user) ?? work().finally(() => running.delete(user))
    running.set(user, answer)
    return answer
  }
}

/** Reads all threads of the device, in turns that nobody feels. */
const readThreads = async () => {
  const prefix = `${storageKey('pendrel-threads')}/`
  const steps = new Map((await storage.all(stepsKey(prefix))).map(({ key, value }) => [key, value]))
  const threads: Thread[] = []
  let damaged = 0
  let begun = performance.now()
  for await (const records of storage.parts(prefix, SLICE)) {
    for (const { key, value } of records) {
      const thread = adopt(key, value, steps.get(stepsKey(key)))
      if (!thread) damaged++
      // Another window may be writing in it by now.
      else if (isVirginThread(thread) && !threadById(thread.id))
        storage.change([key], ([now]) => [now === value ? null : undefined]).catch(failed)
      else threads.push(thread)
      if (performance.now() - begun < TURN) continue
      await new Promise(next => setTimeout(next))
      begun = performance.now()
    }
  }
  return { threads, damaged }
}

const read = async (): Promise<boolean> => {
  const user = state.currentUser
  if (!user) return false
  try {
    if (!state.folders.length) await loadDocuments()
    const { threads, damaged } = await readThreads()
    if (state.currentUser !== user) return false
    // What the person began or opened meanwhile is there already, and may have changed.
    const here = new Map(state.threads.map(thread => [thread.id, thread]))
    for (const thread of threads) if (!here.has(thread.id)) here.set(thread.id, thread)
    state.threads = [...here.values()].sort((a, b) => a.id - b.id)
    state.loadedFor = user.userId
    if (damaged) {
      coopToast(
        t('Threads deste aparelho que não puderam ser lidas: {n}. Elas foram deixadas como estão.', { n: damaged }),
      )
    }
    redraw()
    followMissed()
    return true
  } catch (error) {
    console.error('[Velmora] Falha ao ler os dados deste aparelho:', error)
    return false
  }
}

/**
 * Reads the signed-in account's data. Answers false when the device refused: then what is in memory stays unsaved, and
 * nothing that is stored can be lost.
 */
export const loadData = oncePerSignIn(read)

export const unreadable = () =>
  t(
    'Não foi possível ler seus dados neste aparelho. Nada foi apagado.\n\nFeche outras janelas do Velmora e tente de novo.',
  )

/** Waits for the threads that are still being read. Whatever depends on all of them asks this first. */
export const allRead = async () => ready() || loadData()

/** A thread of the account, read from the device by itself while the others are still on their way. */
export const bringThread = async (id: number): Promise<Thread | undefined> => {
  if (threadById(id) || ready()) return threadById(id)
  const account = state.currentUser?.userId
  const key = `${storageKey('pendrel-threads')}/${id}`
  // One that can't be read alone comes with the others, or with the question that their failure asks.
  const [value, steps] = await readStored(key).catch((): Stored => [])
  if (state.currentUser?.userId !== account || !value || ready()) return threadById(id)
  const thread = adopt(key, value, steps)
  if (thread && !state.threads.includes(thread)) state.threads.push(thread)
  return thread
}
