import { newQueue } from '../../common/queue'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { addRecord } from './files'
import { readInTurn } from './reading'
import { storeFile } from './store'

/** The files that this window is storing and reading, by `fid`. `read` resolves once that is done. */
const arriving = new Map<string, { file: File; read: Promise<unknown> }>()

/** Resolves once a file that was just added is read. */
export const untilRead = (fid?: string) => arriving.get(fid ?? '')?.read

/** A file that was just added, while it is being stored and read. */
export const arrivingFile = (fid?: string) => arriving.get(fid ?? '')?.file

/** Stores and reads the file of a new record. Storing never waits for reading, in case the page closes. */
export const takeIn = (thread: Thread, fid: string, file: File, index = 0, queue = newQueue()) => {
  const stored = queue(() => storeFile(thread, fid, file, index))
  const read = stored.then(hasText => hasText && readInTurn(thread, fid, file)).finally(() => arriving.delete(fid))
  arriving.set(fid, { file, read })
}

/** Adds files to a thread, and returns their `fid`s at once. */
export const addFiles = (thread: Thread, files: File[]): string[] => {
  const ids = files.map(file => addRecord(thread, file, { extracting: true, storageId: null }).fid)
  addLog(thread, 'file', 'Anexo(s): {nomes}', { nomes: files.map(({ name }) => name).join(', ') })
  void saveThread(thread)
  const queue = newQueue()
  for (const [index, file] of files.entries()) takeIn(thread, ids[index], file, index, queue)
  return ids
}
