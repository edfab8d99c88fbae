import { fbAuthAvailable } from '../account/firebase'
import { addAccountHooks } from '../account/lifecycle'
import { saveProfile } from '../account/profile'
import { setSession } from '../account/session'
import { edition } from '../account/settings'
import { fbLoadProfile, fbToAppUser, type User } from '../account/user'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** How long people see their threads before the tour begins, in ms. */
const TOUR_DELAY_MS = 800

/** Whether the person is writing. The tour then waits for the next start, since the next key would press one of its buttons. */
const isWriting = () => !!(document.activeElement as HTMLTextAreaElement | null)?.value

/**
 * Shows the wizard to new accounts, and the tour to people who haven't seen it. First reads the profile again, as both may have
 * been shown on another device. If that fails, it shows neither.
 */
const welcome = async (user: User) => {
  if (user.guest || (user.onboarded && user.toured)) return
  const profile = fbAuthAvailable() ? await fbLoadProfile(String(user.userId)) : user
  if (!profile || state.currentUser !== user) return
  // On a slow line, the sign-in may have ended without the profile: without the person's name, language and context, too.
  const { email, name: displayName } = user
  if (fbAuthAvailable()) await setSession(fbToAppUser({ uid: String(user.userId), email, displayName }, profile))
  // People who have installed the desktop program know what it is for.
  if (edition.isDesktop)
    return saveProfile(user, { onboarded: true, toured: true, touredAt: profile.touredAt ?? Date.now() })
  if (!user.onboarded && !state.threads.length) return (await import('./wizard')).openWizard()
  // An account that has threads is older than the wizard.
  if (!user.onboarded) await saveProfile(user, { onboarded: true })
  if (user.toured) return
  const { startTour } = await import('./tour')
  // The tour leads through the whole program, so it waits until the person has left the room that they were invited to.
  await services.coop?.untilNoSession()
  setTimeout(() => state.currentUser === user && !user.toured && !isWriting() && startTour(), TOUR_DELAY_MS)
}

addAccountHooks({ name: 'onboarding', order: 60, shown: welcome })
