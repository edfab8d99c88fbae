import { DESKTOP_ORIGIN } from '../../common/desktop'
import { headersOf } from '../../common/page-files'
import { translatorFor } from '../language'
import { preparePage, scriptOf } from './bridges'
import type { Browser, Page } from './browser'
import style from './dialog.css?raw'
import { type Markup, markup } from './markup'
import type { PageFiles } from './page-files'

/** A dialog in a browser window of its own, in which scripts of the page can't press a button. */
export interface Dialog {
  t: ReturnType<typeof translatorFor>
  /** Shows `body`, and resolves to the pressed button's value: null if that is empty, or if the person closes the dialog. */
  show(body: Markup): Promise<string | null>
  /** Closes the dialog. A pending `show` resolves to null. */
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

/** Runs in the dialog. */
const listenToButtons = () => {
  const sendAnswer = (window as unknown as { velmoraShell(text: string): void }).velmoraShell
  addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button')
    if (button) sendAnswer(button.value)
  })
  addEventListener('keydown', ({ key }) => key === 'Escape' && sendAnswer(''))
}

export const getWindow = ({ send }: Browser, { targetId }: Page) =>
  send<{ windowId: number; bounds: Bounds }>('Browser.getWindowForTarget', { targetId })

/** Runs in the main window. Returns the area of its screen. Other screens may be on any side of it. */
const measureScreen = () => {
  const { availLeft, availTop, availHeight } = screen as Screen & { availLeft: number; availTop: number }
  return { minLeft: availLeft, minTop: availTop, maxBottom: availTop + availHeight }
}

/** Places a dialog of this height over the middle of the main window, but within its screen. */
const centre = async (browser: Browser, page: Page, dialogHeight = HEIGHT) => {
  const { left, top, width, height } = (await getWindow(browser, browser.main)).bounds
  const { minLeft, minTop, maxBottom } = await runInPage(browser.main, measureScreen)
  const [x, y] = [
    Math.max(left + (width - WIDTH) / 2, minLeft),
    Math.max(Math.min(top + (height - dialogHeight) / 2, maxBottom - dialogHeight), minTop),
  ].map(Math.round)
  const bounds = { left: x, top: y, width: WIDTH, height: dialogHeight }
  await browser.send('Browser.setWindowBounds', { windowId: (await getWindow(browser, page)).windowId, bounds })
}

/** Runs a function in a window, and resolves to its result. */
const runInPage = async <Answer>({ send }: Page, run: () => Answer | Promise<Answer>) => {
  const script = { expression: `(${run})()`, awaitPromise: true, returnByValue: true }
  return (await send<{ result: { value: Answer } }>('Runtime.evaluate', script)).result.value
}

/** Runs in the dialog. Returns how much of the question is out of sight, and the height of the screen, in pixels. */
const measure = async () => {
  await document.fonts.ready
  const question = document.querySelector('.asked')
  return [question ? question.scrollHeight - question.clientHeight : 0, screen.availHeight]
}

/** Enlarges a dialog until its whole question is in sight, as far as the screen allows. */
const enlarge = async (browser: Browser, page: Page) => {
  const [hiddenHeight, screenHeight] = await runInPage(page, measure)
  if (hiddenHeight > 0) await centre(browser, page, Math.min(HEIGHT + hiddenHeight, screenHeight))
}

/** The language in which the page is shown. */
export const languageOf = async ({ main }: Browser) =>
  (await runInPage(main, () => document.documentElement.lang)) || 'pt'

export const openDialog = async (browser: Browser, files: PageFiles): Promise<Dialog> => {
  const language = await languageOf(browser)
  // The dialog uses the page's stylesheets.
  const styles = { markup: `${files.get('/index.html')?.body}`.match(/<link rel="stylesheet"[^>]*>/g)?.join('') ?? '' }
  const page = await browser.open()
  const path = `/box-${page.targetId}.html`
  files.set('/box.css', { headers: headersOf('/box.css'), body: Buffer.from(style) })
  let answer = (_: string | null) => {}
  const removeListeners = [
    page.on<{ payload: string }>('Runtime.bindingCalled', ({ payload }) => answer(payload || null)),
    browser.on<{ sessionId: string }>('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === page.sessionId) answer(null)
    }),
    // The dialog may have been closed meanwhile.
    page.on('Page.loadEventFired', () => enlarge(browser, page).catch(() => {})),
  ]
  await centre(browser, page)
  await preparePage(page, scriptOf(listenToButtons))
  return {
    t: translatorFor(language),
    show(body) {
      const html = markup`<!doctype html><html lang="${language}"><meta charset="utf-8"><title>Velmora</title>
        <link rel="icon" href="/icon.svg"><script src="/early.js"></script>${styles}<link rel="stylesheet" href="/box.css">
        <main>${body}</main></html>`
      files.set(path, { headers: headersOf(path), body: Buffer.from(html.markup) })
      const answered = new Promise<string | null>(done => {
        answer = done
      })
      page.trySend('Page.navigate', { url: DESKTOP_ORIGIN + path })
      return answered
    },
    close() {
      answer(null)
      for (const removeListener of removeListeners) removeListener()
      files.delete(path)
      browser.trySend('Target.closeTarget', { targetId: page.targetId })
    },
  }
}
