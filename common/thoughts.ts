export const THINKS = /^\s*<think>/
export const THOUGHT = '</think>'

/** A whole text without the thoughts that some models write in front of it. */
export const withoutThoughts = (text: string) => {
  const end = THINKS.test(text) ? text.indexOf(THOUGHT) : -1
  return end < 0 ? text : text.slice(end + THOUGHT.length).trimStart()
}
