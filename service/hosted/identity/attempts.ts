import { networkOf } from '../../caller'

/**
 * How many tries somebody has in a row, and after how many milliseconds one of them comes back.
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

export const openAttempts = (now: () => number, isMember: (uid: string) => boolean = () => false) => {
  /** For each key, when all its tries will be back. */
  const restored = new Map<string, number>()
  /** Pairs of account and address that signed in. */
  const trusted = new Map<string, true>()
  /** The accounts that each network made, until they are let in: those by invitation don't count. */
  const newcomers = new Map<string, string[]>()

  const keep = <T>(map: Map<string, T>, key: string, value: T) => {
    map.delete(key)
    map.set(key, value)
    if (map.size > room) map.delete(map.keys().next().value!)
  }

  /** Uses up one try of every key, or of none when one of them has none left. */
  const use = (keys: [limit: keyof typeof limits, key: string][]) => {
    const at = now()
    const after = keys.map(([limit, key]) => {
      const { tries, each } = limits[limit]
      const latest = at + tries * each
      const kept = restored.get(`${limit} ${key}`) ?? 0
      // Only a clock that was put back makes it later than the latest; the count starts anew.
      const time = (kept > latest ? at : Math.max(at, kept)) + each
      return { key: `${limit} ${key}`, time, allowed: time <= latest }
    })
    if (!after.every(({ allowed }) => allowed)) return false
    for (const { key, time } of after) keep(restored, key, time)
    return true
  }

  const giveBack = (limit: keyof typeof limits, key: string) => {
    const time = restored.get(`${limit} ${key}`)
    if (time) restored.set(`${limit} ${key}`, time - limits[limit].each)
  }

  return {
    /** Before work that anybody may ask for. False: too many, refuse it. */
    ofAddress: (address: string) => use([['address', networkOf(address)]]),

    /** Before a new account. */
    ofSignUp: (address: string) => {
      const network = networkOf(address)
      const made = newcomers.get(network) ?? []
      const outside = made.filter(uid => !isMember(uid))
      for (let letIn = made.length - outside.length; letIn > 0; letIn--) giveBack('newcomer', network)
      keep(newcomers, network, outside.slice(-limits.newcomer.tries))
      return use([['newcomer', network]])
    },
    signedUp: (uid: string, address: string) => newcomers.get(networkOf(address))?.push(uid),

    /** By whom somebody waits for their turn. Where an account's owner signed in before, nobody else's guesses at it hold them up. */
    waitingWith: (email: string, address: string) => {
      const network = networkOf(address)
      return trusted.has(`${email} ${network}`) ? [network] : [network, email]
    },

    /**
     * Right before a password is looked at. False: too many, refuse it unseen. Of many colleagues who come at once from one
     * address, each so gets the try back before it is missing to the others.
     */
    ofSignIn: (email: string, address: string) => {
      const network = networkOf(address)
      const pair = `${email} ${network}`
      return use([
        ['address', network],
        ['guesser', pair],
        ...(trusted.has(pair) ? [] : [['account', email] as ['account', string]]),
      ])
    },

    /** The password was right: the account's count starts anew, and the address gets its try back. */
    signedIn: (email: string, address: string) => {
      const network = networkOf(address)
      const pair = `${email} ${network}`
      restored.delete(`guesser ${pair}`)
      restored.delete(`account ${email}`)
      giveBack('address', network)
      keep(trusted, pair, true)
    },
  }
}
