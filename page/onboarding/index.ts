import { fbAuthAvailable } from '../account/hosted'
import { onAccount } from '../account/lifetime'
import { saveProfile } from '../account/profile'
import { edition } from '../account/settings'
import { fbLoadProfile, type User } from '../account/user'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** People see their threads before the tour begins. */
const LOOK_AROUND = 800

/** What they type would go on into the tour's buttons. It comes with their next start. */
const isWriting = () => !!(document.activeElement as HTMLTextAreaElement | null)?.value

/**
 * Decides what a person sees on arrival: a new account the wizard, and whoever hasn't had it the tour. The profile is
 * read again for this: another device may have been faster, and while it can't be read nobody is asked anything twice.
 */
const welcome = async (user: User) => {
  if (user.guest || (user.onboarded && user.toured)) return
  const profile = fbAuthAvailable() ? await fbLoadProfile(String(user.userId)) : user
  if (!profile || state.currentUser !== user) return
  user.onboarded = !!profile.onboarded
  user.toured = !!profile.toured
  // Who has installed the desktop edition knows what it is for.
  if (edition.isDesktop)
    return saveProfile(user, { onboarded: true, toured: true, touredAt: profile.touredAt ?? Date.now() })
  if (!user.onboarded && !state.threads.length) return (await import('./wizard')).openWizard()
  // The account is older than the wizard.
  if (!user.onboarded) await saveProfile(user, { onboarded: true })
  if (user.toured) return
  const { startTour } = await import('./tour')
  // It leads through the whole program, and nobody out of the room that they were invited to.
  await services.coop?.outside()
  setTimeout(() => state.currentUser === user && !user.toured && !isWriting() && startTour(), LOOK_AROUND)
}

onAccount({ name: 'onboarding', order: 60, shown: welcome })
