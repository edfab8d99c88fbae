export type FencePart = { type: 'text'; value: string } | { type: 'code'; lang: string; code: string }

/** The next line that begins with three backticks. */
const nextTicks = (text: string, from: number) => {
  if (from > text.length) return -1
  if (!from && text.startsWith('```')) return 0
  const found = text.indexOf('\n```', from ? from - 1 : 0)
  return found < 0 ? -1 : found + 1
}

const lineEnd = (text: string, from: number) => {
  const end = text.indexOf('\n', from)
  return end < 0 ? text.length : end
}

/** The info word of the fence in this line: empty for a bare one, undefined when the line is none. */
const fenceAt = (text: string, line: number) => {
  const found = text.slice(line, lineEnd(text, line)).match(/^`{3,}\s*(?:([\w+-]+)\s*)?$/)
  return found ? (found[1] ?? '') : undefined
}

/** The first bare fence from here on. */
const nextBare = (text: string, from: number) => {
  let line = nextTicks(text, from)
  while (line >= 0 && fenceAt(text, line) !== '') line = nextTicks(text, line + 1)
  return line
}

const DRAWING = /[┌┐└┘├┤┬┴┼│─█▓▒░]/

/** The line that closes a block. Examples inside it, which have fences of their own, belong to its body. */
const closingFence = (text: string, body: number, lang: string) => {
  for (let line = nextTicks(text, body); line >= 0; line = nextTicks(text, line + 1)) {
    const word = fenceAt(text, line)
    if (word === undefined) continue
    const opensDrawing =
      !word &&
      (lang === 'markdown' || lang === 'md') &&
      DRAWING.test(text.slice(lineEnd(text, line)).match(/^\s*([^\n]*)/)![1])
    if (!word && !opensDrawing) return line
    line = nextBare(text, line + 1)
    if (line < 0) break
  }
  return -1
}

/** Splits text into prose and fenced code. A fence with a language is code from its first line on, closed or not. */
export const partirFences = (text = ''): FencePart[] => {
  const parts: FencePart[] = []
  let plain = 0
  for (let line = nextTicks(text, 0); line >= 0; line = nextTicks(text, plain > line ? plain : line + 1)) {
    const word = fenceAt(text, line)
    if (word === undefined) continue
    const lang = word || 'code'
    const body = lineEnd(text, line) + 1
    const close = closingFence(text, body, lang)
    // A lone bare fence is just three characters in prose, and so is all that follows it.
    if (close < 0 && lang === 'code') break
    if (line > plain) parts.push({ type: 'text', value: text.slice(plain, line - 1) })
    parts.push({ type: 'code', lang, code: text.slice(body, close < 0 ? undefined : Math.max(body, close - 1)) })
    plain = close < 0 ? text.length + 1 : lineEnd(text, close) + 1
  }
  if (plain <= text.length) parts.push({ type: 'text', value: text.slice(plain) })
  return parts
}

/** Puts a remark behind a text that broke off, and not into the code that the text may have left open. */
export const withRemark = (text: string, remark: string) => {
  const whole = `${text}\n\n${remark}`
  return partirFences(whole).at(-1)?.type === 'code' ? `${text}\n\`\`\`\n\n${remark}` : whole
}
