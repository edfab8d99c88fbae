const count = (text: string) => text.trim().split(/\s+/).filter(Boolean).length

/**
 * A title after somebody wrote in it, and where the caret stands then. Words that are added beyond the limit are refused;
 * those that stood there stay, however many they are.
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
