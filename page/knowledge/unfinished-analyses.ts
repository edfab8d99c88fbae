import { fileStorage } from '../kernel/files'
import { withLock } from '../kernel/lock'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import type { AnalysisSource, Destination } from './source'

/** An unfinished analysis, as this device stores it to resume it at the next start. */
export interface UnfinishedAnalysis {
  /** The thread's `knowledgeId`; null for a document from the console, which belongs to no thread. */
  threadId: number | null
  source: AnalysisSource
  place: Destination
  /** Why it failed. It then isn't resumed, unless the person tries again. */
  failure?: string
}

const prefix = () => `pendrel-analyses:${state.currentUser?.userId}/`

/** Stores an analysis with its file. Resolves to its key, or to null if this device couldn't store it. */
export const storeUnfinished = async ({ source: { file, ...source }, ...analysis }: UnfinishedAnalysis) => {
  const key = `${prefix()}${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  try {
    if (file) await fileStorage.save(key, file, { name: file.name, type: file.type })
    await storage.set(key, JSON.stringify({ ...analysis, source }))
    return key
  } catch (error) {
    console.warn('[Velmora] A análise não foi guardada neste aparelho:', (error as Error).message)
    return null
  }
}

/** The `mid` of the message that will have the result of an analysis. */
export const messageIdOf = (key: string) => key.slice(key.lastIndexOf('/') + 1)

/** False once the analysis was completed or ended, maybe in another window. */
export const isUnfinished = async (key: string) => !!(await storage.get(key))

/** Null if the analysis was completed or ended meanwhile. */
export const readUnfinished = async (key: string): Promise<UnfinishedAnalysis | null> => {
  const stored = await storage.get(key)
  if (!stored) return null
  const analysis: UnfinishedAnalysis = JSON.parse(stored.value)
  const bytes = await fileStorage.getFile(key)
  const file = bytes && new File([bytes], analysis.source.name, { type: bytes.type })
  return { ...analysis, source: { ...analysis.source, ...(file && { file }) } }
}

/** Stores why an analysis failed; without a reason, it can be resumed again. */
export const noteFailure = (key: string, failure?: string) =>
  storage.change([key], ([text]) => [text && JSON.stringify({ ...JSON.parse(text), failure })])

export const forgetUnfinished = async (key: string) => {
  await storage.delete(key)
  await fileStorage.delete(key)
}

/** The keys of the account's unfinished analyses on this device. */
export const unfinishedKeys = async () => (await storage.list(prefix())).keys

/** Runs `work` as soon as no other window works on the same analysis, and keeps the others waiting meanwhile. */
export const withAnalysisLock = <T>(key: string | null, work: () => Promise<T>): Promise<T> =>
  key ? withLock(`velmora ${key}`, work) : work()
