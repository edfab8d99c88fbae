import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { coopToast } from '../kernel/toast'
import { areThreadsLoaded, parseRecord, reportWriteFailure, storageKey, tellOtherWindows } from './device'
import { showFolders } from './folder'
import { readStoredThread, type StoredThread, stepsKey } from './records'
import { loadMissedChanges, threadFromDevice } from './store'
import { type Thread, threadById } from './thread'
import { unsavedKey } from './unsaved-threads'
import { isVirginThread } from './virgin'

/** Loads the account's folders and settings, which the page needs for its first render. */
export const loadFoldersAndSettings = async () => {
  const account = state.currentUser?.userId
  const [folders, settings] = [storageKey('pendrel-folders'), storageKey('pendrel-settings')]
  const found = (await Promise.all([storage.all(folders), storage.all(settings)])).flat()
  if (state.currentUser?.userId !== account) return
  const textOf = (key: string) => found.find(one => one.key === key)?.value
  showFolders(textOf(folders))
  const text = textOf(settings)
  services.models?.restoreSettings(text ? parseRecord<object>(settings, text) : undefined)
}

/** How many records are read at a time, and for how many ms that may block the page. */
const SLICE = 100
const MAX_BLOCKING_MS = 8

/** Wraps work so that simultaneous callers share one run. After a sign-out it runs anew, since its results were cleared. */
export const withSharedRun = <Answer>(work: () => Promise<Answer>) => {
  const running = new WeakMap<object, Promise<Answer>>()
  return () => {
    const user = state.currentUser ?? {}
    const answer = running.get(user) ?? work().finally(() => running.delete(user))
    running.set(user, answer)
    return answer
  }
}

/** Reads the account's threads from the device, in pieces that don't block the page. */
const readThreads = async () => {
  const prefix = `${storageKey('pendrel-threads')}/`
  const steps = new Map((await storage.all(stepsKey(prefix))).map(({ key, value }) => [key, value]))
  const threads: Thread[] = []
  let damaged = 0
  let sliceBegan = performance.now()
  for await (const records of storage.parts(prefix, SLICE)) {
    for (const { key, value } of records) {
      const thread = threadFromDevice(key, value, steps.get(stepsKey(key)))
      if (!thread) damaged++
      // Deletes a thread that was never used, unless another window has just changed it, or has closed before it could do so.
      else if (isVirginThread(thread) && !threadById(thread.id))
        storage
          .change([key, unsavedKey(thread.id)], ([now, unsaved]) => [now === value && !unsaved ? null : undefined])
          .then(() => tellOtherWindows({ keys: [], unusedKey: key }))
          .catch(reportWriteFailure)
      else threads.push(thread)
      if (performance.now() - sliceBegan < MAX_BLOCKING_MS) continue
      await new Promise(next => setTimeout(next))
      sliceBegan = performance.now()
    }
  }
  return { threads, damaged }
}

const read = async (): Promise<boolean> => {
  const user = state.currentUser
  if (!user) return false
  try {
    if (!state.folders.length) await loadFoldersAndSettings()
    const { threads, damaged } = await readThreads()
    if (state.currentUser !== user) return false
    // Threads that the person has created or opened meanwhile are loaded already, and may have changed.
    const loaded = new Map(state.threads.map(thread => [thread.id, thread]))
    for (const thread of threads) if (!loaded.has(thread.id)) loaded.set(thread.id, thread)
    state.threads = [...loaded.values()].sort((a, b) => a.id - b.id)
    state.loadedFor = user.userId
    if (damaged) {
      coopToast(
        t('Threads deste aparelho que não puderam ser lidas: {n}. Elas foram deixadas como estão.', { n: damaged }),
      )
    }
    redraw()
    loadMissedChanges()
    return true
  } catch (error) {
    console.error('[Velmora] Falha ao ler os dados deste aparelho:', error)
    return false
  }
}

/** Loads the signed-in account's data. Resolves to false if the device can't be read. */
export const loadData = withSharedRun(read)

export const unreadableText = () =>
  t(
    'Não foi possível ler seus dados neste aparelho. Nada foi apagado.\n\nFeche outras janelas do Velmora e tente de novo.',
  )

/** Await it before work that needs all threads. Resolves to whether they are loaded: false if the device can't be read. */
export const loadAllThreads = async () => areThreadsLoaded() || loadData()

/** Loads a single thread while the others are still being loaded. */
export const loadThread = async (id: number): Promise<Thread | undefined> => {
  if (threadById(id) || areThreadsLoaded()) return threadById(id)
  const account = state.currentUser?.userId
  const key = `${storageKey('pendrel-threads')}/${id}`
  // If this fails, the thread comes with the others, or the person is asked to try again.
  const [value, steps] = await readStoredThread(key).catch((): StoredThread => [])
  if (state.currentUser?.userId !== account || !value || areThreadsLoaded()) return threadById(id)
  const thread = threadFromDevice(key, value, steps)
  if (thread && !state.threads.includes(thread)) state.threads.push(thread)
  return thread
}
