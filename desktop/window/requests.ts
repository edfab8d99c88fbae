import { DESKTOP_ORIGIN } from '../../common/desktop'
import type { Browser } from './browser'
import type { PageFiles } from './page-files'

interface PausedRequest {
  requestId: string
  request: { url: string }
  frameId: string
  resourceType: string
}

/**
 * Serves the built page at the program's own address, and keeps all others out of its window: no link, script or dropped file can
 * open a page there that would then reach this computer. `openOutside` gets the refused addresses.
 */
export const interceptRequests = async (browser: Browser, files: PageFiles, openOutside: (address: string) => void) => {
  const { main, trySend } = browser
  const refuse = ({ requestId, request, frameId }: PausedRequest) => {
    openOutside(request.url)
    // With any other reason, the browser would show an error page.
    trySend('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    browser.closePopup(frameId)
  }
  browser.on<PausedRequest>('Fetch.requestPaused', paused => {
    const { requestId, request, frameId, resourceType } = paused
    const { origin, pathname } = new URL(request.url)
    const isOwn = origin === DESKTOP_ORIGIN
    const isElsewhere = frameId === main.targetId && !(isOwn && pathname === '/')
    if (resourceType === 'Document' && (isElsewhere || browser.isPopup(frameId))) return refuse(paused)
    if (!isOwn) return trySend('Fetch.continueRequest', { requestId })
    const file = files.get(pathname === '/' ? '/index.html' : pathname)
    const responseHeaders = Object.entries(file?.headers ?? {}).map(([name, value]) => ({ name, value }))
    const responseCode = file ? 200 : 404
    trySend('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body: file?.body.toString('base64') })
  })
  // For the whole browser: the session of one window misses new windows and service workers, and another program on port 80 of
  // this machine could answer their requests in the name of this one.
  const patterns = [{ urlPattern: `${DESKTOP_ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }]
  await browser.send('Fetch.enable', { patterns })

  const load = () => main.trySend('Page.navigate', { url: `${DESKTOP_ORIGIN}/` })
  main.on<{ frame: { id: string; url: string } }>('Page.frameNavigated', ({ frame }) => {
    // Addresses such as about:blank send no request that could be refused.
    if (frame.id === main.targetId && !frame.url.startsWith(`${DESKTOP_ORIGIN}/`)) load()
  })
  main.on('Inspector.targetCrashed', load)
  return load
}
