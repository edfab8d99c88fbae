import { deleteDatabase, hasDatabase, hasWorked, reading, settled } from './database'
import { forget, keep, kept } from './kept'
import { strayKeys } from './refused'

const INSTALL_KEY = 'velmora-install'
const INSTALL_MARK = 'orvexa-app26-v3'
const PROBE = 'vx_probe'

/** Whether nothing was ever stored here. Creating the database takes many seconds on a busy disk: don't wait for an empty one. */
export const isUntouched = async () => !hasWorked() && !strayKeys().length && !(await hasDatabase())

const isMarked = () => kept(INSTALL_KEY) === INSTALL_MARK

/** Whether any stored data is this program's: only its keys begin with "pendrel-cards:" or contain a slash. */
const isOurs = async (isStored: boolean) => {
  const stored = isStored ? await settled((await reading('kv')).getAllKeys()) : []
  return [...stored, ...strayKeys()].some(key => /^pendrel-cards:|\//.test(`${key}`))
}

/**
 * Deletes what an older installation left on this device; the account's cloud copy comes back at sign-in. Nothing is deleted
 * where the mark can't be stored, or every start would delete again, nor where the data is this program's: a full disk can lose
 * the mark alone. Returns whether settings in local storage were deleted.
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
    // A VersionError proves that another installation made the database. After any other error, delete nothing.
    if ((error as Error | null)?.name !== 'VersionError') return false
  }
  if (isStored) await deleteDatabase().catch(() => {})
  // Another window was faster, and what is stored here is new by now.
  if (isMarked()) return false
  const old = Object.keys(localStorage).filter(key => /^(pendrel|velmora)-/.test(key))
  for (const key of old) localStorage.removeItem(key)
  localStorage.setItem(INSTALL_KEY, INSTALL_MARK)
  console.log('[Velmora] Instalação nova detectada — dados locais antigos removidos.')
  return old.length > 0
}
