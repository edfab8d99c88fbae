import * as v from 'valibot'

export const Id = v.pipe(v.string(), v.minLength(1), v.maxLength(128))

/** The organisation that a request is about. Its own admin can leave it out. */
export const Scope = { orgId: v.optional(Id) }

/**
 * What a SuperAdmin administers, in the query parameter `place` of each change. For an organisation's admin it is the id of their
 * organisation.
 */
export const PLATFORM = 'platform'

export const Email = v.pipe(
  v.string(),
  v.trim(),
  v.toLowerCase(),
  v.maxLength(254),
  v.regex(/^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/, 'Digite um e-mail completo.'),
)

/**
 * A person who is to become an admin, named by e-mail. `isSure`: the admin who names them has confirmed that the account is
 * really theirs. It is required, since older pages don't know the answer `unsure` and would take it for a success.
 */
export const NewAdmin = { email: Email, isSure: v.boolean() }

/** `unsure`: nothing proves whose the e-mail is, so nothing was changed. The admin has to confirm it. */
export interface EmailCheck {
  unsure?: true
}
