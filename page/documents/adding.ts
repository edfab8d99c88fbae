import { newLine } from '../../common/line'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { addRecord } from './files'
import { readInTurn } from './reading'
import { storeFile } from './store'

/** Files that this window takes in, by their ids, until they are read. */
const arriving = new Map<string, Promise<unknown>>()

/** Waits for a file that was just added. */
export const untilRead = (fid?: string) => arriving.get(fid ?? '')

/**
 * Adds files to a thread, whichever one is open, and answers their ids at once. All of them are stored before the first is
 * read, so that none is lost when the page closes.
 */
export const addFiles = (thread: Thread, files: File[]): string[] => {
  const ids = files.map(file => addRecord(thread, file, { extracting: true, storageId: null }).fid)
  addLog(thread, 'file', 'Anexo(s): {nomes}', { nomes: files.map(({ name }) => name).join(', ') })
  void saveThread(thread)
  const inLine = newLine()
  for (const [place, file] of files.entries()) {
    const fid = ids[place]
    const stored = inLine(() => storeFile(thread, fid, file, place))
    const read = stored.then(reads => reads && readInTurn(thread, fid, file)).finally(() => arriving.delete(fid))
    arriving.set(fid, read)
  }
  return ids
}
