import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { isRecord } from '../../common/record'
import type { Keychain } from '../window'

export interface KeptFile<Value> {
  /** What stood there at the start. */
  value: Value
  /** Puts something in the place of all that is there. The old file stays until the new one is whole. */
  save(value: Value): Promise<void>
}

const recordIn = (text: string | null) => {
  try {
    const read: unknown = JSON.parse(text ?? '')
    return isRecord(read) ? read : null
  } catch {
    return null
  }
}

/**
 * A record in a file that only this person's programs can read. Without a keychain it is readable for its owner alone, or with
 * `onlySealed` not written at all.
 */
export const openKept = async <Value extends object>(
  file: string,
  keychain: Keychain,
  { nothing, onlySealed = false }: { nothing: Value; onlySealed?: boolean },
): Promise<KeptFile<Value>> => {
  const bytes = await readFile(file).catch(() => null)
  const found = bytes && (recordIn(`${bytes}`) ?? recordIn(await keychain.unseal(bytes)))
  /** Somebody may still make something of it. */
  let isBroken = !!bytes && !found
  let saving = Promise.resolve()

  const write = async (value: Value) => {
    const text = JSON.stringify(value, null, 2)
    const sealed = await keychain.seal(text)
    if (!sealed && onlySealed) return
    if (!sealed && isBroken && !`${bytes}`.startsWith('{'))
      throw new Error('O chaveiro deste computador está bloqueado. Desbloqueie-o e abra o Velmora de novo.')
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    if (isBroken) await rename(file, `${file}.${Date.now()}`)
    isBroken = false
    await writeFile(`${file}.new`, sealed ?? text, { mode: 0o600, flush: true })
    await rename(`${file}.new`, file)
  }

  return {
    value: (found as Value | null) ?? nothing,
    save(value) {
      const saved = saving.then(() => write(value))
      // What comes next doesn't depend on it.
      saving = saved.catch(() => {})
      return saved
    },
  }
}
