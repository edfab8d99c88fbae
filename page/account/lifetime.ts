import { newTable, type Row } from '../kernel/table'
import type { User } from './user'

/**
 * A part of the page that lives as long as somebody is signed in. In order: 10 what the account may use, 20 its threads on
 * this device, 30 their cloud copy, 40 the replies, 50 whatever stands on these.
 */
interface Tenant extends Row {
  /**
   * Shows what this device knows of whoever was signed in when the page closed, before anybody has asked whether they
   * still are. Answers true when that is something to go on with.
   */
  recall?(user: User): unknown
  /** Runs behind the cover, after those before it have finished. */
  begin?(user: User): unknown
  /** Runs once the page shows. */
  shown?(user: User): unknown
  /** Asks the person, who is about to sign out, whether something that only stands on the page may be lost. */
  mayEnd?(): boolean | Promise<boolean>
  /**
   * Stops what runs, each part once the one after it has stopped, while the account's state still stands. Nothing late may land
   * in the next one's.
   */
  end?(): unknown
}

export const tenants = newTable<Tenant>()

export const onAccount = tenants.add
