import { newNotice } from '../../common/notice'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'

declare module '../kernel/state' {
  interface State {
    /** The account whose threads have all been loaded from this device. */
    loadedFor: string | number | null
  }
}
accountState(() => ({ loadedFor: null }))

/** The key, or the beginning of the keys, under which this device stores such data of the signed-in account. */
export const storageKey = (
  base: 'pendrel-threads' | 'pendrel-remains' | 'pendrel-settings' | 'pendrel-folders' | 'pendrel-code',
) => `${base}:${state.currentUser?.userId ?? ''}`

const windows = 'BroadcastChannel' in globalThis ? new BroadcastChannel('velmora') : null

/** What a window tells the others after a write: the keys of the records. */
type News = { keys: string[] }

/** Calls back when another window has written. */
export const onNews = (heard: (news: News) => void) => {
  if (windows) windows.onmessage = ({ data }: MessageEvent<News>) => heard(data)
  // On a full device, records go to local storage, where this window may find them only after the news has come.
  globalThis.addEventListener?.('storage', ({ key, newValue }) => {
    if (newValue !== null && key?.startsWith('pendrel-')) heard({ keys: [key] })
  })
}

let complained = 0

/** Suppresses the notice about failed writes for 10 seconds. */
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

/** Calls back whenever this window has written records. */
export const onWritten = writings.on

/**
 * Replaces records as `storage.change` does, and tells the other windows about those in `news`. Resolves to whether the device
 * took them; if not, the person is told.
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

/** Whether all threads of the signed-in account are loaded. */
export const ready = () => state.currentUser != null && state.loadedFor === state.currentUser.userId

export const parsed = <T>(key: string, value: string): T | undefined => {
  try {
    return JSON.parse(value)
  } catch (error) {
    // The record stays as it is. Its key is never used again, so nothing overwrites it.
    console.error('[Velmora] Registro ilegível, deixado como está:', key, error)
  }
}
