import { begin, reading, settled, stored } from './database'

/** The bytes of a thread's file. */
interface FileRecord {
  id: string
  /** A large buffer would stop the page while it is copied, and a blob never does. Older records hold the others. */
  data: Blob | ArrayBuffer | string
  meta: { name?: string; type?: string }
  savedAt: number
}

/** The bytes of people's files. There is no second place for them: when the database refuses, the caller is told. */
export const fileStorage = {
  async save(id: string, data: FileRecord['data'], meta: FileRecord['meta']) {
    try {
      const transaction = await begin('files', 'readwrite')
      transaction.objectStore('files').put({ id, data, meta, savedAt: Date.now() } satisfies FileRecord)
      await stored(transaction)
    } catch (error) {
      if (!(data instanceof Blob) || (error as DOMException).name === 'QuotaExceededError') throw error
      // Private windows of Safari take no blob, but its bytes.
      await fileStorage.save(id, await data.arrayBuffer(), meta)
    }
    return { id }
  },
  async load(id: string): Promise<FileRecord | null> {
    return (await settled((await reading('files')).get(id))) ?? null
  },
  async getFile(id: string): Promise<Blob | null> {
    const record = await fileStorage.load(id)
    if (!record?.data) return null
    const bytes = typeof record.data === 'string' ? base64ToArrayBuffer(record.data) : record.data
    return new Blob([bytes], { type: record.meta?.type ?? '' })
  },
  async delete(id: string) {
    const transaction = await begin('files', 'readwrite')
    transaction.objectStore('files').delete(id)
    await stored(transaction)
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

/** A picked or dropped file as a data address. */
export const fileToBase64 = (file: Blob) =>
  new Promise<string>((done, fail) => {
    const reader = new FileReader()
    reader.onload = () => done(reader.result as string)
    reader.onerror = () => fail(reader.error)
    reader.readAsDataURL(file)
  })
