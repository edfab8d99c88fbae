import { fbAuthAvailable, initFirebase } from './hosted'
import { loginSuccess, setSession } from './session'
import { fbLoadProfile, fbToAppUser } from './user'

/** The room whose link opened this page, or an empty text. */
export const invitedTo = new URLSearchParams(location.search).get('coop')?.trim().toUpperCase() ?? ''

/**
 * Where nobody was signed in, a room's link leads to the entry for guests, and back here once the identity knows them.
 * Answers false when there is no such link.
 */
export const comeInvited = async (): Promise<boolean> => {
  const client = invitedTo && fbAuthAvailable() ? await initFirebase() : null
  if (!client) return false
  await client.auth.authStateReady()
  const identity = client.auth.currentUser
  if (identity) {
    await setSession(fbToAppUser(identity, await fbLoadProfile(identity.uid)))
    await loginSuccess()
  } else location.replace(`/coop-guest.html?room=${encodeURIComponent(invitedTo)}`)
  return true
}
