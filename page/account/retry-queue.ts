import { readLocal, removeLocal, writeLocal } from '../kernel/local-storage'
import { state } from '../kernel/state'
import { addAccountHooks } from './lifecycle'
import type { User } from './user'

/**
 * Returns a function that takes tasks which have to succeed sooner or later, such as deletions at the service. Each is stored on
 * this device for its account, and retried until it succeeds.
 */
export const newRetryQueue = (name: string, perform: (task: string) => Promise<unknown>) => {
  const keyOf = ({ userId }: User) => `${name}:${userId}`
  const storedTasks = (user: User): string[] => JSON.parse(readLocal(keyOf(user)) ?? '[]')
  const store = (user: User, tasks: string[]) => {
    if (tasks.length) writeLocal(keyOf(user), JSON.stringify(tasks))
    else removeLocal(keyOf(user))
  }

  // Failed tasks are retried when the network is back, or at the next start.
  const warn = (error: Error) => console.warn(`[Velmora] ${name}:`, error.message)

  /** The account whose tasks are running. */
  let busy: User | null = null

  const run = async () => {
    const user = state.currentUser
    if (!user || busy === user) return
    busy = user
    const tried = new Set<string>()
    const next = () => storedTasks(user).find(task => !tried.has(task))
    for (let task = next(); task && state.currentUser === user; task = next()) {
      tried.add(task)
      try {
        await perform(task)
        const finished = task
        store(
          user,
          storedTasks(user).filter(other => other !== finished),
        )
      } catch (error) {
        warn(error as Error)
      }
    }
    if (busy === user) busy = null
  }
  addAccountHooks({ name, order: 50, shown: run })
  addEventListener('online', run)

  /** Stores a task for an account, and runs it if that account is signed in. */
  return (task: string, user = state.currentUser) => {
    if (!user) return
    store(user, [...new Set([...storedTasks(user), task])])
    if (storedTasks(user).includes(task)) void run()
    // The device is full and couldn't store the task: try it once.
    else if (user === state.currentUser) void perform(task).catch(warn)
  }
}
