import { newRetryQueue } from '../account/retry-queue'
import { now } from '../kernel/clock'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { withLock } from '../kernel/lock'
import { state } from '../kernel/state'
import { offerUndo } from '../kernel/toast'
import { changeDraft, draftOf } from '../threads/drafts'
import { fileKeysOf } from '../threads/files'
import { untilWindowsKnow } from '../threads/leftovers'
import { loadAllThreads } from '../threads/load'
import { saveThread } from '../threads/store'
import { addLog, type Thread, type ThreadAttachment } from '../threads/thread'
import { arrivingFile, takeIn } from './adding'
import { genFileId } from './files'
import { readInTurn, stopReading } from './reading'

/** Runs `work` under the file's lock. The offer to undo a removal holds it, so that the bytes aren't deleted before that ends. */
const withFileLock = <Result>(key: string, work: () => Promise<Result>) => withLock(`velmora-drop ${key}`, work)

/** Deletes a file's bytes if no thread shows them any more, at the next start at the latest. */
const deleteUnusedBytes = newRetryQueue('velmora-drop', key =>
  withFileLock(key, async () => {
    const isShown = () => state.threads.some(thread => fileKeysOf(thread).includes(key))
    // The removal was undone. If the file is removed again, this runs again.
    if (isShown()) return
    await untilWindowsKnow()
    if (!(await loadAllThreads())) throw new Error('As threads ainda não foram lidas.')
    if (!isShown()) await fileStorage.delete(key)
  }),
)

export const removeAttachment = (thread: Thread, file: ThreadAttachment) => {
  const at = thread.attachments.findIndex(one => one === file || (file.fid && one.fid === file.fid))
  if (at < 0) return
  const { storageId: key } = file
  // Without its record, a file that isn't stored yet never will be.
  const unstored = key ? undefined : arrivingFile(file.fid)
  stopReading(file.fid)
  thread.attachments.splice(at, 1)
  // This entry tells other devices of the removal.
  if (file.fid) thread.removed = { ...thread.removed, [file.fid]: now() }
  addLog(thread, 'remove', 'Arquivo removido: {nome}', { nome: file.name })
  void saveThread(thread)
  const offerToUndo = async () => {
    if (!(await offerUndo(t('"{nome}" foi removido.', { nome: file.name })))) return
    // The old `fid` counts as removed for good, so the file gets a new one.
    const fid = genFileId(thread)
    thread.attachments.splice(at, 0, { ...file, fid })
    const { files } = draftOf(thread.id)
    changeDraft(thread.id, { files: files?.map(one => (one === file.fid ? fid : one)) })
    const stored = saveThread(thread)
    if (unstored) takeIn(thread, fid, unstored)
    else if (file.extracting) void readInTurn(thread, fid)
    await stored
  }
  const offerEnded = offerToUndo()
  if (!key) return
  void withFileLock(key, () => offerEnded)
  deleteUnusedBytes(key)
}
