import { REASONS } from '../../common/extract/document'
import { fileStorage } from '../kernel/files'
import type { Thread } from '../threads/thread'
import { MAX_BYTES, readFileContent } from './extract'
import { changeFile, isPicture } from './files'

export const NO_SPACE = 'Este aparelho não tem espaço para guardar o arquivo.'

/** Stores a file's bytes on this device. Resolves to their key, or to null if the device refuses them. */
export const storeBytes = async (bytes: Blob, name: string, mark: string) => {
  const key = `file_${Date.now()}_${mark}_${name}`
  try {
    await fileStorage.save(key, bytes, { name, type: bytes.type })
    return key
  } catch (error) {
    console.error('[fileStorage.save]', (error as Error).message)
    return null
  }
}

/** Stores a file that was just added. Resolves to true if it has a text to be read. */
export const storeFile = async (thread: Thread, fid: string, file: File, index: number) => {
  const refuse = (extractError: string) => void changeFile(thread, fid, { extracting: false, extractError })
  if (file.size > MAX_BYTES) return refuse(REASONS.huge)
  const storageId = await storeBytes(file, file.name, String(index))
  if (!storageId && isPicture(file)) return refuse(NO_SPACE)
  const isPresent = changeFile(thread, fid, { storageId })
  if (!isPresent && storageId) await fileStorage.delete(storageId)
  if (!isPresent || !isPicture(file)) return isPresent
  // A picture has no text, so it needn't wait until other files are read.
  const { reason } = await readFileContent(file)
  changeFile(thread, fid, { extracting: false, ...(reason && { extractError: reason }) })
}
