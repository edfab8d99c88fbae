import { FILE_TYPE_META, getFileCategory } from '../../common/extract/category'
import { saveThread } from '../threads/store'
import { dateText, type Thread, type ThreadAttachment } from '../threads/thread'

/** How many characters of a document are stored with its thread. */
export const MAX_STORED_CHARS = 60_000

/** A file's present record. Don't keep it across an `await`: sync may replace it by another object. */
export const fileOf = (thread: Thread, fid: string) => thread.attachments.find(file => file.fid === fid)

export const genFileId = (thread: Thread): string => {
  const fid = `fid#${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`
  return fileOf(thread, fid) ? genFileId(thread) : fid
}

/** The file's `fid`. An older record without one gets it here. */
export const idOf = (thread: Thread, file: ThreadAttachment) => {
  file.fid ??= genFileId(thread)
  return file.fid
}

/** Adds a file's record to a thread, which the caller has to save. */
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

/** Changes a file's record and saves the thread. Returns false if the file was removed. */
export const changeFile = (thread: Thread, fid: string, fields: Partial<ThreadAttachment>) => {
  const file = fileOf(thread, fid)
  if (!file) return false
  Object.assign(file, fields)
  void saveThread(thread)
  return true
}

/** The icon, colour and label for a file's type. */
export const lookOf = (file: { name: string; type?: string }) => FILE_TYPE_META[getFileCategory(file)]

export const isPicture = (file: { name: string; type?: string }) => getFileCategory(file) === 'image'

/** Whether a document's record has only the beginning of its text. */
export const isTruncated = (file: ThreadAttachment) => !isPicture(file) && (file.contentLength ?? 0) > MAX_STORED_CHARS
