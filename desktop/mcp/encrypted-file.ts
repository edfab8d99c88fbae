import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parseJson } from '../../common/json'
import { newQueue } from '../../common/queue'
import { isRecord } from '../../common/record'
import type { Keychain } from '../window'

const parseRecord = <Value>(text: string | null) => {
  const record = parseJson(text)
  return isRecord(record) ? (record as Value) : null
}

/**
 * Opens a file with a record, encrypted with the system's keychain. Without one, the record is stored as plain text that only its
 * owner can read, or with `onlyEncrypted` not at all. `isWhole` returns false if the next write would lose a part of the record.
 */
export const openEncryptedFile = async <Value extends object>(
  file: string,
  keychain: Keychain,
  {
    empty,
    isWhole = () => true,
    onlyEncrypted = false,
  }: { empty: Value; isWhole?(value: Value): boolean; onlyEncrypted?: boolean },
) => {
  const bytes = await readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })
  const decryptRecord = async () => bytes && parseRecord<Value>(await keychain.decrypt(bytes))
  const found = parseRecord<Value>(`${bytes}`) ?? (await decryptRecord())
  /** If the file can't be read as a whole, the next write renames it instead of replacing it: somebody may still repair it. */
  let isBroken = !!bytes && !(found && isWhole(found))
  const queue = newQueue()

  const write = async (value: Value) => {
    const text = JSON.stringify(value, null, 2)
    const encrypted = await keychain.encrypt(text)
    // The keychain was locked at the start, so the file may be fine. It isn't replaced, and the next start can read it.
    const isLocked = isBroken && !found && (encrypted ? !!(await decryptRecord()) : !/^{\s*["}]/.test(`${bytes}`))
    if (onlyEncrypted && (!encrypted || isLocked)) return
    if (isLocked) throw new Error('O chaveiro deste computador está bloqueado. Desbloqueie-o e abra o Velmora de novo.')
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    if (isBroken) await rename(file, `${file}.${Date.now()}`)
    isBroken = false
    await writeFile(`${file}.new`, encrypted ?? text, { mode: 0o600, flush: true })
    await rename(`${file}.new`, file)
  }

  return {
    /** The record as it was read at the start. */
    value: found ?? empty,
    /** Replaces the whole record. A crash while writing doesn't damage the old file. */
    save: (value: Value) => queue(() => write(value)),
  }
}
