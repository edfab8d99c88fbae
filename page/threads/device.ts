import { newEvent } from '../../common/event'
import { t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { coopToast } from '../kernel/toast'

declare module '../kernel/state' {
  interface State {
    /** The account whose threads have all been loaded from this device. */
    loadedFor: string | number | null
  }
}
accountState(() => ({ loadedFor: null }))

/** The key of one kind of the signed-in account's data on this device. If there are many records, their keys begin with it. */
export const storageKey = (
  base:
    | 'pendrel-threads'
    | 'pendrel-cards'
    | 'pendrel-remains'
    | 'pendrel-settings'
    | 'pendrel-folders'
    | 'pendrel-code',
) => `${base}:${state.currentUser?.userId ?? ''}`

const windowChannel = 'BroadcastChannel' in globalThis ? new BroadcastChannel('velmora') : null

/** What a window tells the others after a write. */
interface WriteEvent {
  /** The keys of the records. */
  keys: string[]
  /** The key of an unused thread that the window's start has removed. Another window may have it open. */
  unusedKey?: string
}

/** Calls back when another window has written. */
export const onOtherWindowWrite = (callback: (event: WriteEvent) => void) => {
  if (windowChannel) windowChannel.onmessage = ({ data }: MessageEvent<WriteEvent>) => callback(data)
  // On a full device, records go to local storage, where they may arrive later than the message about them.
  globalThis.addEventListener?.('storage', ({ key, newValue }) => {
    if (newValue !== null && key?.startsWith('pendrel-')) callback({ keys: [key] })
  })
}

export const tellOtherWindows = (event: WriteEvent) => windowChannel?.postMessage(event)

let noticeShownAt = 0

/** Suppresses the notice about failed writes for 10 seconds. */
export const muteWriteNotice = () => {
  noticeShownAt = Date.now()
}

export const reportWriteFailure = (error: unknown) => {
  console.error('Storage save error:', error)
  if (Date.now() - noticeShownAt < 10_000) return
  muteWriteNotice()
  coopToast(t('Não foi possível salvar neste aparelho. Libere espaço e tente de novo; não feche esta janela.'))
}

const writings = newEvent()

/** Calls back whenever this window has written records. */
export const onWritten = writings.on

/**
 * Replaces records as `storage.change` does, and tells the other windows that `announcedKeys` have changed. Resolves to whether
 * the device took them; if not, the person is told.
 */
export const write = async (keys: string[], change: Parameters<typeof storage.change>[1], announcedKeys = keys) => {
  try {
    await storage.change(keys, change)
    tellOtherWindows({ keys: announcedKeys })
    writings.tell()
    return true
  } catch (error) {
    reportWriteFailure(error)
    return false
  }
}

/** Whether all threads of the signed-in account are loaded. */
export const areThreadsLoaded = () => state.currentUser != null && state.loadedFor === state.currentUser.userId

export const parseRecord = <T>(key: string, value: string): T | undefined => {
  try {
    return JSON.parse(value)
  } catch (error) {
    // The damaged record isn't deleted. It stays until its key is written again, for example with the thread's copy in the cloud.
    console.error('[Velmora] Registro ilegível, deixado como está:', key, error)
  }
}
