import { createHash, randomUUID } from 'node:crypto'
import type { Context } from 'hono'
import { deleteCookie, getCookie, getSignedCookie, setSignedCookie } from 'hono/cookie'

/** Lifetime of the cookies in seconds, the longest that browsers allow. */
const KEPT = 400 * 86_400

/** Most marks in one browser, since proxies limit the size of a request's headers. */
const MOST = 20

const NAME = 'known-'

/** People share browsers: each account has a mark of its own there. */
const nameOf = (email: string) => `${NAME}${createHash('sha256').update(email).digest('hex').slice(0, 32)}`

/**
 * Marks a browser by a signed cookie when an account signs in there. The mark gives no access: it only keeps the guesses of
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
        maxAge: KEPT,
        httpOnly: true,
        sameSite: 'Strict',
      } as const
      const marks = Object.keys(getCookie(c)).filter(name => name.startsWith(NAME))
      // Browsers send the oldest first.
      for (const name of marks.slice(0, 1 - MOST)) deleteCookie(c, name, options)
      await setSignedCookie(c, nameOf(email), `${randomUUID()} ${nameOf(email)}`, secret, options)
    },
  }
}
