import { type Network, networksOf } from '../../caller'
import type { Asker } from './queue'

/**
 * How many tries somebody has in a row, and after how many milliseconds one of them comes back. A wide network has as many
 * more as it may.
 *
 * A guesser at one address runs into `guesser` long before `account` is used up, so he locks only himself out. Many
 * addresses together can use up `account`; the places where its owner signed in before don't count towards it and are
 * not held up by it.
 */
const limits = {
  guesser: { tries: 10, each: 60_000 },
  account: { tries: 50, each: 30_000 },
  address: { tries: 100, each: 20_000 },
  newcomer: { tries: 100, each: 20_000 },
}

/**
 * Records kept at most; the longest untouched go first. They are in memory, since no other copy of the service runs beside
 * the embedded identity.
 */
const room = 100_000

/** Where somebody asks from. */
export interface Place {
  address: string
  /** The mark of a device where the same account was signed in before. */
  device?: string
}

type Key = [limit: keyof typeof limits, of: Network]

const one = (name: string): Network => ({ name, size: 1 })

export const openAttempts = (now: () => number, isMember: (uid: string) => boolean = () => false) => {
  /** For each key, when all its tries will be back. */
  const restored = new Map<string, number>()
  /** Pairs of an address and an account that signed in there, by its e-mail and its id. */
  const trusted = new Map<string, string>()
  /** The accounts that each network made, until they are let in: those by invitation don't count. */
  const newcomers = new Map<string, string[]>()

  const keep = <T>(map: Map<string, T>, key: string, value: T) => {
    map.delete(key)
    map.set(key, value)
    if (map.size > room) map.delete(map.keys().next().value!)
  }

  /** Uses up one try of every key, or of none when one of them has none left. */
  const use = (keys: Key[]) => {
    const at = now()
    const after = keys.map(([limit, { name, size }]) => {
      const { tries, each } = limits[limit]
      const latest = at + tries * each
      const kept = restored.get(`${limit} ${name}`) ?? 0
      // Only a clock that was put back makes it later than the latest; the count starts anew.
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

  const pairOf = (email: string, { address, device }: Place) => `${email} ${device ?? networksOf(address)[0]!.name}`

  return {
    /** Before work that anybody may ask for. False: too many, refuse it. */
    ofAddress: (address: string) => use(ofNetworks('address', address)),

    /** Before a new account. */
    ofSignUp(address: string) {
      for (const network of networksOf(address)) {
        const made = newcomers.get(network.name) ?? []
        const outside = made.filter(uid => !isMember(uid))
        giveBack('newcomer', network, made.length - outside.length)
        keep(newcomers, network.name, outside.slice(-limits.newcomer.tries * network.size))
      }
      return use(ofNetworks('newcomer', address))
    },
    signedUp(uid: string, address: string) {
      for (const { name } of networksOf(address)) newcomers.get(name)?.push(uid)
    },

    /** By whom somebody waits for their turn. Where an account's owner signed in before, nobody else's guesses at it hold them up. */
    waitingAs(email: string, place: Place): Asker {
      const networks = networksOf(place.address)
      // One account may have any number of devices.
      if (place.device) return { isKnown: true, names: [one(email)] }
      const uid = trusted.get(pairOf(email, place))
      return { isKnown: !!uid && isMember(uid), names: uid ? networks : [...networks, one(email)] }
    },

    /**
     * Right before a password is looked at. False: too many, refuse it unseen. Of many colleagues who come at once from one
     * address, each so gets the try back before it is missing to the others.
     */
    ofSignIn(email: string, place: Place) {
      const pair = pairOf(email, place)
      const ofPair: Key = ['guesser', one(pair)]
      if (place.device) return use([ofPair])
      const ofAccount: Key[] = trusted.has(pair) ? [] : [['account', one(email)]]
      return use([...ofNetworks('address', place.address), ofPair, ...ofAccount])
    },

    /** The password was right: the account's count starts anew, and the address gets its try back. */
    signedIn({ uid, email }: { uid: string; email: string }, place: Place) {
      const pair = pairOf(email, place)
      restored.delete(`guesser ${pair}`)
      restored.delete(`account ${email}`)
      if (!place.device) for (const network of networksOf(place.address)) giveBack('address', network)
      keep(trusted, pair, uid)
    },
  }
}
