import { forget, keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'
import { onAccount } from './lifetime'
import type { User } from './user'

/**
 * What has to be done sooner or later, such as what the service has to forget. Each errand stays noted on this device, for the
 * account that it is of, until it is done.
 */
export const newErrands = (name: string, carryOut: (errand: string) => Promise<unknown>) => {
  const keyOf = ({ userId }: User) => `${name}:${userId}`
  const noted = (user: User): string[] => JSON.parse(kept(keyOf(user)) ?? '[]')
  const note = (user: User, errands: string[]) => {
    if (errands.length) keep(keyOf(user), JSON.stringify(errands))
    else forget(keyOf(user))
  }

  // The next connection, or the next start, tries again.
  const warn = (error: Error) => console.warn(`[Velmora] ${name}:`, error.message)

  /** Who has a round under way. */
  let busy: User | null = null

  const run = async () => {
    const user = state.currentUser
    if (!user || busy === user) return
    busy = user
    const tried = new Set<string>()
    const next = () => noted(user).find(errand => !tried.has(errand))
    for (let errand = next(); errand && state.currentUser === user; errand = next()) {
      tried.add(errand)
      try {
        await carryOut(errand)
        const done = errand
        note(
          user,
          noted(user).filter(one => one !== done),
        )
      } catch (error) {
        warn(error as Error)
      }
    }
    if (busy === user) busy = null
  }
  onAccount({ name, order: 50, shown: run })
  addEventListener('online', run)

  /** Notes an errand, of whoever is signed in unless it is another one's, and sets out. */
  return (errand: string, user = state.currentUser) => {
    if (!user) return
    note(user, [...new Set([...noted(user), errand])])
    if (noted(user).includes(errand)) void run()
    // A full device takes no notes.
    else if (user === state.currentUser) void carryOut(errand).catch(warn)
  }
}
