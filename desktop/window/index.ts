import { DESKTOP_ORIGIN } from '../../common/desktop'
import { newNotice } from '../../common/notice'
import { hasScreen, openAddress } from '../../service/browser'
import type { Door } from '../door'
import { translated } from '../language'
import { guardAddresses } from './addresses'
import { languageOf, openBox, windowOf } from './box'
import { type Bridges, connectBridges } from './bridges'
import type { Browser } from './browser'
import { forgetDoubtful } from './doubtful'
import { type Files, readFiles } from './files'
import { type Keychain, newKeychain } from './keychain'
import { pickFolder } from './pick-folder'
import { startAnyBrowser } from './profile'
import { askIn, type Question } from './question'

export type { Keychain, Question }

/** All that the program knows of its window, so that another shell can take the browser's place. */
export interface ProgramWindow {
  /** Shows the built page with these bridges. What asks the person something works from then on. */
  open(page: { folder: string; settings: object }, bridges: Bridges): Promise<void>
  /** Asks in a window of its own, which no page can press. The signal takes the question back. */
  ask(question: Question, signal?: AbortSignal): Promise<boolean>
  /** Lets the person choose a folder of this computer, with the system's own dialog where there is one. */
  pickFolder(): Promise<string | null>
  /** Tells where a download went. */
  onDownload(listen: (path: string) => void): void
  /** Opens a web address in the person's own browser, and nothing else. */
  openOutside(address: string): void
  keychain: Keychain
  /** Resolved when the person closed it, or it came to an end in any other way. */
  ended: Promise<void>
  quit(): Promise<void>
}

/** What the page does unasked, as programs do. */
const PERMISSIONS = ['loopback-network', 'local-network', 'persistent-storage']

const openOutside = (address: string) => {
  if (/^https?:/.test(address) && new URL(address).origin !== DESKTOP_ORIGIN) openAddress(address)
}

/**
 * Starts the window's browser with this profile. It stays empty until it is given its page, so that everything can be made
 * ready meanwhile.
 */
export const startWindow = (door: Door, profile: string): ProgramWindow => {
  if (!hasScreen()) throw new Error('There is no screen for its window: neither DISPLAY nor WAYLAND_DISPLAY is set.')
  const starting = startAnyBrowser(profile)
  // Where it never begins, `open` says so.
  let running: Browser | undefined
  const begun = starting.then(browser => {
    running = browser
    return browser.ended
  })
  const ended = new Promise<void>(done => begun.then(done, () => {}))
  void ended.then(door.close)
  const downloads = newNotice<[string]>()
  let files: Files = new Map()
  let picking = new AbortController()

  /** Brings it to the front. */
  const focus = async () => {
    const browser = await starting
    const { main, send } = browser
    const { windowId, bounds } = await windowOf(browser, main)
    if (bounds.windowState === 'minimized') {
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    }
    await main.send('Page.bringToFront')
  }
  door.onKnock(() => void focus().catch(() => {}))

  return {
    async open({ folder, settings }, bridges) {
      files = readFiles(folder, settings)
      const browser = await starting
      const { main, send, on } = browser
      on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
        if (sessionId === main.sessionId) void browser.quit()
      })
      on<{ state: string; filePath?: string }>('Browser.downloadProgress', ({ state, filePath }) => {
        if (state === 'completed' && filePath) downloads.tell(filePath)
      })
      const [load] = await Promise.all([
        guardAddresses(browser, files, openOutside),
        connectBridges(main, bridges, openOutside),
        main.send('Inspector.enable'),
        send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
        ...PERMISSIONS.map(name =>
          send('Browser.setPermission', { origin: DESKTOP_ORIGIN, permission: { name }, setting: 'granted' }),
        ),
      ])
      await forgetDoubtful(browser)
      load()
    },
    ask: async (question, signal) => askIn(await openBox(await starting, files), question, signal),
    async pickFolder() {
      const browser = await starting
      const t = translated(await languageOf(browser))
      // The system may have put the dialog behind the window: who asks again has it anew, in front, and alone gets the answer.
      picking.abort()
      picking = new AbortController()
      return pickFolder(t, () => openBox(browser, files), picking.signal)
    },
    onDownload: downloads.on,
    openOutside,
    keychain: newKeychain(),
    ended,
    // One that is still starting ends with this program.
    quit: async () => running?.quit(),
  }
}
