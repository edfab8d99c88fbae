import type { Client, Login, Token } from './login'
import type { OwnServer } from './servers'

/** How a server lets the account in. */
export interface Key extends Token {
  /** With what it is renewed; absent for a key that was pasted or came from another device. */
  from?: Pick<Login, 'provider' | 'client'>
  /** Another device got it, and keeps it good: of two the one in the account's copy is newer. */
  isLent?: boolean
  /** The server took it no more, so one that another device has is better. */
  refused?: boolean
}

/** What a device keeps of an account's tool servers. Keys stand under the server's exact address: others get none. */
export interface Kept {
  servers: OwnServer[]
  keys: Record<string, Key>
  /** How providers know this program, by issuer and server. */
  clients: Record<string, Client>
  /** Those whose window is still open, by their state. An answer counts once. */
  logins: Record<string, Login & { isUsed?: boolean }>
}

export const nothingKept = (): Kept => ({ servers: [], keys: {}, clients: {}, logins: {} })

/** Where an account's things are kept, and the way to those who sign it in. */
export interface Keeper {
  fetch: typeof fetch
  /** Lets `work` read and change what is kept, and gives what it answers. Null when the account has signed out meanwhile. */
  keep<Result>(work: (kept: Kept) => Result): Promise<Result | null>
  /** Work on the same thing runs one after the other, in whichever window it begins. */
  inTurn<Result>(what: string, work: () => Promise<Result>): Promise<Result>
}
