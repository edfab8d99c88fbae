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

/** For as long as the person may take a file back, in whichever window, its bytes wait. */
const whileOffered = <Result>(key: string, work: () => Promise<Result>) => inOneWindow(`velmora-drop ${key}`, work)

/** Removes bytes that no thread shows any more, be it when the page opens again. */
const dropBytes = newErrands('velmora-drop', key =>
  whileOffered(key, async () => {
    const isShown = () => state.threads.some(thread => filesOf(thread).includes(key))
    // It was taken back here, and may be removed again in a moment.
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
  // Other devices hear of it by this entry.
  if (file.fid) thread.removed = { ...thread.removed, [file.fid]: now() }
  addLog(thread, 'remove', 'Arquivo removido: {nome}', { nome: file.name })
  void saveThread(thread)
  const offer = async () => {
    if (!(await isTakenBack(t('"{nome}" foi removido.', { nome: file.name })))) return
    // Under the old id it is gone for good.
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
