import { forget, keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'
import { onAccount } from './lifetime'
import type { User } from './user'

/**
 * Returns a function that takes tasks which have to succeed sooner or later, such as deletions at the service. Each is stored on
 * this device for its account, and retried until it succeeds.
 */
export const newErrands = (name: string, carryOut: (errand: string) => Promise<unknown>) => {
  const keyOf = ({ userId }: User) => `${name}:${userId}`
  const noted = (user: User): string[] => JSON.parse(kept(keyOf(user)) ?? '[]')
  const note = (user: User, errands: string[]) => {
    if (errands.length) keep(keyOf(user), JSON.stringify(errands))
    else forget(keyOf(user))
  }

  // Failed errands are retried when the network is back, or at the next start.
  const warn = (error: Error) => console.warn(`[Velmora] ${name}:`, error.message)

  /** Whose errands are being carried out. */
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

  /** Stores an errand for an account, and starts on it if that is the one signed in. */
  return (errand: string, user = state.currentUser) => {
    if (!user) return
    note(user, [...new Set([...noted(user), errand])])
    if (noted(user).includes(errand)) void run()
    // The device is full and couldn't store the errand: try it once.
    else if (user === state.currentUser) void carryOut(errand).catch(warn)
  }
}
