import { REASONS } from '../../common/extract/document'
import { now } from '../kernel/clock'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { isTakenBack } from '../kernel/notice'
import { state } from '../kernel/state'
import { changeDraft, draftOf } from '../threads/drafts'
import { allRead } from '../threads/load'
import { addLog } from '../threads/log'
import { saveThread } from '../threads/store'
import type { Thread, ThreadAttachment } from '../threads/thread'
import { readFileContent } from './extract'
import { changeFile, genFileId, isPicture } from './files'
import { readInTurn, stopReading } from './reading'

const LARGEST = 100 * 1024 * 1024

/** Puts a file's bytes into this device's store, and answers their key; null where it doesn't take them. */
export const keepBytes = async (bytes: Blob, name: string, mark: string) => {
  const key = `file_${Date.now()}_${mark}_${name}`
  try {
    await fileStorage.save(key, bytes, { name, type: bytes.type })
    return key
  } catch (error) {
    console.error('[fileStorage.save]', (error as Error).message)
    return null
  }
}

/** Stores a file that was just added, and answers whether there is something to read in it. */
export const storeFile = async (thread: Thread, fid: string, file: File, place: number) => {
  const refuse = (extractError: string) => void changeFile(thread, fid, { extracting: false, extractError })
  if (file.size > LARGEST) return refuse(REASONS.huge)
  const storageId = await keepBytes(file, file.name, String(place))
  if (!storageId && isPicture(file)) return refuse('Este aparelho não tem espaço para guardar o arquivo.')
  const stays = changeFile(thread, fid, { storageId })
  if (!stays && storageId) await fileStorage.delete(storageId)
  if (!stays || !isPicture(file)) return stays
  // It waits for no other file: there is nothing to read in it.
  const { reason } = await readFileContent(file)
  changeFile(thread, fid, { extracting: false, ...(reason && { extractError: reason }) })
}

/** Whether a prompt or a file of any thread still shows these bytes. Ask it when all threads are read. */
const isShown = (key: string) =>
  state.threads.some(
    ({ attachments, messages }) =>
      attachments.some(({ storageId }) => storageId === key) ||
      messages.some(({ imageRefs }) => imageRefs?.includes(key)),
  )

/** Bytes that stay behind cost room, and nothing else. */
const dropBytes = async (key: string) => {
  if ((await allRead()) && !isShown(key)) await fileStorage.delete(key).catch(() => {})
}

export const removeAttachment = async (thread: Thread, file: ThreadAttachment) => {
  const at = thread.attachments.findIndex(one => one === file || (file.fid && one.fid === file.fid))
  if (at < 0) return
  stopReading(file.fid)
  thread.attachments.splice(at, 1)
  // Other devices hear of it by this entry.
  if (file.fid) thread.removed = { ...thread.removed, [file.fid]: now() }
  addLog(thread, 'remove', 'Arquivo removido: {nome}', { nome: file.name })
  void saveThread(thread)
  redraw()
  if (await isTakenBack(t('"{nome}" foi removido.', { nome: file.name }))) {
    // Under the old id it is gone for good.
    const fid = genFileId(thread)
    thread.attachments.splice(at, 0, { ...file, fid })
    const { files } = draftOf(thread.id)
    changeDraft(thread.id, { files: files?.map(one => (one === file.fid ? fid : one)) })
    void saveThread(thread)
    redraw()
    if (file.extracting) void readInTurn(thread, fid)
  } else if (file.storageId) void dropBytes(file.storageId)
}
