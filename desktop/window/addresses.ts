import { DESKTOP_ORIGIN } from '../../common/desktop'
import type { Browser } from './browser'
import type { Files } from './files'

interface Paused {
  requestId: string
  request: { url: string }
  frameId: string
  resourceType: string
}

/**
 * Answers for the program's own address with its files, and keeps everything else out of its window: a link, a script or a
 * dropped file can't put another page in the place of the one that reaches this computer. `leave` gets such addresses.
 */
export const guardAddresses = async (browser: Browser, files: Files, leave: (address: string) => void) => {
  const { main, trySend } = browser
  const refuse = ({ requestId, request, frameId }: Paused) => {
    leave(request.url)
    // Any other reason would put an error in the page's place.
    trySend('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    browser.closeForeign(frameId)
  }
  browser.on<Paused>('Fetch.requestPaused', paused => {
    const { requestId, request, frameId, resourceType } = paused
    const { origin, pathname } = new URL(request.url)
    const isOwn = origin === DESKTOP_ORIGIN
    const isElsewhere = frameId === main.targetId && !(isOwn && pathname === '/')
    if (resourceType === 'Document' && (isElsewhere || browser.isForeign(frameId))) return refuse(paused)
    if (!isOwn) return trySend('Fetch.continueRequest', { requestId })
    const file = files.get(pathname === '/' ? '/index.html' : pathname)
    const responseHeaders = Object.entries(file?.headers ?? {}).map(([name, value]) => ({ name, value }))
    const responseCode = file ? 200 : 404
    trySend('Fetch.fulfillRequest', { requestId, responseCode, responseHeaders, body: file?.body.toString('base64') })
  })
  // For the whole browser. In one window's session it would miss new windows and service workers, and whoever listens at
  // port 80 of this machine could answer those as the program.
  const patterns = [{ urlPattern: `${DESKTOP_ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }]
  await browser.send('Fetch.enable', { patterns })

  const load = () => main.trySend('Page.navigate', { url: `${DESKTOP_ORIGIN}/` })
  main.on<{ frame: { id: string; url: string } }>('Page.frameNavigated', ({ frame }) => {
    // Addresses such as about:blank load nothing that could be refused.
    if (frame.id === main.targetId && !frame.url.startsWith(`${DESKTOP_ORIGIN}/`)) load()
  })
  main.on('Inspector.targetCrashed', load)
  return load
}
