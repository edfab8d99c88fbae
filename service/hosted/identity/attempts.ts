import { type Network, networksOf } from '../../caller'
import type { QueuedCaller } from './queue'

/**
 * How many tries there are in a row, and after how many milliseconds one is restored. A wide network has `size` times as many.
 *
 * Somebody who guesses from one address reaches `guesser` long before `account`, and so only locks themselves out. Many
 * addresses together can use up `account`, but this doesn't affect the places where its owner signed in before.
 */
const limits = {
  /** Wrong passwords for one account, from one place. */
  guesser: { tries: 10, each: 60_000 },
  /** Wrong passwords for one account, from all places where it wasn't signed in before. */
  account: { tries: 50, each: 30_000 },
  /** Wrong passwords for any accounts, and changes of credentials, from one network. */
  address: { tries: 100, each: 20_000 },
  /** Sign-ups from one network. Accounts whose invitation was accepted give their try back. */
  newcomer: { tries: 100, each: 20_000 },
}

/**
 * Records kept at most; the longest untouched go first. They are in memory, since no other copy of the service runs beside
 * the embedded identity.
 */
const maxRecords = 100_000

/** Where a request comes from. */
export interface CallerPlace {
  address: string
  /** The mark of a device where the same account was signed in before. */
  device?: string
}

type Key = [limit: keyof typeof limits, of: Network]

const asNetwork = (name: string): Network => ({ name, size: 1 })

export const openAttempts = (now: () => number, isMember: (uid: string) => boolean = () => false) => {
  /** For each key, when all of its tries will be restored. */
  const restored = new Map<string, number>()
  /** Places where an account has signed in: the account's id by the result of `pairOf`. */
  const trusted = new Map<string, string>()
  /** Accounts that signed up and have no accepted invitation yet, by network. Once they have one, they give their try back. */
  const newcomers = new Map<string, string[]>()

  const keep = <T>(map: Map<string, T>, key: string, value: T) => {
    map.delete(key)
    map.set(key, value)
    if (map.size > maxRecords) map.delete(map.keys().next().value!)
  }

  /** Uses up one try of every key, or of none when one of them has none left. */
  const use = (keys: Key[]) => {
    const at = now()
    const after = keys.map(([limit, { name, size }]) => {
      const { tries, each } = limits[limit]
      const latest = at + tries * each
      const kept = restored.get(`${limit} ${name}`) ?? 0
      // A time after `latest` means that the clock was set back: the count then starts anew.
      const time = (kept > latest ? at : Math.max(at, kept)) + each / size
      return { key: `${limit} ${name}`, time, allowed: time <= latest }
    })
    if (!after.every(({ allowed }) => allowed)) return false
    for (const { key, time } of after) keep(restored, key, time)
    return true
  }

  const giveBack = (limit: keyof typeof limits, { name, size }: Network, times = 1) => {
    const time = restored.get(`${limit} ${name}`)
    if (time) restored.set(`${limit} ${name}`, time - (times * limits[limit].each) / size)
  }

  const ofNetworks = (limit: keyof typeof limits, address: string) =>
    networksOf(address).map((network): Key => [limit, network])

  const pairOf = (email: string, { address, device }: CallerPlace) =>
    `${email} ${device ?? networksOf(address)[0]!.name}`

  return {
    /** To be called before an account's e-mail or password is changed. Returns false if there were too many tries. */
    countRequest: (address: string) => use(ofNetworks('address', address)),

    /** To be called before an account is created. Returns false if there were too many tries. */
    countSignUp(address: string) {
      for (const network of networksOf(address)) {
        const created = newcomers.get(network.name) ?? []
        const outside = created.filter(uid => !isMember(uid))
        giveBack('newcomer', network, created.length - outside.length)
        keep(newcomers, network.name, outside.slice(-limits.newcomer.tries * network.size))
      }
      return use(ofNetworks('newcomer', address))
    },
    signedUp(uid: string, address: string) {
      for (const { name } of networksOf(address)) newcomers.get(name)?.push(uid)
    },

    /** What the queue knows a caller by. Where an account's owner signed in before, the guesses of others don't delay them. */
    queuedCaller(email: string, place: CallerPlace): QueuedCaller {
      const networks = networksOf(place.address)
      // All devices of an account count as one, since it may have any number of them.
      if (place.device) return { isKnown: true, names: [asNetwork(email)] }
      const uid = trusted.get(pairOf(email, place))
      return { isKnown: !!uid && isMember(uid), names: uid ? networks : [...networks, asNetwork(email)] }
    },

    /**
     * To be called right before a password is checked. Returns false if there were too many tries: the password must not be
     * checked then. If this were called earlier, such as before waiting in the queue, colleagues who sign in at once from one
     * address would run out of tries before theirs are given back.
     */
    countSignIn(email: string, place: CallerPlace) {
      const pair = pairOf(email, place)
      const ofPair: Key = ['guesser', asNetwork(pair)]
      if (place.device) return use([ofPair])
      const ofAccount: Key[] = trusted.has(pair) ? [] : [['account', asNetwork(email)]]
      return use([...ofNetworks('address', place.address), ofPair, ...ofAccount])
    },

    /** The password was right: the account's count starts anew, and the address gets its try back. */
    signedIn({ uid, email }: { uid: string; email: string }, place: CallerPlace) {
      const pair = pairOf(email, place)
      restored.delete(`guesser ${pair}`)
      restored.delete(`account ${email}`)
      if (!place.device) for (const network of networksOf(place.address)) giveBack('address', network)
      keep(trusted, pair, uid)
    },
  }
}
