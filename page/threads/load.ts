import { iconeLucide } from '../kernel/icon-names'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, storageKey } from './device'
import { DEFAULT_FOLDERS } from './folder'
import { adopt, followMissed } from './store'
import type { Thread } from './thread'
import { isVirginThread } from './virgin'

/**
 * Reads the signed-in account's data. Answers false when the device refused: then what is in memory stays unsaved, and
 * nothing that is stored can be lost.
 */
export const loadData = async (): Promise<boolean> => {
  const account = state.currentUser?.userId
  if (account == null) return false
  const prefix = `${storageKey('pendrel-threads')}/`
  try {
    const [threads, settings, folders] = await Promise.all([
      storage.all(prefix),
      storage.all(storageKey('pendrel-settings')),
      storage.all(storageKey('pendrel-folders')),
    ])
    if (state.currentUser?.userId !== account) return false
    let damaged = 0
    const kept: Thread[] = []
    for (const { key, value } of threads) {
      const thread = adopt(key, value)
      // Another window may be writing in it by now.
      if (!thread) damaged++
      else if (isVirginThread(thread))
        storage.change([key], ([now]) => [now === value ? null : undefined]).catch(failed)
      else kept.push(thread)
    }
    state.threads = kept.sort((a, b) => a.id - b.id)
    const document = <T>(records: { key: string; value: string }[], key: string) => {
      const record = records.find(one => one.key === key)
      return record && parsed<T>(key, record.value)
    }
    const stored = document<typeof state.folders>(folders, storageKey('pendrel-folders'))
    state.folders = (stored ?? structuredClone(DEFAULT_FOLDERS)).map(folder => ({
      ...folder,
      icon: iconeLucide(folder.icon),
    }))
    services.models?.restoreSettings(document<object>(settings, storageKey('pendrel-settings')))
    state.loadedFor = account
    if (damaged) {
      coopToast(t('{n} threads deste aparelho não puderam ser lidas. Elas foram deixadas como estão.', { n: damaged }))
    }
    redraw()
    followMissed()
    return true
  } catch (error) {
    console.error('[Velmora] Falha ao ler os dados deste aparelho:', error)
    return false
  }
}
