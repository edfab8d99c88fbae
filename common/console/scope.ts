import * as v from 'valibot'

/** An organisation, an account or another record by its id. */
export const Id = v.pipe(v.string(), v.minLength(1), v.maxLength(128))

/** Which organisation is meant. Who runs one leaves it out: it is always theirs. */
export const Scope = { orgId: v.optional(Id) }

/** What a SuperAdmin runs, where others name their organisation. */
export const PLATFORM = 'platform'

export const Email = v.pipe(
  v.string(),
  v.trim(),
  v.toLowerCase(),
  v.maxLength(254),
  v.regex(/^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/, 'Digite um e-mail completo.'),
)

/**
 * Somebody who is named by their address. `isSure`: whoever names them knows that the account is theirs. An older page, which
 * would take the question for a success, doesn't say it and is refused.
 */
export const Named = { email: Email, isSure: v.boolean() }

/** Nothing confirms that the address is of whoever has the account: nothing was changed, and only people can tell. */
export interface MaybeUnsure {
  unsure?: true
}
