import { newNotice } from '../common/notice'

/** Whose page this is. What an account started ends with it. */
export interface Account {
  /** Null while nobody is signed in. */
  id: string | null
  /** Runs when somebody else is signed in, or nobody any more: not when the same person comes back. */
  onChange(listen: (id: string | null) => void): void
}

/** The page says who is signed in, with every start of its own. */
export const newAccount = () => {
  const changes = newNotice<[string | null]>()
  const account: Account = { id: null, onChange: changes.on }
  const set = (id: string | null) => {
    if (id === account.id) return
    account.id = id
    changes.tell(id)
  }
  return { account, set }
}
