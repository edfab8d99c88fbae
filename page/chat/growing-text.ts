import { contentOf, withoutOpenMarks } from '../content/content'
import { type Block, blockHtml } from '../content/markdown'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { escapeHtml } from '../kernel/text'
import type { ChatMessage } from '../threads/message'

/** Turns a text into blocks. Those that haven't changed since `before` are the same objects again. */
type Reader = (text: string, before?: { blocks: Block[] }) => { blocks: Block[] }

/** What an element shows. */
interface Shown {
  text: string
  language: string
  /** Only kept while the text grows. */
  content?: { blocks: Block[] }
}
const shown = new WeakMap<Element, Shown>()

/** For a growing block: the element with its items, and the node before the last item. Only the last item still changes. */
const growth = new WeakMap<Element, { host: Element; keep: ChildNode | null }>()

const ROWS_PER_TABLE = 40
const LONG_TEXT_CHARS = 2000

/** Browsers lay out the whole table for each new row, so a long one continues in a second one with the same column widths. */
const nextTable = (body: Element) => {
  const table = body.closest('table')!
  if (!table.querySelector('colgroup')) {
    const cells = [...table.querySelectorAll<HTMLElement>('th')]
    const widths = cells.map(cell => `<col style="width: ${(100 * cell.offsetWidth) / table.offsetWidth}%">`)
    table.style.cssText = `table-layout: fixed; width: max(100%, ${table.offsetWidth}px)`
    table.insertAdjacentHTML('afterbegin', `<colgroup>${widths.join('')}</colgroup>`)
  }
  const next = table.cloneNode() as HTMLElement
  // Larger values than those so far make their column wider, instead of covering the next one.
  next.style.tableLayout = 'auto'
  next.append(table.querySelector('colgroup')!.cloneNode(true), document.createElement('tbody'))
  table.after(next)
  return next.lastElementChild!
}

/** If later rows of a long table needed wider columns, makes one table of its parts, so that all values stand below their names. */
const alignColumns = (host: Element) => {
  for (const wrap of host.querySelectorAll('.md-table-wrap:has(table + table)')) {
    const [first, ...others] = wrap.querySelectorAll('table')
    const widths = [...first.rows[0].cells].map(cell => cell.offsetWidth)
    const isAligned = ({ rows }: HTMLTableElement) =>
      [...rows[0].cells].every((cell, at) => Math.abs(cell.offsetWidth - widths[at]) < 2)
    if (others.every(isAligned)) continue
    for (const table of others) {
      first.tBodies[0].append(...table.rows)
      table.remove()
    }
    first.querySelector('colgroup')?.remove()
    first.removeAttribute('style')
  }
}

/** Chromium searches a whole element with `dir="auto"` for each node that is added. So a long text gets these attributes last. */
const fill = (host: Element, html: string) => {
  if (html.length < 2 * LONG_TEXT_CHARS) {
    host.innerHTML = html
    return
  }
  host.innerHTML = html.replaceAll(' dir="auto"', ' dir="ltr"')
  for (const element of host.querySelectorAll<HTMLElement>('[dir="ltr"]')) element.dir = 'auto'
}

/** Fixes the direction of a growing block after its first letter, so that browsers don't search the block again and again. */
const settleDirection = (block: HTMLElement) => {
  const target = block.dir ? block : (block.lastElementChild as HTMLElement | null)
  if (target?.dir === 'auto' && /\p{L}/u.test(target.textContent)) target.dir = getComputedStyle(target).direction
}

/**
 * Adds markup to an item. Plain text extends the last text node, or follows it if that is long: browsers then lay out the last
 * lines only.
 */
const appendMarkup = (host: Element, keep: ChildNode | null | undefined, html: string) => {
  const text = host.lastChild
  if (text !== keep && text instanceof Text && text.length < LONG_TEXT_CHARS && !/[<&]/.test(html))
    text.appendData(html)
  else host.insertAdjacentHTML('beforeend', html)
}

const growBlock = (element: Element, before: Block, now: Block) => {
  const last = before.items.length - 1
  const known = growth.get(element)
  const isLonger =
    known && last < now.items.length && before.items.every((item, at) => at === last || item === now.items[at])
  let host = known?.host
  if (isLonger && host) {
    const [old, item] = [before.items[last], now.items[last]]
    if (now.items.length === last + 1 && item.startsWith(old))
      return appendMarkup(host, known.keep, item.slice(old.length))
    while (host.lastChild && host.lastChild !== known.keep) host.lastChild.remove()
    if (host.matches('tbody') && host.children.length >= ROWS_PER_TABLE) host = nextTable(host)
  } else {
    for (const table of element.querySelectorAll('table + table')) table.remove()
    host = element.querySelector('.code-block, tbody, .md-next-list') ?? element
    host.replaceChildren()
  }
  host.insertAdjacentHTML('beforeend', now.items.slice(isLonger ? last : 0, -1).join(''))
  growth.set(element, { host, keep: host.lastChild })
  host.insertAdjacentHTML('beforeend', now.items.at(-1) ?? '')
}

/** From this index on, the blocks of a long answer are laid out only when they come near the visible part. */
const FIRST_LAZY_BLOCK = 100

/** Estimates the number of lines of each block, so that the scroll bar is right before the block is laid out. */
const estimateLines = (host: Element, blocks: Block[], from = 0) => {
  for (let at = Math.max(from, FIRST_LAZY_BLOCK); at < blocks.length; at++) {
    const lines = blocks[at].items.flatMap(item => item.split(/<(?:br|li)\b/).filter(Boolean))
    const lineCount = lines.reduce((sum, line) => sum + Math.ceil(line.replace(/<[^>]*>/g, '').length / 80), 0)
    ;(host.children[at] as HTMLElement).style.setProperty('--lines', `${lineCount}`)
  }
}

const sameFrame = (a: Block, b: Block) => a.open === b.open && a.close === b.close

const isSame = (a: Block, b: Block) =>
  a === b || (sameFrame(a, b) && a.items.length === b.items.length && a.items.every((item, at) => item === b.items[at]))

const isAtEnd = (area: Element) => area.scrollHeight - area.scrollTop - area.clientHeight < 8

/** For folded code blocks that are being written: whether they show their newest lines, or only will once they are laid out. */
const followed = new WeakMap<Element, boolean>()

/** Redraws only the blocks that changed in a growing text, so that a selection in the others stays. */
const updateBlocks = (host: Element, before: Block[], now: Block[]) => {
  let first = now.length
  for (let at = 0; at < now.length; at++) {
    const old = before[at]
    if (old && isSame(old, now[at])) continue
    first = Math.min(first, at)
    const element = host.children[at]
    if (!element) {
      host.insertAdjacentHTML('beforeend', now.slice(at).map(blockHtml).join(''))
      break
    }
    // A folded block of code shows its newest lines while it is written, unless somebody reads further up.
    const area = element.querySelector('.code-block')
    const isFar = !!area && !area.checkVisibility({ contentVisibilityAuto: true })
    const follows = !area || isFar || followed.get(area) === false || isAtEnd(area)
    if (sameFrame(old, now[at])) {
      settleDirection(element as HTMLElement)
      growBlock(element, old, now[at])
    } else element.outerHTML = blockHtml(now[at])
    const folded = follows && host.children[at].querySelector('.code-block.collapsed')
    if (!folded) continue
    if (!isFar) folded.scrollTop = folded.scrollHeight
    followed.set(folded, !isFar)
  }
  while (host.children.length > now.length) host.lastElementChild!.remove()
  estimateLines(host, now, first)
}

/** Shows a text in an element that nothing else may change. */
const show = (host: Element, text: string, growing: boolean, read: Reader) => {
  const old = shown.get(host)
  const language = state.i18nLang
  const before = old?.language === language ? old : undefined
  if (before?.text === text && growing === !!before.content) return
  const content = read(growing ? withoutOpenMarks(text) : text, before?.content)
  if (before?.content) updateBlocks(host, before.content.blocks, content.blocks)
  else {
    fill(host, content.blocks.map(blockHtml).join(''))
    estimateLines(host, content.blocks)
  }
  shown.set(host, { text, language, content: growing ? content : undefined })
  if (growing || !before?.content) return
  for (const block of host.querySelectorAll<HTMLElement>('[dir]:not(table + table)')) block.dir = 'auto'
  alignColumns(host)
  // The text is complete, so code goes back to its first line, where people begin to read.
  for (const area of host.querySelectorAll('.code-block.collapsed')) {
    if (followed.get(area) && isAtEnd(area)) area.scrollTop = 0
  }
}

const block = (open: string, items: string[] = [], close = ''): Block => ({ open, items, close })

const readPlain: Reader = text => {
  const lines = (text: string) => text.split('\n').map((line, at) => (at ? '<br>' : '') + escapeHtml(line))
  return {
    blocks: text
      .trim()
      .split(/\n\s*\n/)
      .map(text => block('<p>', lines(text), '</p>')),
  }
}

/** Turns the reasoning into steps, or into plain lines if there is no tracker feature. */
const readReasoning: Reader = reasoning => {
  const steps = services.tracker?.trackerStepsHtml(reasoning)
  if (steps === undefined) return readPlain(reasoning)
  const template = document.createElement('template')
  template.innerHTML = steps
  const { children, textContent } = template.content
  return {
    blocks: children.length
      ? [...children].map(row => block(row.outerHTML))
      : [block('<p>', [escapeHtml(textContent)], '</p>')],
  }
}

/** What is shown of a message: its text, the same as plain lines, or its reasoning. */
type TextPart = 'content' | 'plain' | 'reasoning'
const READERS: Record<TextPart, Reader> = { content: contentOf as Reader, plain: readPlain, reasoning: readReasoning }
const fieldOf = (part: TextPart) => (part === 'reasoning' ? part : 'content')

/** A message, or anything else that is streamed like one. */
type GrowingMessage = Pick<ChatMessage, 'content' | 'reasoning' | 'isStreaming'>

/** The elements that show a message which is being written. `isBehind` is true while they lack its newest text. */
const growingElements = new Map<Element, { part: TextPart; message: GrowingMessage; isBehind: boolean }>()

const showNow = (host: Element, part: TextPart, message: GrowingMessage) => {
  const isGrowing = !!message.isStreaming
  const follows = part !== 'content' && isGrowing && isAtEnd(host)
  show(host, message[fieldOf(part)] ?? '', isGrowing, READERS[part])
  if (follows) host.scrollTop = host.scrollHeight
}

/** Shows a message's text or reasoning in an element, and keeps it up to date while the message is being written. */
export const showText = (host: Element | undefined, part: TextPart, message: GrowingMessage) => {
  if (!host) return
  // Forgets the elements of complete messages.
  for (const [element, { message }] of growingElements) if (!message.isStreaming) growingElements.delete(element)
  if (message.isStreaming) growingElements.set(host, { part, message, isBehind: false })
  showNow(host, part, message)
}

let isFrameRequested = false

const showWaiting = () => {
  isFrameRequested = false
  for (const [host, entry] of growingElements) {
    if (!host.isConnected) growingElements.delete(host)
    // Elements that are folded or far from the visible part wait until somebody looks.
    else if (entry.isBehind && host.checkVisibility({ contentVisibilityAuto: true })) {
      entry.isBehind = false
      showNow(host, entry.part, entry.message)
    }
  }
}

/** To be called when something becomes visible: draws the text that has come meanwhile. */
export const drawPendingText = () => {
  if (isFrameRequested || ![...growingElements.values()].some(({ isBehind }) => isBehind)) return
  isFrameRequested = true
  requestAnimationFrame(showWaiting)
}

/** Sets the message's text so far, which the elements that show it draw in the next frame. */
const updateText = (message: GrowingMessage, field: 'content' | 'reasoning', text: string) => {
  const isFirst = !message[field] && !!text
  message[field] = text
  for (const entry of growingElements.values()) {
    if (entry.message === message && fieldOf(entry.part) === field) entry.isBehind = true
  }
  drawPendingText()
  // The element for the text only exists once there is some.
  if (isFirst) redraw()
}

/** Shows the whole text of a reply so far. Cheap to call for every delta: it draws once per frame. */
export const updateStreamingBubble = (message: GrowingMessage, text: string) => updateText(message, 'content', text)

/** Shows the whole reasoning of a reply so far. */
export const updateTrackerLive = (message: GrowingMessage, reasoning: string) =>
  updateText(message, 'reasoning', reasoning)
