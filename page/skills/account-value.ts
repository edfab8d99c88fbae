import type { DatabaseReference } from 'firebase/database'
import { parsed } from '../../common/json'
import { type Hosted, initFirebase } from '../account/hosted'
import { onAccount } from '../account/lifetime'
import type { User } from '../account/user'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import { accountState, type State, state } from '../kernel/state'

interface Options<Value, Change> {
  /** The path in the live database, below the account's own. */
  path: string
  /** The key in local storage, to which the account's id is added. */
  key: string
  /** Makes a valid value from whatever was stored; from null, the initial value. */
  read(stored: unknown): Value
  /** Applies a change. Doing so twice must have the same result, since a change is sent again if the response got lost. */
  apply(value: Value, change: Change): Value
}

/** A change that the cloud hasn't confirmed yet. Only these take precedence over the cloud's copy. */
interface Step<Change> {
  id: string
  change: Change
}

/** The state of a value while an account is signed in. `copy` and `waiting` are keys in local storage. */
interface Session<Change> {
  copy: string
  waiting: string
  unsent: Step<Change>[]
  cloud?: { live: Hosted['live']; place: DatabaseReference }
  /** Set once the cloud's copy has been read. Nothing is written before. */
  isRead?: boolean
  isBusy?: boolean
  ended?: boolean
  stop?: () => void
}

/**
 * Creates a field of `state` that is the same on all devices of the account. Returns the function that changes it: here at once,
 * and in the cloud as soon as that can be reached, where the change is applied to the value of that moment.
 */
export const accountValue = <Field extends keyof State, Change>(
  field: Field,
  { path, key, read, apply }: Options<State[Field], Change>,
) => {
  accountState(() => ({ [field]: read(null) }) as unknown as Partial<State>)
  let session: Session<Change> | null = null

  const steps = ({ waiting }: Session<Change>) => (parsed(kept(waiting)) ?? []) as Step<Change>[]

  const show = (value: State[Field]) => {
    state[field] = value
    redraw()
  }

  /** Shows the cloud's value, with the unsent changes applied to it. */
  const take = (mine: Session<Change>, found: unknown) => {
    show(mine.unsent.reduce((value, { change }) => apply(value, change), read(found)))
    keep(mine.copy, JSON.stringify(state[field]))
  }

  const send = async (mine: Session<Change>) => {
    if (!mine.cloud || mine.isBusy) return
    const { live, place } = mine.cloud
    mine.isBusy = true
    try {
      if (!mine.isRead) {
        const found = await live.get(place)
        if (mine.ended) return
        mine.isRead = true
        take(mine, found.val())
      }
      while (mine.unsent.length) {
        const [{ id, change }] = mine.unsent
        const changed = (found: unknown) => (mine.ended ? undefined : apply(read(found), change))
        const { snapshot } = await live.runTransaction(place, changed, { applyLocally: false })
        if (mine.ended) return
        mine.unsent = mine.unsent.filter(step => step.id !== id)
        keep(mine.waiting, JSON.stringify(steps(mine).filter(step => step.id !== id)))
        take(mine, snapshot.val())
      }
    } catch (error) {
      // The change stays on this device until the next connection or change.
      if (!mine.ended) console.warn(`[Velmora] ${path} não sincronizado agora:`, (error as Error).message)
    } finally {
      mine.isBusy = false
    }
  }

  /** Shows this device's copy of the value. */
  const open = ({ userId }: User) => {
    end()
    const mine: Session<Change> = { copy: `${key}-${userId}`, waiting: `${key}-unsent-${userId}`, unsent: [] }
    mine.unsent = steps(mine)
    session = mine
    show(read(parsed(kept(mine.copy))))
    return mine
  }

  const begin = async (user: User) => {
    const mine = open(user)
    const hosted = typeof user.userId === 'string' ? await initFirebase() : null
    if (!hosted || mine.ended) return
    const { live, db } = hosted
    mine.cloud = { live, place: live.ref(db, `users/${user.userId}/${path}`) }
    mine.stop = live.onValue(live.ref(db, '.info/connected'), connected => void (connected.val() && send(mine)))
  }

  const end = () => {
    if (!session) return
    session.ended = true
    session.stop?.()
    session = null
  }

  // Loads before the threads, so that the value is there for the first prompt.
  onAccount({ name: path, order: 20, recall: user => void open(user), begin: user => void begin(user), end })

  // Another window has changed the value, and may close before it has sent the change.
  globalThis.addEventListener?.('storage', ({ key }) => {
    if (session && key === session.waiting) session.unsent = steps(session)
    if (session && key === session.copy) show(read(parsed(kept(key))))
  })

  return (change: Change) => {
    const mine = session
    if (!mine) return
    show(apply(state[field], change))
    keep(mine.copy, JSON.stringify(state[field]))
    // An account that only exists on this device has no copy in the cloud.
    if (typeof state.currentUser?.userId !== 'string') return
    const step = { id: Math.random().toString(36).slice(2), change }
    mine.unsent.push(step)
    keep(mine.waiting, JSON.stringify([...steps(mine), step]))
    void send(mine)
  }
}
