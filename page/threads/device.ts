import { newNotice } from '../../common/notice'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'

declare module '../kernel/state' {
  interface State {
    /** The account whose data stands in memory. Until it is the signed-in one, nothing is written. */
    loadedFor: string | number | null
  }
}
accountState(() => ({ loadedFor: null }))

/** Where the signed-in account keeps a document of this kind on this device. */
export const storageKey = (
  base: 'pendrel-threads' | 'pendrel-remains' | 'pendrel-settings' | 'pendrel-folders' | 'pendrel-code',
) => `${base}:${state.currentUser?.userId ?? ''}`

const windows = 'BroadcastChannel' in globalThis ? new BroadcastChannel('velmora') : null

/** The records that a window has written. */
type News = { keys: string[] }

/** Calls back when another window has written. */
export const onNews = (heard: (news: News) => void) => {
  if (windows) windows.onmessage = ({ data }: MessageEvent<News>) => heard(data)
  // What a full device keeps in local storage can be read in this window a moment after the news of it.
  globalThis.addEventListener?.('storage', ({ key, newValue }) => {
    if (newValue !== null && key?.startsWith('pendrel-')) heard({ keys: [key] })
  })
}

let complained = 0

/** The person has been told of a failure, and is for a while not told of the next. */
export const hush = () => {
  complained = Date.now()
}

export const failed = (error: unknown) => {
  console.error('Storage save error:', error)
  if (Date.now() - complained < 10_000) return
  hush()
  coopToast(t('Não foi possível salvar neste aparelho. Libere espaço e tente de novo; não feche esta janela.'))
}

const writings = newNotice()

/** Calls back whenever this window has written something of the account. */
export const onWritten = writings.on

/**
 * Replaces records as `storage.change` does, and tells the other windows which of them are `news`. Answers whether the device
 * took them.
 */
export const write = async (keys: string[], change: Parameters<typeof storage.change>[1], news = keys) => {
  try {
    await storage.change(keys, change)
    windows?.postMessage({ keys: news } satisfies News)
    writings.tell()
    return true
  } catch (error) {
    failed(error)
    return false
  }
}

/** Whether the signed-in account's data stands in memory. */
export const ready = () => state.currentUser != null && state.loadedFor === state.currentUser.userId

export const parsed = <T>(key: string, value: string): T | undefined => {
  try {
    return JSON.parse(value)
  } catch (error) {
    // It stays where it is: its key is never given again, so nothing overwrites it.
    console.error('[Velmora] Registro ilegível, deixado como está:', key, error)
  }
}
