const count = (text: string) => text.trim().split(/\s+/).filter(Boolean).length

/**
 * Limits the words of a title when somebody has edited it: new ones beyond the limit are removed, while those it had before stay,
 * however many. Returns the title with the caret's position, or null if it may stay as it is.
 */
export const limitWords = (before: string, after: string, most = 10): { text: string; caret: number } | null => {
  const allowed = Math.max(most, count(before))
  if (count(after) <= allowed) return null
  let start = 0
  while (start < before.length && before[start] === after[start]) start++
  let rest = 0
  while (rest < before.length - start && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  const [head, tail] = [after.slice(0, start), after.slice(after.length - rest)]
  let added = after.slice(start, after.length - rest)
  while (added && count(head + added + tail) > allowed) added = added.replace(/\s*\S*\s*$/, '')
  return { text: head + added + tail, caret: start + added.length }
}
