import { fbAuthAvailable, initFirebase } from './firebase'
import { loginSuccess, setSession } from './session'
import { fbLoadProfile, fbToAppUser } from './user'

/** The code of the room whose link opened this page, or ''. */
export const linkedRoomCode = new URLSearchParams(location.search).get('coop')?.trim().toUpperCase() ?? ''

/**
 * Handles a room's link where nobody was signed in: leads to the guests' entry, which comes back here after signing them in.
 * Returns false if there is no such link, or if the hosted client is missing.
 */
export const enterByRoomLink = async (): Promise<boolean> => {
  const client = linkedRoomCode && fbAuthAvailable() ? await initFirebase() : null
  if (!client) return false
  await client.auth.authStateReady()
  const identity = client.auth.currentUser
  if (identity) {
    await setSession(fbToAppUser(identity, await fbLoadProfile(identity.uid)))
    await loginSuccess()
  } else location.replace(`/coop-guest.html?room=${encodeURIComponent(linkedRoomCode)}`)
  return true
}
