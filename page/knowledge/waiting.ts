import { fileStorage } from '../kernel/files'
import { inOneWindow } from '../kernel/one-window'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import type { Place, Source } from './source'

/** An analysis that isn't done yet, as this device keeps it: the next start goes on with it. */
export interface Waiting {
  /** By which the thread's knowledge is found; null for a document that no thread hears of. */
  threadId: number | null
  source: Source
  place: Place
  /** Why it failed. Only the person begins it again then. */
  failure?: string
}

const prefix = () => `pendrel-analyses:${state.currentUser?.userId}/`

/** Keeps it with its bytes, and answers its key; null where this device has no room. */
export const keepWaiting = async ({ source: { file, ...source }, ...waiting }: Waiting) => {
  const key = `${prefix()}${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  try {
    if (file) await fileStorage.save(key, file, { name: file.name, type: file.type })
    await storage.set(key, JSON.stringify({ ...waiting, source }))
    return key
  } catch (error) {
    console.warn('[Velmora] A análise não foi guardada neste aparelho:', (error as Error).message)
    return null
  }
}

/** The id of the message that tells what it found. */
export const messageOf = (key: string) => key.slice(key.lastIndexOf('/') + 1)

/** Not once it is done or given up, maybe in another window. */
export const isWaiting = async (key: string) => !!(await storage.get(key))

/** Null for one that doesn't wait any more. */
export const readWaiting = async (key: string): Promise<Waiting | null> => {
  const found = await storage.get(key)
  if (!found) return null
  const waiting: Waiting = JSON.parse(found.value)
  const bytes = await fileStorage.getFile(key)
  const file = bytes && new File([bytes], waiting.source.name, { type: bytes.type })
  return { ...waiting, source: { ...waiting.source, ...(file && { file }) } }
}

/** Why it failed; without a reason, it is begun again. */
export const noteFailure = (key: string, failure?: string) =>
  storage.change([key], ([text]) => [text && JSON.stringify({ ...JSON.parse(text), failure })])

export const forgetWaiting = async (key: string) => {
  await storage.delete(key)
  await fileStorage.delete(key)
}

/** The keys of all that the account has waiting here. */
export const waitingKeys = async () => (await storage.list(prefix())).keys

/** Runs when no other window works at it, and keeps others away meanwhile. */
export const alone = <T>(key: string | null, work: () => Promise<T>): Promise<T> =>
  key ? inOneWindow(`velmora ${key}`, work) : work()
