import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { withoutSettings } from '../../service/settings'
import { type Line, openPipe } from './pipe'

/** A window of the browser, by the two names that its commands and events use. */
export interface Page extends Line {
  sessionId: string
  targetId: string
}

export interface Browser extends Line {
  /** The folder of its profile. */
  profile: string
  /** The program's own window. */
  main: Page
  /** Opens another one, empty as the first, in which nothing has run yet. */
  open(): Promise<Page>
  /** Whether somebody else opened this window: a page's script, or a link that wants one of its own. */
  isForeign(targetId: string): boolean
  closeForeign(targetId: string): void
  /** Resolved when the whole browser has ended. */
  ended: Promise<void>
  quit(): Promise<void>
}

/** Written before the browser's first start: else it offers to keep passwords and to translate, and shows downloads. */
const PREFERENCES = {
  credentials_enable_service: false,
  translate: { enabled: false },
  download_bubble: { partial_view_enabled: false },
}

const FLAGS = `--remote-debugging-pipe --class=Velmora --no-first-run --no-default-browser-check
  --disable-background-timer-throttling --disable-renderer-backgrounding --disable-backgrounding-occluded-windows`.split(
  /\s+/,
)

/** Chromium runs for root only without its sandbox, and would warn of that on every page. */
const FOR_ROOT = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []

/** How long a browser may take to end by itself, and to show its window, in ms. */
const PATIENCE = 4000
const SLOWEST = 60_000

/** Starts a browser with a profile of the program's own, and with one window. */
export const startBrowser = async (command: string, profile: string): Promise<Browser> => {
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  // What the browser itself writes as soon as it runs.
  const isFirstStart = !existsSync(join(profile, 'Local State'))
  if (isFirstStart) writeFileSync(join(profile, 'Default/Preferences'), JSON.stringify(PREFERENCES))

  const expected = new Map<string, (page: Page) => void>()
  let windows = 0
  /** Only a data: address gets a window without tabs. A browser that runs already opens it itself. */
  const open = (...flags: string[]) => {
    const address = `data:text/html,<title>Velmora</title><!--${++windows}-->`
    const opened = new Promise<Page>(done => expected.set(address, done))
    const words = [`--user-data-dir=${profile}`, `--app=${address}`, ...FOR_ROOT, ...flags]
    const env = withoutSettings(process.env)
    return { opened, child: spawn(command, words, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] }) }
  }
  // From then on it has the size and place that the person gave it, as far as the screen has them.
  const { opened, child } = open(...FLAGS, ...(isFirstStart ? ['--window-size=1440,960'] : []))
  // A browser that hasn't opened its window yet doesn't notice by itself that this program ends.
  process.once('exit', () => child.kill())
  const ended = new Promise<void>(done => child.once('exit', () => done()).once('error', () => done()))
  const lineTo = openPipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const line = lineTo()
  const { send, trySend, on } = line

  /** Those that somebody else opened, until they close. */
  const foreign = new Set<string>()
  const closeForeign = (targetId: string) => {
    if (foreign.delete(targetId)) trySend('Target.closeTarget', { targetId })
  }
  on<{ sessionId: string; targetInfo: { targetId: string; url: string } }>(
    'Target.attachedToTarget',
    ({ sessionId, targetInfo: { targetId, url } }) => {
      const page = { ...lineTo(sessionId), sessionId, targetId }
      const done = expected.get(url)
      if (!done) foreign.add(targetId)
      // Closed before it runs, a foreign one would freeze the page that opened it. Its first request tells where it was to go.
      page.trySend('Runtime.runIfWaitingForDebugger')
      if (done) {
        expected.delete(url)
        return done(page)
      }
      // Some ask for nothing, such as about:blank; on a busy machine, others do so late.
      setTimeout(closeForeign, 2000, targetId)
    },
  )
  const filter = [{ type: 'page' }]
  const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }
  // One that waits for something, such as a click on its own complaint, counts as ended.
  const late = setTimeout(() => child.kill('SIGKILL'), SLOWEST)
  const failed = ended.then(() => Promise.reject(new Error(`${command} ended before it showed a window.`)))
  failed.catch(() => {})
  const main = await Promise.race([send('Target.setAutoAttach', attach).then(() => opened), failed]).finally(() =>
    clearTimeout(late),
  )

  return {
    ...line,
    profile,
    main,
    open: () => open().opened,
    isForeign: targetId => foreign.has(targetId),
    closeForeign,
    ended,
    async quit() {
      trySend('Browser.close')
      const force = setTimeout(() => child.kill('SIGKILL'), PATIENCE)
      await ended
      clearTimeout(force)
    },
  }
}
