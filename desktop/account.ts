import { newEvent } from '../common/event'

/** Who is signed in on the page. What an account has started on this computer ends when it signs out. */
export interface Account {
  /** Null while nobody is signed in. */
  id: string | null
  /** Runs when the account changes or signs out, but not when a reloaded page reports the same one again. */
  onChange(listen: (id: string | null) => void): void
}

/** Creates the account, with the function by which the page reports each sign-in and sign-out. */
export const newAccount = () => {
  const changes = newEvent<[string | null]>()
  const account: Account = { id: null, onChange: changes.on }
  const set = (id: string | null) => {
    if (id === account.id) return
    account.id = id
    changes.tell(id)
  }
  return { account, set }
}
