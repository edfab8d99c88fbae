import * as v from 'valibot'

/** A text of a request as it is. */
export const exactText = (longest: number) => v.pipe(v.string(), v.maxLength(longest))

/**
 * What people type into a field of a request, with the ends trimmed. It stands apart from `text.ts`, of which the page would
 * load it too.
 */
export const trimmedText = (longest: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(longest, 'Um dos textos é longo demais.'))

/** The print of the state that a save was made from. */
export const From = { from: v.optional(trimmedText(20)) }
