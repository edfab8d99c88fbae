import type { DatabaseReference } from 'firebase/database'
import { parsed } from '../../common/json'
import { type Hosted, initFirebase } from '../account/hosted'
import { onAccount } from '../account/lifetime'
import type { User } from '../account/user'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import { accountState, type State, state } from '../kernel/state'

interface Options<Value, Change> {
  /** Its place below the account's in the live database. */
  path: string
  /** Its name on this device, where the account's id stands behind it. */
  key: string
  /** Makes something whole of what was stored; of nothing, what everybody begins with. */
  read(stored: unknown): Value
  /** What a change makes of a value. Twice is the same as once, since an answer may be lost on its way. */
  apply(value: Value, change: Change): Value
}

/** A change that the cloud hasn't confirmed. Only such a change stands against the account's copy. */
interface Step<Change> {
  id: string
  change: Change
}

/** One account's time with a value. */
interface Session<Change> {
  copy: string
  waiting: string
  unsent: Step<Change>[]
  cloud?: { live: Hosted['live']; place: DatabaseReference }
  /** The account's copy has been read: nothing is written before. */
  isRead?: boolean
  isBusy?: boolean
  ended?: boolean
  stop?: () => void
}

/**
 * A value that belongs to the account and is the same on all its devices. It stands in `state`, and answers what changes it:
 * here at once, and in the cloud when that can be reached, on whatever stands there by then.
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

  /** Takes over what the cloud has, with everything that is yet to get there. */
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
      // It waits on this device for the next connection or change.
      if (!mine.ended) console.warn(`[Velmora] ${path} não sincronizado agora:`, (error as Error).message)
    } finally {
      mine.isBusy = false
    }
  }

  /** Shows what this device has of the account's. */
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

  // Asked for before the threads are, so that a first prompt finds it here.
  onAccount({ name: path, order: 20, recall: user => void open(user), begin: user => void begin(user), end })

  // Another window of this account changed it, and may close before it has sent that.
  globalThis.addEventListener?.('storage', ({ key }) => {
    if (session && key === session.waiting) session.unsent = steps(session)
    if (session && key === session.copy) show(read(parsed(kept(key))))
  })

  return (change: Change) => {
    const mine = session
    if (!mine) return
    show(apply(state[field], change))
    keep(mine.copy, JSON.stringify(state[field]))
    // An account of this device alone has no other copy.
    if (typeof state.currentUser?.userId !== 'string') return
    const step = { id: Math.random().toString(36).slice(2), change }
    mine.unsent.push(step)
    keep(mine.waiting, JSON.stringify([...steps(mine), step]))
    void send(mine)
  }
}
