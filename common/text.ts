/** A text with every `{name}` filled in. */
export const filled = (text: string, values?: Record<string, unknown>): string => {
  let all = text
  for (const name in values) all = all.replaceAll(`{${name}}`, () => String(values[name]))
  return all
}
