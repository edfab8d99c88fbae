import { beginTransaction, resultOf, storeForReading, whenStored } from './database'

/** The bytes of somebody's file, such as a thread's document. */
interface FileRecord {
  id: string
  /** A blob, since copying a large buffer freezes the page. Safari's private windows and older records have the other types. */
  data: Blob | ArrayBuffer | string
  meta: { name?: string; type?: string }
  savedAt: number
}

/** Stores people's files in the database. Unlike `storage`, it has no fallback, and throws when the database refuses. */
export const fileStorage = {
  async save(id: string, data: FileRecord['data'], meta: FileRecord['meta']) {
    try {
      const transaction = await beginTransaction('files', 'readwrite')
      transaction.objectStore('files').put({ id, data, meta, savedAt: Date.now() } satisfies FileRecord)
      await whenStored(transaction)
    } catch (error) {
      if (!(data instanceof Blob) || (error as DOMException).name === 'QuotaExceededError') throw error
      // Safari's private windows can't store blobs, but they do store buffers.
      await fileStorage.save(id, await data.arrayBuffer(), meta)
    }
    return { id }
  },
  async load(id: string): Promise<FileRecord | null> {
    return (await resultOf((await storeForReading('files')).get(id))) ?? null
  },
  async getFile(id: string): Promise<Blob | null> {
    const record = await fileStorage.load(id)
    if (!record?.data) return null
    const bytes = typeof record.data === 'string' ? base64ToArrayBuffer(record.data) : record.data
    return new Blob([bytes], { type: record.meta?.type ?? '' })
  },
  async delete(id: string) {
    const transaction = await beginTransaction('files', 'readwrite')
    transaction.objectStore('files').delete(id)
    await whenStored(transaction)
    return { id, deleted: true }
  },
}

/** Plain base64, without line breaks or a "data:" prefix. */
export const arrayBufferToBase64 = (buffer: ArrayBuffer): string => {
  const bytes = new Uint8Array(buffer)
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}

export const base64ToArrayBuffer = (text: string): ArrayBuffer =>
  Uint8Array.from(atob(text), character => character.charCodeAt(0)).buffer

/** Resolves to a `data:` URL, not to plain base64. */
export const fileToBase64 = (file: Blob) =>
  new Promise<string>((done, fail) => {
    const reader = new FileReader()
    reader.onload = () => done(reader.result as string)
    reader.onerror = () => fail(reader.error)
    reader.readAsDataURL(file)
  })
