import { newLine } from '../../common/line'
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
  const inLine = newLine()
  for (const [place, file] of files.entries()) {
    const fid = ids[place]
    const stored = inLine(() => storeFile(thread, fid, file, place))
    const read = stored.then(reads => reads && readInTurn(thread, fid, file)).finally(() => arriving.delete(fid))
    arriving.set(fid, read)
  }
  return ids
}
