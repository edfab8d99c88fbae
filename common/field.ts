import * as v from 'valibot'

/** A text that is taken unchanged. */
export const exactText = (maxLength: number) => v.pipe(v.string(), v.maxLength(maxLength))

/** A text that people type: its ends are trimmed. Not in `text.ts`, since the page would then load valibot with that. */
export const trimmedText = (maxLength: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(maxLength, 'Um dos textos é longo demais.'))

/** `from` is the `hashOf` the record that the person edited. If somebody else has saved meanwhile, nothing is saved. */
export const BaseHash = { from: v.optional(trimmedText(20)) }
