import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parsed } from '../../common/json'
import { newLine } from '../../common/line'
import { isRecord } from '../../common/record'
import type { Keychain } from '../window'

const recordIn = <Value>(text: string | null) => {
  const read = parsed(text)
  return isRecord(read) ? (read as Value) : null
}

/**
 * A record in a file that only this person's programs can read. Without a keychain it is readable for its owner alone, or with
 * `onlySealed` not written at all. `isWhole` tells whether there is nothing in it that would be lost with the next writing.
 */
export const openKept = async <Value extends object>(
  file: string,
  keychain: Keychain,
  {
    nothing,
    isWhole = () => true,
    onlySealed = false,
  }: { nothing: Value; isWhole?(value: Value): boolean; onlySealed?: boolean },
) => {
  const bytes = await readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })
  const unsealed = async () => bytes && recordIn<Value>(await keychain.unseal(bytes))
  const found = recordIn<Value>(`${bytes}`) ?? (await unsealed())
  /** A file that can't be read is set aside with the next write: somebody may still make something of it. */
  let isBroken = !!bytes && !(found && isWhole(found))
  const inOrder = newLine()

  const write = async (value: Value) => {
    const text = JSON.stringify(value, null, 2)
    const sealed = await keychain.seal(text)
    // Whole, but the keychain was locked when it was read, and may be open by now. The next start reads it.
    const isLocked = isBroken && !found && (sealed ? !!(await unsealed()) : !/^{\s*["}]/.test(`${bytes}`))
    if (onlySealed && (!sealed || isLocked)) return
    if (isLocked) throw new Error('O chaveiro deste computador está bloqueado. Desbloqueie-o e abra o Velmora de novo.')
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    if (isBroken) await rename(file, `${file}.${Date.now()}`)
    isBroken = false
    await writeFile(`${file}.new`, sealed ?? text, { mode: 0o600, flush: true })
    await rename(`${file}.new`, file)
  }

  return {
    /** What stood there at the start. */
    value: found ?? nothing,
    /** Puts something in the place of all that is there. The old file stays until the new one is whole. */
    save: (value: Value) => inOrder(() => write(value)),
  }
}
