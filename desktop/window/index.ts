import { DESKTOP_ORIGIN } from '../../common/desktop'
import { newEvent } from '../../common/event'
import { hasScreen, openAddress } from '../../service/browser'
import type { InstanceLock } from '../instance-lock'
import { translatorFor } from '../language'
import { type Bridges, connectBridges } from './bridges'
import type { Browser } from './browser'
import { getWindow, languageOf, openDialog } from './dialog'
import { forgetDoubtfulSignIn } from './doubtful-sign-in'
import { type Keychain, newKeychain } from './keychain'
import { type PageFiles, readPageFiles } from './page-files'
import { pickFolder } from './pick-folder'
import { startAnyBrowser } from './profile'
import { askInDialog, type Question } from './question'
import { interceptRequests } from './requests'

export type { Keychain, Question }

/** The program uses its window only through this interface, so that something else can replace the browser. */
export interface ProgramWindow {
  /** Shows the built page with these bridges. `ask` and `pickFolder` only work afterwards. */
  open(page: { folder: string; settings: object }, bridges: Bridges): Promise<void>
  /** Asks in a dialog in which the page can't press a button. The signal closes it, which counts as a no. */
  ask(question: Question, signal?: AbortSignal): Promise<boolean>
  /** Lets the person choose a folder of this computer, with the system's own dialog where there is one. */
  pickFolder(): Promise<string | null>
  /** Calls `listen` with the path of each finished download. */
  onDownload(listen: (path: string) => void): void
  /** Opens a web address in the person's own browser, and ignores all other addresses. */
  openInBrowser(address: string): void
  keychain: Keychain
  /** Resolves when the window has ended, whether or not the person closed it. */
  ended: Promise<void>
  quit(): Promise<void>
}

/** Permissions that the page gets without asking the person. */
const PERMISSIONS = ['loopback-network', 'local-network', 'persistent-storage']

const openInBrowser = (address: string) => {
  if (/^https?:/.test(address) && new URL(address).origin !== DESKTOP_ORIGIN) openAddress(address)
}

/**
 * Starts the window's browser with this profile. The window stays empty until `open`, so that the program can prepare everything
 * else meanwhile.
 */
export const startWindow = (lock: InstanceLock, profile: string): ProgramWindow => {
  if (!hasScreen()) throw new Error('There is no screen for its window: neither DISPLAY nor WAYLAND_DISPLAY is set.')
  const starting = startAnyBrowser(profile)
  let running: Browser | undefined
  const browserEnd = starting.then(browser => {
    running = browser
    return browser.ended
  })
  // If the browser can't be started, `open` rejects.
  const ended = new Promise<void>(done => browserEnd.then(done, () => {}))
  void ended.then(lock.close)
  const downloads = newEvent<[string]>()
  let files: PageFiles = new Map()
  let picking = new AbortController()

  const focus = async () => {
    const browser = await starting
    const { main, send } = browser
    const { windowId, bounds } = await getWindow(browser, main)
    if (bounds.windowState === 'minimized') {
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    }
    await main.send('Page.bringToFront')
  }
  lock.onSecondStart(() => void focus().catch(() => {}))

  return {
    async open({ folder, settings }, bridges) {
      files = readPageFiles(folder, settings)
      const browser = await starting
      const { main, send, on } = browser
      on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
        if (sessionId === main.sessionId) void browser.quit()
      })
      on<{ state: string; filePath?: string }>('Browser.downloadProgress', ({ state, filePath }) => {
        if (state === 'completed' && filePath) downloads.tell(filePath)
      })
      const [load] = await Promise.all([
        interceptRequests(browser, files, openInBrowser),
        connectBridges(main, bridges, openInBrowser),
        main.send('Inspector.enable'),
        send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
        ...PERMISSIONS.map(name =>
          send('Browser.setPermission', { origin: DESKTOP_ORIGIN, permission: { name }, setting: 'granted' }),
        ),
      ])
      await forgetDoubtfulSignIn(browser)
      load()
    },
    ask: async (question, signal) => askInDialog(await openDialog(await starting, files), question, signal),
    async pickFolder() {
      const browser = await starting
      const t = translatorFor(await languageOf(browser))
      // The system may have put the dialog behind the window. Asking again closes it, and opens another one in front.
      picking.abort()
      picking = new AbortController()
      return pickFolder(t, () => openDialog(browser, files), picking.signal)
    },
    onDownload: downloads.on,
    openInBrowser,
    keychain: newKeychain(),
    ended,
    // A browser that is still starting ends with this process.
    quit: async () => running?.quit(),
  }
}
