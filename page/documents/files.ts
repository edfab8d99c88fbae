import { FILE_TYPE_META, getFileCategory } from '../../common/extract/category'
import { saveThread } from '../threads/store'
import { dateText, type Thread, type ThreadAttachment } from '../threads/thread'

/** Characters of a document that stay with its thread. */
export const KEPT_TEXT = 60_000

/** A file's record as it stands now: news from elsewhere may have put another object in its place. */
export const fileOf = (thread: Thread, fid: string) => thread.attachments.find(file => file.fid === fid)

export const genFileId = (thread: Thread): string => {
  const fid = `fid#${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`
  return fileOf(thread, fid) ? genFileId(thread) : fid
}

/** What a file is known by, and named by in prompts. An older record gets its id when it is first needed. */
export const idOf = (thread: Thread, file: ThreadAttachment) => {
  file.fid ??= genFileId(thread)
  return file.fid
}

/** Puts a new file among those of a thread, which then has to be saved. */
export const addRecord = (
  thread: Thread,
  { name, type }: { name: string; type: string },
  fields: Partial<ThreadAttachment> = {},
) => {
  const file = {
    name,
    type: type || 'file',
    date: dateText(),
    fid: genFileId(thread),
    content: null,
    contentLength: 0,
    extracting: false,
    ...fields,
  }
  thread.attachments.push(file)
  return file
}

/** Changes a file, wherever its thread is by now, and answers whether it is still there. */
export const changeFile = (thread: Thread, fid: string, fields: Partial<ThreadAttachment>) => {
  const file = fileOf(thread, fid)
  if (!file) return false
  Object.assign(file, fields)
  void saveThread(thread)
  return true
}

/** How a file looks and is called, by its kind. */
export const lookOf = (file: { name: string; type?: string }) => FILE_TYPE_META[getFileCategory(file)]

export const isPicture = (file: { name: string; type?: string }) => getFileCategory(file) === 'image'

/** Whether a document's record holds only the beginning of its text. */
export const isPart = (file: ThreadAttachment) => !isPicture(file) && (file.contentLength ?? 0) > KEPT_TEXT
