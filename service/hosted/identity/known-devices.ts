import { createHash, randomUUID } from 'node:crypto'
import type { Context } from 'hono'
import { deleteCookie, getCookie, getSignedCookie, setSignedCookie } from 'hono/cookie'

/** Lifetime of the cookies in seconds, the longest that browsers allow. */
const COOKIE_SECONDS = 400 * 86_400

/** Most marks in one browser, since proxies limit the size of a request's headers. */
const MAX_COOKIES = 20

const COOKIE_PREFIX = 'known-'

/** People share browsers: each account has a mark of its own there. */
const nameOf = (email: string) => `${COOKIE_PREFIX}${createHash('sha256').update(email).digest('hex').slice(0, 32)}`

/**
 * Marks a browser by a signed cookie once an account is signed in there. The mark gives no access: it only keeps the guesses of
 * strangers from delaying or locking out that account in this browser.
 */
export const openKnownDevices = (secret: string) => {
  const find = async (c: Context, email: string) => {
    const mark = (await getSignedCookie(c, secret, nameOf(email))) || ''
    return mark.endsWith(nameOf(email)) ? mark : undefined
  }
  return {
    find,
    async mark(c: Context, email: string) {
      if (await find(c, email)) return
      const options = {
        path: '/identitytoolkit.googleapis.com',
        maxAge: COOKIE_SECONDS,
        httpOnly: true,
        sameSite: 'Strict',
      } as const
      const marks = Object.keys(getCookie(c)).filter(name => name.startsWith(COOKIE_PREFIX))
      // Browsers send the oldest first.
      for (const name of marks.slice(0, 1 - MAX_COOKIES)) deleteCookie(c, name, options)
      await setSignedCookie(c, nameOf(email), `${randomUUID()} ${nameOf(email)}`, secret, options)
    },
  }
}
