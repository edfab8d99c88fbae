type FencePart = { type: 'text'; value: string } | { type: 'code'; lang: string; code: string }

/** A line of three or more backticks, with what may stand around them. */
interface Fence {
  /** Where its line begins, and where the next one does. */
  start: number
  next: number
  /** How far it is indented: under a list's item, a block stands as deep as the item's words. */
  depth: number
  lang: string
  /** Nothing stands beside it: only such a fence can close a block. */
  isBare: boolean
  /** What stands in front of it: the mark of a list whose item begins with the block. */
  mark: string
}

const FENCE = /^([ \t]*)((?:[-*]|\d+[.)])[ \t]+)?`{3,}/

/** The language among what follows the backticks: a title, the numbers of lines, or nothing. */
const languageIn = (info: string) => info.match(/^[{.]*([^\s{},:]+)/)?.[1] ?? 'code'

/** The first fence at or after this place, which is the beginning of a line. */
const nextFence = (text: string, from: number): Fence | null => {
  for (let ticks = text.indexOf('```', from); ticks >= 0; ) {
    const start = text.lastIndexOf('\n', ticks) + 1
    const end = text.indexOf('\n', ticks)
    const next = end < 0 ? text.length + 1 : end + 1
    const line = text.slice(start, next - 1)
    const [ticksThere, blanks, mark = ''] = line.match(FENCE) ?? []
    const info = line.slice(ticksThere?.length).trim()
    if (ticksThere && !info.includes('`')) {
      return { start, next, depth: blanks.length, mark, lang: languageIn(info), isBare: !info && !mark }
    }
    ticks = text.indexOf('```', next)
  }
  return null
}

const DRAWING = /[┌┐└┘├┤┬┴┼│─█▓▒░]/

/** The fence that closes a block. Examples inside it, which have fences of their own, belong to its body. */
const closingFence = (text: string, { next, depth, lang, mark }: Fence) => {
  const room = depth + mark.length
  const follow = (from: number) => {
    let fence = nextFence(text, from)
    // What stands deeper than the block is part of its code.
    while (fence && fence.depth > room) fence = nextFence(text, fence.next)
    return fence
  }
  for (let fence = follow(next); fence; fence = follow(fence.next)) {
    const opensDrawing =
      fence.isBare && /^(?:markdown|md)$/.test(lang) && DRAWING.test(text.slice(fence.next).match(/^\s*([^\n]*)/)![1])
    if (fence.isBare && !opensDrawing) return fence
    do fence = follow(fence.next)
    while (fence && !fence.isBare)
    if (!fence) break
  }
  return null
}

/** Code under a list's item begins where the item's words do. */
const outdented = (code: string, depth: number) =>
  depth ? code.replace(new RegExp(`^[ \\t]{1,${depth}}`, 'gm'), '') : code

/** Splits text into prose and fenced code. A fence with a language is code from its first line on, closed or not. */
export const partirFences = (text = ''): FencePart[] => {
  const parts: FencePart[] = []
  let plain = 0
  for (let fence = nextFence(text, 0); fence; fence = nextFence(text, plain)) {
    const close = closingFence(text, fence)
    // A lone bare fence is just three characters in prose, and so is all that follows it.
    if (!close && fence.lang === 'code') break
    const before = text.slice(plain, Math.max(plain, fence.start - 1)) + (fence.mark && `\n${fence.mark}`)
    if (fence.start > plain || fence.mark) parts.push({ type: 'text', value: before })
    const body = text.slice(fence.next, close ? Math.max(fence.next, close.start - 1) : undefined)
    parts.push({ type: 'code', lang: fence.lang, code: outdented(body, fence.depth + fence.mark.length) })
    plain = close ? close.next : text.length + 1
    if (plain > text.length) break
  }
  if (plain <= text.length) parts.push({ type: 'text', value: text.slice(plain) })
  return parts
}
