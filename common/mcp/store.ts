import type { Client, Login, Token } from './login'
import type { OwnServer } from './servers'

/** The key to a tool server. */
export interface Key extends Token {
  /** What is needed to renew the key. Absent if it was pasted or comes from another device. */
  from?: Pick<Login, 'provider' | 'client'>
  /** Whether another device signed in and renews the key. The one in the account's copy may then be newer. */
  isLent?: boolean
  /** Whether the server has refused the key. Another device may have a newer one. */
  refused?: boolean
}

/** What a device stores about an account's tool servers. Each key belongs to the exact URL of a server. */
export interface McpData {
  servers: OwnServer[]
  keys: Record<string, Key>
  /** The program's registrations at sign-in providers, by issuer and server. */
  clients: Record<string, Client>
  /** Sign-ins that have begun, by their `state`. Each takes one answer. */
  logins: Record<string, Login & { isUsed?: boolean }>
}

export const emptyMcpData = (): McpData => ({ servers: [], keys: {}, clients: {}, logins: {} })

/** Access to the stored data of the account that is signed in. */
export interface McpStore {
  fetch: typeof fetch
  /** Lets `work` read and change the data, and resolves to its result. Null if the account has signed out meanwhile. */
  withData<Result>(work: (kept: McpData) => Result): Promise<Result | null>
  /** Runs work with the same name one after the other, across all windows. */
  runLocked<Result>(what: string, work: () => Promise<Result>): Promise<Result>
}
