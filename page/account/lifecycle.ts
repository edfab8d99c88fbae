import { newTable, type Row } from '../kernel/table'
import type { User } from './user'

/**
 * Callbacks of a feature that starts with a sign-in and ends with the sign-out. The orders: 10 what the account may use, 20 its
 * threads on this device, 30 their cloud copy, 40 the models' answers, 50 whatever builds on these.
 */
interface AccountHooks extends Row {
  /**
   * Loads what this device has stored for the last person, before it is known whether they are still signed in. Returns true if
   * that is enough to show the page.
   */
  restore?(user: User): unknown
  /** Runs once the `begin` of all features before this one has finished. After `restore`, the page may be in use already. */
  begin?(user: User): unknown
  /** Runs once the page is visible. */
  shown?(user: User): unknown
  /** Asks a person who wants to sign out whether running work may end with that. False cancels the sign-out. */
  mayEnd?(): boolean | Promise<boolean>
  /**
   * Stops everything at sign-out, in reverse order, before the account's state is cleared. Whatever went on running would write
   * into the state of the next account.
   */
  end?(): unknown
}

export const accountHooks = newTable<AccountHooks>()

export const addAccountHooks = accountHooks.add
