import * as v from 'valibot'

/** A text that is taken unchanged. */
export const exactText = (longest: number) => v.pipe(v.string(), v.maxLength(longest))

/** A text that people type: its ends are trimmed. Not in `text.ts`, since the page would then load valibot with that. */
export const trimmedText = (longest: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(longest, 'Um dos textos é longo demais.'))

/** For saving only if nobody else has saved meanwhile: the `printOf` the record that the person edited. */
export const From = { from: v.optional(trimmedText(20)) }
