import { REASONS, shortened } from '../../common/extract/document'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { allRead } from '../threads/load'
import { addLog } from '../threads/log'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { readFileContent } from './extract'
import { addRecord, changeFile, fileOf, isPicture } from './files'

/** Characters of a document that stay with its thread. */
const KEPT_TEXT = 60_000
const LARGEST = 100 * 1024 * 1024

/** What this window reads, by the files' ids: how much of it is done, and what stops it. */
const underway = new Map<string, { done: number; abort: AbortController }>()

/** How much of a file is read, from 0 to 1; undefined while it waits. */
export const progressOf = (fid?: string) => underway.get(fid ?? '')?.done

export const stopReading = (fid?: string) => underway.get(fid ?? '')?.abort.abort()

let last: Promise<unknown> = Promise.resolve()

/** One file is read at a time, in all windows together. A window that closes makes way for the next. */
const inTurn = (work: () => Promise<void>) => {
  // Pages that came over plain http have no locks.
  if (navigator.locks) return navigator.locks.request('velmora-reading', work)
  last = last.then(work, work)
  return last
}

const read = async (thread: Thread, fid: string, file: File) => {
  const reading = { done: 0, abort: new AbortController() }
  underway.set(fid, reading)
  redraw()
  try {
    const { text, reason } = await readFileContent(file, {
      signal: reading.abort.signal,
      onProgress(done) {
        reading.done = done
        redraw()
      },
    })
    changeFile(thread, fid, {
      extracting: false,
      content: text && shortened(text, KEPT_TEXT).text,
      contentLength: text?.length ?? 0,
      ...(reason && (text ? { extractNote: reason } : { extractError: reason })),
    })
  } catch (error) {
    // Stopped: the file was removed, or the person signed out and it is read again when they are back.
    if (!reading.abort.signal.aborted) throw error
  } finally {
    underway.delete(fid)
  }
}

/** Puts a file's bytes into this device's store, and answers their key; null where that fails. */
export const keepBytes = async (bytes: ArrayBuffer, { name, type }: { name: string; type: string }, mark: string) => {
  const key = `file_${Date.now()}_${mark}_${name}`
  try {
    await fileStorage.save(key, bytes, { name, type })
    return key
  } catch (error) {
    console.error('[fileStorage.save]', (error as Error).message)
    return null
  }
}

const take = async (thread: Thread, fid: string, file: File, place: number) => {
  if (file.size > LARGEST) return void changeFile(thread, fid, { extracting: false, extractError: REASONS.huge })
  // What was moved away meanwhile, or is a folder, gives no bytes.
  const bytes = await file.arrayBuffer().catch(() => null)
  if (!bytes) return void changeFile(thread, fid, { extracting: false, extractError: REASONS.gone })
  const storageId = await keepBytes(bytes, file, String(place))
  const picture = isPicture(file)
  const extractError = picture && !storageId ? 'Este aparelho não tem espaço para guardar o arquivo.' : undefined
  const stays = changeFile(thread, fid, { storageId, ...(picture && { extracting: false, extractError }) })
  if (!stays && storageId) await fileStorage.delete(storageId)
  if (stays && !picture) void inTurn(async () => void (fileOf(thread, fid) && (await read(thread, fid, file))))
}

/** Adds files to a thread, whichever one is open, and answers their ids at once; then they are stored and read. */
export const addFiles = (thread: Thread, files: File[]): string[] => {
  const ids = files.map(file => addRecord(thread, file, { extracting: true, storageId: null }).fid)
  addLog(thread, 'file', 'Anexo(s): {nomes}', { nomes: files.map(({ name }) => name).join(', ') })
  void saveThread(thread)
  redraw()
  void (async () => {
    for (const [place, file] of files.entries()) await take(thread, ids[place], file, place)
  })()
  return ids
}

/** Reads a stored file, if it still has to be. */
const readStored = async (thread: Thread, fid: string) => {
  const file = fileOf(thread, fid)
  if (!file?.extracting) return
  const { name, type, storageId } = file
  const bytes = storageId && (await fileStorage.getFile(storageId).catch(() => null))
  if (bytes) return read(thread, fid, new File([bytes], name, { type: bytes.type || type }))
  // Its bytes lie on the device that reads it; without a key they lie nowhere.
  if (!storageId) changeFile(thread, fid, { extracting: false, extractError: REASONS.gone })
}

export const readAgain = (thread: Thread, fid: string) => {
  if (changeFile(thread, fid, { extracting: true, extractError: undefined })) {
    void inTurn(() => readStored(thread, fid))
  }
}

/** Goes on with what was being read when the page closed. */
export const goOnReading = async () => {
  if (!(await allRead())) return
  for (const thread of state.threads) {
    for (const { fid, extracting } of thread.attachments) {
      if (fid && extracting) void inTurn(() => readStored(thread, fid))
    }
  }
}

export const stopAllReading = () => {
  for (const { abort } of underway.values()) abort.abort()
}
