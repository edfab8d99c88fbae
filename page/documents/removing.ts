import { newErrands } from '../account/errands'
import { now } from '../kernel/clock'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { isTakenBack } from '../kernel/notice'
import { inOneWindow } from '../kernel/one-window'
import { state } from '../kernel/state'
import { changeDraft, draftOf } from '../threads/drafts'
import { filesOf } from '../threads/files'
import { allRead } from '../threads/load'
import { heard } from '../threads/remains'
import { saveThread } from '../threads/store'
import { addLog, type Thread, type ThreadAttachment } from '../threads/thread'
import { genFileId } from './files'
import { readInTurn, stopReading } from './reading'

/** Runs `work` under the file's lock. The offer to undo a removal holds it, so that the bytes aren't deleted before that ends. */
const whileOffered = <Result>(key: string, work: () => Promise<Result>) => inOneWindow(`velmora-drop ${key}`, work)

/** Deletes a file's bytes if no thread shows them any more, at the next start at the latest. */
const dropBytes = newErrands('velmora-drop', key =>
  whileOffered(key, async () => {
    const isShown = () => state.threads.some(thread => filesOf(thread).includes(key))
    // The removal was undone. If the file is removed again, this runs again.
    if (isShown()) return
    await heard()
    if (!(await allRead())) throw new Error('As threads ainda não foram lidas.')
    if (!isShown()) await fileStorage.delete(key)
  }),
)

export const removeAttachment = (thread: Thread, file: ThreadAttachment) => {
  const at = thread.attachments.findIndex(one => one === file || (file.fid && one.fid === file.fid))
  if (at < 0) return
  const { storageId: key } = file
  stopReading(file.fid)
  thread.attachments.splice(at, 1)
  // This entry tells other devices of the removal.
  if (file.fid) thread.removed = { ...thread.removed, [file.fid]: now() }
  addLog(thread, 'remove', 'Arquivo removido: {nome}', { nome: file.name })
  void saveThread(thread)
  const offer = async () => {
    if (!(await isTakenBack(t('"{nome}" foi removido.', { nome: file.name })))) return
    // The old `fid` counts as removed for good, so the file gets a new one.
    const fid = genFileId(thread)
    thread.attachments.splice(at, 0, { ...file, fid })
    const { files } = draftOf(thread.id)
    changeDraft(thread.id, { files: files?.map(one => (one === file.fid ? fid : one)) })
    const stored = saveThread(thread)
    if (file.extracting) void readInTurn(thread, fid)
    await stored
  }
  const settled = offer()
  if (!key) return
  void whileOffered(key, () => settled)
  dropBytes(key)
}
