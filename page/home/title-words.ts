const count = (text: string) => text.trim().split(/\s+/).filter(Boolean).length

/**
 * Limits the words of a title when somebody has edited it: new ones beyond the limit are removed, while those it had before stay,
 * however many. Returns the title with the caret's position, or null if it may stay as it is.
 */
export const limitWords = (before: string, after: string, maxWords = 10): { text: string; caret: number } | null => {
  const allowed = Math.max(maxWords, count(before))
  if (count(after) <= allowed) return null
  let start = 0
  while (start < before.length && before[start] === after[start]) start++
  let tailLength = 0
  while (tailLength < before.length - start && before.at(-1 - tailLength) === after.at(-1 - tailLength)) tailLength++
  const [head, tail] = [after.slice(0, start), after.slice(after.length - tailLength)]
  let added = after.slice(start, after.length - tailLength)
  while (added && count(head + added + tail) > allowed) added = added.replace(/\s*\S*\s*$/, '')
  return { text: head + added + tail, caret: start + added.length }
}
