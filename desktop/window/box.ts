import { DESKTOP_ORIGIN } from '../../common/desktop'
import { headersOf } from '../../common/page-files'
import { translated } from '../language'
import style from './box.css?raw'
import { prepare, scriptOf } from './bridges'
import type { Browser, Page } from './browser'
import type { Files } from './files'
import { type Markup, markup } from './markup'

/** A small window of the program's own, over the main one, in which no script of the page can press anything. */
export interface Box {
  t: ReturnType<typeof translated>
  /** Shows something and answers with the value of the button that is pressed, or null when the person leaves. */
  show(body: Markup): Promise<string | null>
  /** Whoever waits for an answer has none then. */
  close(): void
}

interface Bounds {
  left: number
  top: number
  width: number
  height: number
  windowState: string
}

const [WIDTH, HEIGHT] = [520, 400]

/** Runs in the box. */
const listenToButtons = () => {
  const tell = (window as unknown as { velmoraShell(text: string): void }).velmoraShell
  addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button')
    if (button) tell(button.value)
  })
  addEventListener('keydown', ({ key }) => key === 'Escape' && tell(''))
}

export const windowOf = ({ send }: Browser, { targetId }: Page) =>
  send<{ windowId: number; bounds: Bounds }>('Browser.getWindowForTarget', { targetId })

/** Puts a window into the middle of the main one. */
const centre = async (browser: Browser, page: Page, high = HEIGHT, lowest = Number.POSITIVE_INFINITY) => {
  const { left, top, width, height } = (await windowOf(browser, browser.main)).bounds
  const [x, y] = [left + (width - WIDTH) / 2, Math.min(top + (height - high) / 2, lowest - high)].map(Math.round)
  const bounds = { left: Math.max(x, 0), top: Math.max(y, 0), width: WIDTH, height: high }
  await browser.send('Browser.setWindowBounds', { windowId: (await windowOf(browser, page)).windowId, bounds })
}

/** Has a window answer something by a function that runs there. */
const answerOf = async <Answer>({ send }: Page, run: () => Answer | Promise<Answer>) => {
  const script = { expression: `(${run})()`, awaitPromise: true, returnByValue: true }
  return (await send<{ result: { value: Answer } }>('Runtime.evaluate', script)).result.value
}

/** Runs in the box: how much of what is asked doesn't enlarge, and how high the screen is. */
const measure = async () => {
  await document.fonts.ready
  const asked = document.querySelector('.asked')
  return [asked ? asked.scrollHeight - asked.clientHeight : 0, screen.availHeight]
}

/** Makes a box as high as what it asks, as far as the screen goes. */
const enlarge = async (browser: Browser, page: Page) => {
  const [missing, most] = await answerOf(page, measure)
  if (missing > 0) await centre(browser, page, Math.min(HEIGHT + missing, most), most)
}

/** The language that the page speaks at the moment. */
export const languageOf = async ({ main }: Browser) =>
  (await answerOf(main, () => document.documentElement.lang)) || 'pt'

export const openBox = async (browser: Browser, files: Files): Promise<Box> => {
  const language = await languageOf(browser)
  // The page's own look.
  const styles = { markup: `${files.get('/index.html')?.body}`.match(/<link rel="stylesheet"[^>]*>/g)?.join('') ?? '' }
  const page = await browser.open()
  const path = `/box-${page.targetId}.html`
  files.set('/box.css', { headers: headersOf('/box.css'), body: Buffer.from(style) })
  let answer = (_: string | null) => {}
  const ends = [
    page.on<{ payload: string }>('Runtime.bindingCalled', ({ payload }) => answer(payload || null)),
    browser.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === page.sessionId) answer(null)
    }),
    // It may be gone by then.
    page.on('Page.loadEventFired', () => enlarge(browser, page).catch(() => {})),
  ]
  await centre(browser, page)
  await prepare(page, scriptOf(listenToButtons))
  return {
    t: translated(language),
    show(body) {
      const whole = markup`<!doctype html><html lang="${language}"><meta charset="utf-8"><title>Velmora</title>
        <link rel="icon" href="/icon.svg"><script src="/early.js"></script>${styles}<link rel="stylesheet" href="/box.css">
        <main>${body}</main></html>`
      files.set(path, { headers: headersOf(path), body: Buffer.from(whole.markup) })
      const answered = new Promise<string | null>(done => {
        answer = done
      })
      page.trySend('Page.navigate', { url: DESKTOP_ORIGIN + path })
      return answered
    },
    close() {
      answer(null)
      for (const end of ends) end()
      files.delete(path)
      browser.trySend('Target.closeTarget', { targetId: page.targetId })
    },
  }
}
