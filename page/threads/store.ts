import { now } from '../kernel/clock'
import { iconeLucide } from '../kernel/icon-names'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { DEFAULT_FOLDERS } from './folder'
import { replaceThread } from './replace'
import { type Thread, threadById, wholeThread } from './thread'
import { isVirginThread } from './virgin'

declare module '../kernel/state' {
  interface State {
    /** The account whose data stands in memory. Until it is the signed-in one, nothing is written. */
    loadedFor: string | number | null
  }
}
accountState(() => ({ loadedFor: null }))

/** Where the signed-in account keeps a document of this kind on this device. */
export const storageKey = (base: 'pendrel-threads' | 'pendrel-settings' | 'pendrel-folders') =>
  `${base}:${state.currentUser?.userId ?? ''}`

/**
 * Each thread's own record on the device. A reply that ends after a logout still finds the account that it belongs to,
 * and two windows never write each other's threads.
 */
const homes = new WeakMap<Thread, string>()

const homeOf = (thread: Thread) => `${storageKey('pendrel-threads')}/${thread.id}`

const windows = 'BroadcastChannel' in globalThis ? new BroadcastChannel('velmora') : null
type News = { key: string }

/** Puts a new thread among the account's. */
export const addThread = (thread: Thread, first = false) => {
  homes.set(thread, homeOf(thread))
  if (first) state.threads.unshift(thread)
  else state.threads.push(thread)
}

let complained = 0
const failed = (error: unknown) => {
  console.error('Storage save error:', error)
  if (Date.now() - complained < 10_000) return
  complained = Date.now()
  coopToast(t('Não foi possível salvar neste aparelho. Libere espaço e tente de novo; não feche esta janela.'))
}

const write = async (key: string, value: unknown) => {
  try {
    await storage.set(key, JSON.stringify(value))
    windows?.postMessage({ key } satisfies News)
    return true
  } catch (error) {
    failed(error)
    return false
  }
}

const ready = () => state.currentUser != null && state.loadedFor === state.currentUser.userId

const waiting = new Map<Thread, Promise<boolean>>()

/** Writes one thread to the device as it stands: for what came from elsewhere. Several calls of one turn are one write. */
export const storeThread = (thread: Thread): Promise<boolean> => {
  const key = homes.get(thread)
  if (!key) return Promise.resolve(false)
  let stored = waiting.get(thread)
  if (!stored) {
    stored = Promise.resolve().then(() => {
      waiting.delete(thread)
      return write(key, thread)
    })
    waiting.set(thread, stored)
  }
  return stored
}

/**
 * Follows every change of a thread: stamps its clock, writes it to the device and lets the sync take it up. The answer
 * says whether it is stored here.
 */
export const saveThread = (thread: Thread): Promise<boolean> => {
  thread.updatedTs = now()
  thread.unsent = true
  const stored = storeThread(thread)
  if (ready()) services.sync?.threadChanged(thread)
  return stored
}

/** Takes a thread off this device. */
export const dropThread = async (thread: Thread) => {
  const key = homes.get(thread)
  homes.delete(thread)
  state.threads = state.threads.filter(one => one !== thread)
  if (!key) return
  await waiting.get(thread)
  await storage.delete(key).catch(failed)
  windows?.postMessage({ key } satisfies News)
}

export const saveFolders = async (push = true) => {
  if (!ready()) return
  await write(storageKey('pendrel-folders'), state.folders)
  if (push) services.sync?.foldersChanged()
}

export const saveSettings = async () => {
  if (ready()) await write(storageKey('pendrel-settings'), state.localSettings)
}

const parsed = <T>(key: string, value: string): T | undefined => {
  try {
    return JSON.parse(value)
  } catch (error) {
    // It stays where it is: its key is never given again, so nothing overwrites it.
    console.error('[Velmora] Registro ilegível, deixado como está:', key, error)
  }
}

/**
 * Reads the signed-in account's data. Answers false when the device refused: then what is in memory stays unsaved, and
 * nothing that is stored can be lost.
 */
export const loadData = async (): Promise<boolean> => {
  const account = state.currentUser?.userId
  if (account == null) return false
  const prefix = `${storageKey('pendrel-threads')}/`
  try {
    const [threads, settings, folders] = await Promise.all([
      storage.all(prefix),
      storage.all(storageKey('pendrel-settings')),
      storage.all(storageKey('pendrel-folders')),
    ])
    if (state.currentUser?.userId !== account) return false
    let damaged = 0
    const kept: Thread[] = []
    for (const { key, value } of threads) {
      const record = parsed<Thread>(key, value)
      if (!record) {
        damaged++
        continue
      }
      // A thread that this window already holds stays the same object: a reply may be writing into it.
      const thread = threadById(record.id) ?? wholeThread(record)
      homes.set(thread, key)
      if (isVirginThread(thread)) storage.delete(key).catch(failed)
      else kept.push(thread)
    }
    state.threads = kept.sort((a, b) => a.id - b.id)
    const document = <T>(records: { key: string; value: string }[], key: string) => {
      const record = records.find(one => one.key === key)
      return record && parsed<T>(key, record.value)
    }
    const stored = document<typeof state.folders>(folders, storageKey('pendrel-folders'))
    state.folders = (stored ?? structuredClone(DEFAULT_FOLDERS)).map(folder => ({
      ...folder,
      icon: iconeLucide(folder.icon),
    }))
    services.models?.restoreSettings(document<object>(settings, storageKey('pendrel-settings')))
    state.loadedFor = account
    if (damaged) {
      coopToast(t('{n} threads deste aparelho não puderam ser lidas. Elas foram deixadas como estão.', { n: damaged }))
    }
    redraw()
    return true
  } catch (error) {
    console.error('[Velmora] Falha ao ler os dados deste aparelho:', error)
    return false
  }
}

/** Another window changed something: take it over, unless a reply is being written here. */
const follow = async ({ key }: News) => {
  if (!ready()) return
  const prefix = `${storageKey('pendrel-threads')}/`
  if (key.startsWith(prefix)) {
    const id = Number(key.slice(prefix.length))
    const stored = await storage.get(key)
    const mine = threadById(id)
    if (!ready()) return
    if (stored) {
      const record = parsed<Thread>(key, stored.value)
      if (!record) return
      const thread = wholeThread(record)
      if (mine) replaceThread(mine, thread)
      else {
        homes.set(thread, key)
        state.threads.push(thread)
      }
    } else if (mine) state.threads = state.threads.filter(thread => thread !== mine)
  } else if (key === storageKey('pendrel-folders')) {
    const stored = await storage.get(key)
    if (stored && ready()) state.folders = parsed(key, stored.value) ?? state.folders
  } else return
  redraw()
}
if (windows) windows.onmessage = ({ data }: MessageEvent<News>) => void follow(data)

declare module '../kernel/services' {
  interface Services {
    threads?: {
      loadData: typeof loadData
      /** Keeps the draft of the open thread; its state is cleared by the logout. */
      leave(): void
      /** Opens a thread that was open before a reload, if it is still there. */
      reopen(id: number): void
    }
    /** The same threads on every device. */
    sync?: {
      /** Resolves when the first pull is merged; never fails. */
      syncInit(): Promise<void>
      syncStop(): void
      threadChanged(thread: Thread): void
      foldersChanged(): void
      /** Removes a deleted thread from the cloud and tells the other devices; remembered until it is confirmed. */
      removeThreadFromSync(thread: Thread): Promise<void>
      removeFolderFromSync(id: string): Promise<void>
    }
  }
}
