import { findBrowser, hasScreen, launch, openAddress } from './browser'

/** Shows the page: in a window of its own where a browser can, else in the default browser; not without a display. */
export const openWindow = (url: string) => {
  if (!hasScreen()) return
  const browser = findBrowser()
  // Who can't be shown a window still has the printed address.
  if (browser) launch([browser, `--app=${url}`])
  else openAddress(url)
}
