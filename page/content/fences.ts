type FencePart = { type: 'text'; value: string } | { type: 'code'; lang: string; code: string }

/** A line with three or more backticks, which begins or ends a code block. */
interface Fence {
  /** Where its line begins in the text; `next` is where the line after it does. */
  start: number
  next: number
  /** Its indentation. A block in a list item is indented as far as the item's text. */
  depth: number
  lang: string
  /** Whether its line holds nothing else: only such a fence can close a block. */
  isBare: boolean
  /** The list mark before it, if a list item begins with the block. */
  mark: string
}

const FENCE = /^([ \t]*)((?:[-*]|\d+[.)])[ \t]+)?`{3,}/

/** The language after the backticks, where a title or line numbers may follow; 'code' if there is none. */
const languageIn = (info: string) => info.match(/^[{.]*([^\s{},:]+)/)?.[1] ?? 'code'

/** The first fence from `from` on, which has to be the beginning of a line. */
const nextFence = (text: string, from: number): Fence | null => {
  for (let ticks = text.indexOf('```', from); ticks >= 0; ) {
    const start = text.lastIndexOf('\n', ticks) + 1
    const end = text.indexOf('\n', ticks)
    const next = end < 0 ? text.length + 1 : end + 1
    const line = text.slice(start, next - 1)
    const [opening, indentation, mark = ''] = line.match(FENCE) ?? []
    const info = line.slice(opening?.length).trim()
    if (opening && !info.includes('`')) {
      return { start, next, depth: indentation.length, mark, lang: languageIn(info), isBare: !info && !mark }
    }
    ticks = text.indexOf('```', next)
  }
  return null
}

const DRAWING = /[┌┐└┘├┤┬┴┼│─█▓▒░]/

/** The fence that closes a block. Examples inside it, which have fences of their own, belong to its body. */
const closingFence = (text: string, { next, depth, lang, mark }: Fence) => {
  const maxDepth = depth + mark.length
  const nextWithin = (from: number) => {
    let fence = nextFence(text, from)
    // Fences that are indented further than the block are part of its code.
    while (fence && fence.depth > maxDepth) fence = nextFence(text, fence.next)
    return fence
  }
  for (let fence = nextWithin(next); fence; fence = nextWithin(fence.next)) {
    const opensDrawing =
      fence.isBare && /^(?:markdown|md)$/.test(lang) && DRAWING.test(text.slice(fence.next).match(/^\s*([^\n]*)/)![1])
    if (fence.isBare && !opensDrawing) return fence
    do fence = nextWithin(fence.next)
    while (fence && !fence.isBare)
    if (!fence) break
  }
  return null
}

/** Removes the indentation that code has for being in a list item. */
const outdented = (code: string, depth: number) =>
  depth ? code.replace(new RegExp(`^[ \\t]{1,${depth}}`, 'gm'), '') : code

/** Splits text into prose and fenced code. A fence with a language is code from its first line on, closed or not. */
export const partirFences = (text = ''): FencePart[] => {
  const parts: FencePart[] = []
  let done = 0
  for (let fence = nextFence(text, 0); fence; fence = nextFence(text, done)) {
    const close = closingFence(text, fence)
    // An unclosed fence without a language is only text, and so is everything after it.
    if (!close && fence.lang === 'code') break
    const before = text.slice(done, Math.max(done, fence.start - 1)) + (fence.mark && `\n${fence.mark}`)
    if (fence.start > done || fence.mark) parts.push({ type: 'text', value: before })
    const body = text.slice(fence.next, close ? Math.max(fence.next, close.start - 1) : undefined)
    parts.push({ type: 'code', lang: fence.lang, code: outdented(body, fence.depth + fence.mark.length) })
    done = close ? close.next : text.length + 1
    if (done > text.length) break
  }
  if (done <= text.length) parts.push({ type: 'text', value: text.slice(done) })
  return parts
}
