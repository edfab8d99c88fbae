import { newQueue } from '../../common/queue'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { addRecord } from './files'
import { readInTurn } from './reading'
import { storeFile } from './store'

/** The files that this window is storing and reading, by `fid`. */
const arriving = new Map<string, Promise<unknown>>()

/** Resolves once a file that was just added is read. */
export const untilRead = (fid?: string) => arriving.get(fid ?? '')

/** Adds files to a thread, and returns their `fid`s at once. Storing never waits for reading, in case the page closes. */
export const addFiles = (thread: Thread, files: File[]): string[] => {
  const ids = files.map(file => addRecord(thread, file, { extracting: true, storageId: null }).fid)
  addLog(thread, 'file', 'Anexo(s): {nomes}', { nomes: files.map(({ name }) => name).join(', ') })
  void saveThread(thread)
  const queue = newQueue()
  for (const [index, file] of files.entries()) {
    const fid = ids[index]
    const stored = queue(() => storeFile(thread, fid, file, index))
    const read = stored.then(hasText => hasText && readInTurn(thread, fid, file)).finally(() => arriving.delete(fid))
    arriving.set(fid, read)
  }
  return ids
}
