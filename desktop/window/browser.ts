import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { withoutSettings } from '../../service/settings'
import { type Connection, openPipe } from './pipe'

/** A window of the browser. Some commands and events name it by its `sessionId`, others by its `targetId`. */
export interface Page extends Connection {
  sessionId: string
  targetId: string
}

export interface Browser extends Connection {
  /** The folder of its profile. */
  profile: string
  /** The program's own window. */
  main: Page
  /** Opens another empty window, in which no script has run yet. */
  open(): Promise<Page>
  /** Whether a page opened this window, by a script or a link. */
  isPopup(targetId: string): boolean
  closePopup(targetId: string): void
  /** Resolves when the whole browser has ended. */
  ended: Promise<void>
  quit(): Promise<void>
}

/** Written before the browser's first start. Otherwise it offers to save passwords and to translate, and shows downloads. */
const PREFERENCES = {
  credentials_enable_service: false,
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
}

const FLAGS = `--remote-debugging-pipe --class=Velmora --no-first-run --no-default-browser-check
  --disable-background-timer-throttling --disable-renderer-backgrounding --disable-backgrounding-occluded-windows`.split(
  /\s+/,
)

/** Chromium runs as root only without its sandbox. `--test-type` hides the warning about that on every page. */
const ROOT_FLAGS = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []

/** How long a browser may take to close, and to show its first window, in ms. Then it is killed. */
const QUIT_TIMEOUT_MS = 4000
const START_TIMEOUT_MS = 60_000

/** Starts a browser with the program's own profile, and with one window. */
export const startBrowser = async (command: string, profile: string): Promise<Browser> => {
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  // The browser creates this file as soon as it runs.
  const isFirstStart = !existsSync(join(profile, 'Local State'))
  if (isFirstStart) writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify(PREFERENCES))

  const pendingWindows = new Map<string, (page: Page) => void>()
  let windowCount = 0
  /**
   * `--app` opens a window without tabs, but ignores about:blank. A browser that already runs opens the window itself, so a
   * unique address identifies it.
   */
  const open = (...flags: string[]) => {
    const address = `data:text/html,<title>Velmora</title><!--${++windowCount}-->`
    const opened = new Promise<Page>(done => pendingWindows.set(address, done))
    const args = [`--user-data-dir=${profile}`, `--app=${address}`, ...ROOT_FLAGS, ...flags]
    const env = withoutSettings(process.env)
    return { opened, child: spawn(command, args, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] }) }
  }
  // Later, the browser restores the size and place that the person gave the window.
  const { opened, child } = open(...FLAGS, ...(isFirstStart ? ['--window-size=1440,960'] : []))
  // A browser that hasn't opened its window yet doesn't notice when this process ends.
  process.once('exit', () => child.kill())
  const ended = new Promise<void>(done => child.once('exit', () => done()).once('error', () => done()))
  const connect = openPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const connection = connect()
  const { send, trySend, on } = connection

  /** The ids of the open windows that pages have opened. */
  const popups = new Set<string>()
  const closePopup = (targetId: string) => {
    if (popups.delete(targetId)) trySend('Target.closeTarget', { targetId })
  }
  on<{ sessionId: string; targetInfo: { targetId: string; url: string } }>(
    'Target.attachedToTarget',
    ({ sessionId, targetInfo: { targetId, url } }) => {
      const page = { ...connect(sessionId), sessionId, targetId }
      const onOpened = pendingWindows.get(url)
      if (!onOpened) popups.add(targetId)
      // Closing a popup that hasn't run yet would freeze the page that opened it. Its first request reveals its address.
      page.trySend('Runtime.runIfWaitingForDebugger')
      if (onOpened) {
        pendingWindows.delete(url)
        return onOpened(page)
      }
      // Some popups send no request, such as about:blank. On a busy machine, others send theirs late.
      setTimeout(closePopup, 2000, targetId)
    },
  )
  const filter = [{ type: 'page' }]
  const attachOptions = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }
  // The browser may never show a window, for example because an error message waits for a click.
  const startTimeout = setTimeout(() => child.kill('SIGKILL'), START_TIMEOUT_MS)
  const failed = ended.then(() => Promise.reject(new Error(`${command} ended before it showed a window.`)))
  failed.catch(() => {})
  const main = await Promise.race([send('Target.setAutoAttach', attachOptions).then(() => opened), failed]).finally(
    () => clearTimeout(startTimeout),
  )

  return {
    ...connection,
    profile,
    main,
    open: () => open().opened,
    isPopup: targetId => popups.has(targetId),
    closePopup,
    ended,
    async quit() {
      trySend('Browser.close')
      const quitTimeout = setTimeout(() => child.kill('SIGKILL'), QUIT_TIMEOUT_MS)
      await ended
      clearTimeout(quitTimeout)
    },
  }
}
