import { deleteDatabase, hasDatabase, hasOpenedDatabase, resultOf, storeForReading } from './database'
import { readLocal, removeLocal, writeLocal } from './local-storage'
import { strayKeys } from './strays'

const INSTALL_KEY = 'velmora-install'
const INSTALL_MARK = 'orvexa-app26-v3'
const PROBE = 'vx_probe'

/** Whether nothing was ever stored here. Creating the database takes many seconds on a busy disk: don't wait for an empty one. */
export const isFirstVisit = async () => !hasOpenedDatabase() && !strayKeys().length && !(await hasDatabase())

const isMarked = () => readLocal(INSTALL_KEY) === INSTALL_MARK

/** Whether any stored data is this program's: only its keys begin with "pendrel-cards:" or contain a slash. */
const isOurs = async (isStored: boolean) => {
  const stored = isStored ? await resultOf((await storeForReading('kv')).getAllKeys()) : []
  return [...stored, ...strayKeys()].some(key => /^pendrel-cards:|\//.test(`${key}`))
}

/**
 * Deletes what an older installation left on this device; the account's cloud copy comes back at sign-in. Nothing is deleted
 * where the mark can't be stored, or every start would delete again, nor where the data is this program's: a full disk can lose
 * the mark alone. Returns whether settings in local storage were deleted.
 */
export const deleteOlderInstallation = async (): Promise<boolean> => {
  if (isMarked() || !writeLocal(PROBE, '1') || readLocal(PROBE) !== '1') return false
  removeLocal(PROBE)
  const isStored = await hasDatabase()
  try {
    if (await isOurs(isStored)) {
      writeLocal(INSTALL_KEY, INSTALL_MARK)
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
