import { REASONS } from '../../common/extract/document'
import { announce } from '../kernel/announce'
import { now } from '../kernel/clock'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { withLock } from '../kernel/lock'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { loadAllThreads } from '../threads/load'
import { onRemoteChange, reloadThreads, storeThread } from '../threads/store'
import { parseLocaleDateMs, type Thread, type ThreadAttachment } from '../threads/thread'
import { readFileContent } from './extract'
import { changeFile, fileOf, MAX_STORED_CHARS } from './files'

/** The files that this window is reading, by `fid`, with their progress and what stops them. */
const filesBeingRead = new Map<string, { done: number; abort: AbortController }>()

/** How much of a file is read, from 0 to 1; undefined if it isn't being read. */
export const progressOf = (fid?: string) => filesBeingRead.get(fid ?? '')?.done

export const stopReading = (fid?: string) => filesBeingRead.get(fid ?? '')?.abort.abort()

export const stopAllReading = () => {
  for (const { abort } of filesBeingRead.values()) abort.abort()
}

/** A stored file as it was added; null if this device doesn't have its bytes. */
export const storedFile = async ({ name, type, storageId }: ThreadAttachment) => {
  const bytes = storageId && (await fileStorage.getFile(storageId).catch(() => null))
  return bytes ? new File([bytes], name, { type: bytes.type || type }) : null
}

/** How long another window may take to store a file that was just added, in ms. */
const MAX_STORING_MS = 60_000

const read = async (thread: Thread, fid: string, added?: File) => {
  const record = fileOf(thread, fid)
  // The file was removed, or another window has read it meanwhile.
  if (!record?.extracting) return
  const file = added ?? (await storedFile(record))
  if (!file) {
    // With a `storageId`, the device with the bytes reads the file. Without one, a window may still be storing it, or it is lost.
    const msLeft = parseLocaleDateMs(record.date) + MAX_STORING_MS - now()
    if (record.storageId) return
    if (msLeft > 0 && msLeft <= MAX_STORING_MS) setTimeout(readInTurn, msLeft, thread, fid)
    else changeFile(thread, fid, { extracting: false, extractError: REASONS.gone })
    return
  }
  const reading = { done: 0, abort: new AbortController() }
  filesBeingRead.set(fid, reading)
  redraw()
  const onProgress = (done: number) => {
    reading.done = done
    redraw()
  }
  try {
    const { signal } = reading.abort
    const { text, length, reason } = await readFileContent(file, { most: MAX_STORED_CHARS, signal, onProgress })
    changeFile(thread, fid, {
      extracting: false,
      content: text,
      contentLength: length,
      ...(reason && { [text ? 'extractNote' : 'extractError']: reason }),
    })
    const { name: nome } = record
    announce(reason && !text ? `${nome}: ${t(reason)}` : t('Arquivo lido: {nome}', { nome }))
    // The next window in this lane has to find the file read.
    await storeThread(thread)
  } catch (error) {
    // If this was stopped, the file was removed, or the person signed out: then it is read after the next sign-in.
    if (!reading.abort.signal.aborted) throw error
  } finally {
    filesBeingRead.delete(fid)
  }
}

/** How many files are read at once, in all windows together. */
const LANES = 3

/** A file has the same lane in every window, so that only one window reads it. If that window closes, another one takes over. */
const laneOf = (fid: string) => [...fid].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % LANES

export const readInTurn = (thread: Thread, fid: string, added?: File): Promise<unknown> =>
  withLock(`velmora-reading-${laneOf(fid)}`, async () => {
    if (!added) await reloadThreads([thread])
    await read(thread, fid, added)
  })

/** Tells the person why a file can't be opened. Its bytes are only on the device where it was added; its text is synced. */
export const tellAbsent = (file?: ThreadAttachment) => {
  if (!file) return coopToast(t('Arquivo não encontrado. Pode ter sido removido.'))
  if (!file.content) return coopToast(t('Este arquivo está no aparelho em que foi adicionado.'))
  coopToast(t('Este arquivo está no aparelho em que foi adicionado. O texto dele está aqui.'))
}

export const retryReading = async (thread: Thread, fid: string) => {
  const file = fileOf(thread, fid)
  if (!file || !(await storedFile(file))) return tellAbsent(file)
  const fields = { extracting: true, extractError: undefined, extractNote: undefined }
  if (changeFile(thread, fid, fields)) void readInTurn(thread, fid)
}

const waiting = new Set<string>()

// Another window is reading these files, but may close before it has finished.
onRemoteChange(thread => {
  for (const { fid, extracting, storageId } of thread.attachments) {
    if (!fid || !extracting || !storageId || waiting.has(fid)) continue
    waiting.add(fid)
    void readInTurn(thread, fid).finally(() => waiting.delete(fid))
  }
})

/** Continues with the files that were being read when the page closed. */
export const resumeReading = async () => {
  if (!(await loadAllThreads())) return
  for (const thread of state.threads) {
    for (const { fid, extracting } of thread.attachments) if (fid && extracting) void readInTurn(thread, fid)
  }
}
