/** A text with every `{name}` filled in. */
export const filled = (text: string, values?: Record<string, unknown>): string => {
  let all = text
  for (const name in values) all = all.replaceAll(`{${name}}`, () => String(values[name]))
  return all
}

/** The beginning of a text. No emoji is cut in two: not every program takes half of one. */
export const beginning = (text: string, length: number) => text.slice(0, length).replace(/\p{Surrogate}$/u, '')
