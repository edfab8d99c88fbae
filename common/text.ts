import * as v from 'valibot'

/** A text with every `{name}` filled in. */
export const filled = (text: string, values?: Record<string, unknown>): string => {
  let all = text
  for (const name in values) all = all.replaceAll(`{${name}}`, () => String(values[name]))
  return all
}

/** What people type into a field of a request, with the ends trimmed. */
export const text = (longest: number) =>
  v.pipe(v.string(), v.trim(), v.maxLength(longest, 'Um dos textos é longo demais.'))

/** The beginning of a text. No emoji is cut in two: not every program takes half of one. */
export const beginning = (text: string, length: number) => text.slice(0, length).replace(/\p{Surrogate}$/u, '')
