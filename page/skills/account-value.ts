import type { DatabaseReference } from 'firebase/database'
import { parseJson } from '../../common/json'
import { type FirebaseClient, initFirebase } from '../account/firebase'
import { addAccountHooks } from '../account/lifecycle'
import type { User } from '../account/user'
import { readLocal, writeLocal } from '../kernel/local-storage'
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
interface UnsentChange<Change> {
  id: string
  change: Change
}

/** The state of a value while an account is signed in. `copyKey` and `unsentKey` are keys in local storage. */
interface Session<Change> {
  copyKey: string
  unsentKey: string
  unsent: UnsentChange<Change>[]
  cloud?: { live: FirebaseClient['live']; place: DatabaseReference }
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

  const storedChanges = ({ unsentKey }: Session<Change>) =>
    (parseJson(readLocal(unsentKey)) ?? []) as UnsentChange<Change>[]

  const show = (value: State[Field]) => {
    state[field] = value
    redraw()
  }

  /** Shows the cloud's value, with the unsent changes applied to it. */
  const showLatest = (session: Session<Change>, stored: unknown) => {
    show(session.unsent.reduce((value, { change }) => apply(value, change), read(stored)))
    writeLocal(session.copyKey, JSON.stringify(state[field]))
  }

  const send = async (session: Session<Change>) => {
    if (!session.cloud || session.isBusy) return
    const { live, place } = session.cloud
    session.isBusy = true
    try {
      if (!session.isRead) {
        const stored = await live.get(place)
        if (session.ended) return
        session.isRead = true
        showLatest(session, stored.val())
      }
      while (session.unsent.length) {
        const [{ id, change }] = session.unsent
        const applyToCloud = (stored: unknown) => (session.ended ? undefined : apply(read(stored), change))
        const { snapshot } = await live.runTransaction(place, applyToCloud, { applyLocally: false })
        if (session.ended) return
        session.unsent = session.unsent.filter(unsentChange => unsentChange.id !== id)
        writeLocal(
          session.unsentKey,
          JSON.stringify(storedChanges(session).filter(unsentChange => unsentChange.id !== id)),
        )
        showLatest(session, snapshot.val())
      }
    } catch (error) {
      // The change stays on this device until the next connection or change.
      if (!session.ended) console.warn(`[Velmora] ${path} não sincronizado agora:`, (error as Error).message)
    } finally {
      session.isBusy = false
    }
  }

  /** Shows this device's copy of the value. */
  const open = ({ userId }: User) => {
    end()
    const opened: Session<Change> = { copyKey: `${key}-${userId}`, unsentKey: `${key}-unsent-${userId}`, unsent: [] }
    opened.unsent = storedChanges(opened)
    session = opened
    show(read(parseJson(readLocal(opened.copyKey))))
    return opened
  }

  const begin = async (user: User) => {
    const opened = open(user)
    const hosted = typeof user.userId === 'string' ? await initFirebase() : null
    if (!hosted || opened.ended) return
    const { live, db } = hosted
    opened.cloud = { live, place: live.ref(db, `users/${user.userId}/${path}`) }
    opened.stop = live.onValue(live.ref(db, '.info/connected'), connected => void (connected.val() && send(opened)))
  }

  const end = () => {
    if (!session) return
    session.ended = true
    session.stop?.()
    session = null
  }

  // Loads before the threads, so that the value is there for the first prompt.
  addAccountHooks({ name: path, order: 20, restore: user => void open(user), begin: user => void begin(user), end })

  // Another window has changed the value, and may close before it has sent the change.
  globalThis.addEventListener?.('storage', ({ key }) => {
    if (session && key === session.unsentKey) session.unsent = storedChanges(session)
    if (session && key === session.copyKey) show(read(parseJson(readLocal(key))))
  })

  return (change: Change) => {
    const active = session
    if (!active) return
    show(apply(state[field], change))
    writeLocal(active.copyKey, JSON.stringify(state[field]))
    // An account that only exists on this device has no copy in the cloud.
    if (typeof state.currentUser?.userId !== 'string') return
    const unsentChange = { id: Math.random().toString(36).slice(2), change }
    active.unsent.push(unsentChange)
    writeLocal(active.unsentKey, JSON.stringify([...storedChanges(active), unsentChange]))
    void send(active)
  }
}
