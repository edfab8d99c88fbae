import { deleteDatabase, hasDatabase, hasWorked, reading, settled } from './database'
import { forget, keep, kept } from './kept'
import { strayKeys } from './refused'

const INSTALL_KEY = 'velmora-install'
const INSTALL_MARK = 'orvexa-app26-v3'
const PROBE = 'vx_probe'

/** Whether nothing was ever kept here. Making the database takes a busy disk many seconds, and nobody waits for an empty one. */
export const isUntouched = async () => !hasWorked() && !strayKeys().length && !(await hasDatabase())

const isMarked = () => kept(INSTALL_KEY) === INSTALL_MARK

/** Whether anything here was written by this program, which alone lists cards and has records with a slash in their key. */
const isOurs = async (isStored: boolean) => {
  const stored = isStored ? await settled((await reading('kv')).getAllKeys()) : []
  return [...stored, ...strayKeys()].some(key => /^pendrel-cards:|\//.test(`${key}`))
}

/**
 * Clears what an older installation left on this device; the account's cloud copy comes back at sign-in. A device that
 * can't keep the mark is left alone, since otherwise every start would clear it. So is one whose records are this program's:
 * a browser may lose the mark alone, as it does on a full disk. Answers whether there was something to clear.
 */
export const resetForeignInstall = async (): Promise<boolean> => {
  if (isMarked() || !keep(PROBE, '1') || kept(PROBE) !== '1') return false
  forget(PROBE)
  const isStored = await hasDatabase()
  try {
    if (await isOurs(isStored)) {
      keep(INSTALL_KEY, INSTALL_MARK)
      return false
    }
  } catch (error) {
    // Only a database of another form is surely another installation's.
    if ((error as Error | null)?.name !== 'VersionError') return false
  }
  if (isStored) await deleteDatabase().catch(() => {})
  // Another window was faster, and what stands here now is new.
  if (isMarked()) return false
  const old = Object.keys(localStorage).filter(key => /^(pendrel|velmora)-/.test(key))
  for (const key of old) localStorage.removeItem(key)
  localStorage.setItem(INSTALL_KEY, INSTALL_MARK)
  console.log('[Velmora] Instalação nova detectada — dados locais antigos removidos.')
  return old.length > 0
}
