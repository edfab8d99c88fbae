import { NOT_OF_VALUE } from '../../common/text'
import { iconHtml } from '../kernel/icon'
import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'

/**
 * An element of rendered text. Its content is a list, so that a growing table or code block is only redrawn from its last item
 * on.
 */
export interface Block {
  open: string
  items: string[]
  close: string
}

export const blockHtml = ({ open, items, close }: Block) => open + items.join('') + close

/**
 * Where a link's address ends that begins at `start`: at the closing bracket that has no opening one in the address. If the
 * brackets don't match, at the last one before a space; -1 if there is none.
 */
const endOfAddress = (text: string, start: number) => {
  const marks = /[\s()]/g
  marks.lastIndex = start
  let last = -1
  // No real address nests deeper, and a line of nothing but brackets stays quick to read.
  for (let depth = 0; depth < 10; ) {
    const found = marks.exec(text)
    if (!found?.[0].trim()) break
    if (found[0] === '(') depth++
    else {
      last = found.index
      if (!depth--) break
    }
  }
  return last
}

/** The `[text](address)` links of a line. Only web addresses become one; the rest stays text. */
const withLinks = (text: string) => {
  let html = ''
  let done = 0
  for (let close = text.indexOf('](http'); close >= 0; close = text.indexOf('](http', close + 1)) {
    const open = text.indexOf(
      '[',
      Math.max(done, text.lastIndexOf(']', close - 1) + 1, text.lastIndexOf('\n', close) + 1),
    )
    if (open < 0 || open > close - 2) continue
    const end = endOfAddress(text, close + 2)
    const address = text.slice(close + 2, end)
    if (end < 0 || !/^https?:\/\/./.test(address)) continue
    const words = text.slice(open + 1, close)
    html += `${text.slice(done, open)}<a href="${address}" target="_blank" rel="noopener noreferrer">${words}</a>`
    done = end + 1
  }
  return html + text.slice(done)
}

const BOLD_ITALIC = new RegExp(`${NOT_OF_VALUE}\\*\\*\\*([^*\\n]+)\\*\\*\\*`, 'g')

/**
 * Either both marks touch the text between them, or neither is part of a longer row of stars. Otherwise, a table's legend such
 * as "*** p < 0.01, ** p < 0.05" would lose its stars.
 */
const BOLD = new RegExp(
  `${NOT_OF_VALUE}(?:\\*\\*(?!\\s)([^*\\n]+)(?<!\\s)\\*\\*|(?<!\\*)\\*\\*([^*\\n]+)\\*\\*(?!\\*))`,
  'g',
)

/** Formats the text of a line, which must be escaped already. Inside code, no mark has a meaning. */
export const mdInline = (text: string): string => {
  if (!/[`*~]|\]\(/.test(text)) return text
  return withLinks(
    text
      .replace(
        /`([^`\n]+)`/g,
        (_, code: string) =>
          `<code class="inline-code">${code.replace(/[*~[\]]/g, mark => `&#${mark.charCodeAt(0)};`)}</code>`,
      )
      .replace(BOLD_ITALIC, '<b><i>$1</i></b>')
      .replace(BOLD, '<b>$1$2</b>')
      // Chinese and Japanese put no spaces around their words.
      .replace(
        /(^|[\s([{\u3000-\u9fff\uff00-\uffef])\*(?!\s)([^*\n]+)(?<!\s)\*(?=[\s)\]}.,;:!?\u3000-\u9fff\uff00-\uffef]|$)/g,
        '$1<i>$2</i>',
      )
      .replace(/~~([^~\n]+)~~/g, '<s>$1</s>'),
  )
}

const inline = (text: string) => mdInline(escapeHtml(text))

/** A block of prose. It also takes the following lines, as long as they are of the same kind. */
interface ProseBlock extends Block {
  kind: 'paragraph' | 'quote' | 'table' | 'single' | `${'' | 'open ' | 'deep '}${'ul' | 'ol'}`
  /** Where in the source the opening of the block ends, and then each item. */
  ends: number[]
}

export interface Prose {
  source: string
  blocks: ProseBlock[]
}

/** Splits a table's row into cells. Escaped bars, and those inside code, don't separate any. */
const cells = (row: string) =>
  row
    .trim()
    .replace(/\\\||`[^`]+`/g, inside => inside.replace(/\\?\|/g, '\0'))
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map(cell => cell.trim().replaceAll('\0', '|'))

const isSeparator = (line?: string) => !!line && /^\|?[\s:|-]+\|?$/.test(line.trim()) && line.includes('-')

const row = (tag: string, texts: string[], alignments: string[]) =>
  `<tr>${texts
    .map((text, at) => `<${tag} style="text-align:${alignments[at] ?? 'start'}">${inline(text)}</${tag}>`)
    .join('')}</tr>`

const alignmentsOf = (separator: string) =>
  cells(separator).map(cell => (cell.endsWith(':') ? (cell.startsWith(':') ? 'center' : 'right') : 'start'))

/** The indentation of a line. A single space or tab doesn't count. */
const depthOf = (line: string) => line.match(/^\s{2,}/)?.[0].length ?? 0

/**
 * Reads a list item: its text, and the kind and opening of its list. Open items of a checklist form a panel of their own, and
 * items that are separated from their parent by a blank line or code, a deep list.
 */
const listItem = (line: string, isDeep: boolean) => {
  const found = line.match(/^(?:[-*]|(\d{1,9})[.)])\s+(.+)$/)
  if (!found) return null
  const [, number, words] = found
  const tag = number ? 'ol' : 'ul'
  const isOpen = !isDeep && words.startsWith('[ ]')
  // The numbers go on after code or a blank line.
  const start = number && Number(number) !== 1 ? ` start="${Number(number)}"` : ''
  // On a phone, a year would otherwise stand half outside of the screen: 025 instead of 2025.
  const room = number?.length > 3 ? ` style="padding-inline-start:${number.length + 1}ch"` : ''
  return {
    kind: `${isOpen ? 'open ' : isDeep ? 'deep ' : ''}${tag}` as const,
    number: Number(number),
    words: isOpen ? words.slice(3).trimStart() : words,
    open: `<${tag} class="md-list${isDeep ? ' md-deep' : ''}" dir="auto"${start}${room}>`,
    close: `</${tag}>`,
  }
}

const subList = (items: string[]) =>
  items.length ? `<ul class="md-list md-sub">${items.map(item => `<li>${item}</li>`).join('')}</ul>` : ''

/**
 * The attribute of an item whose number isn't the next one, as in a choice of clauses: 3, 7 and 12. The items after it have one,
 * too. If all items have the same number, the browser counts.
 */
const jumpTo = (number: number, { open, items }: Block) => {
  const value = ` value="${number}"`
  if (items.at(-1)?.startsWith('<li value=')) return value
  const first = Number(open.match(/ start="(\d+)"/)?.[1] ?? 1)
  return number >= 0 && number !== first && number !== first + items.length ? value : ''
}

const itemHtml = (words: string, subItems: string[], attributes: string) => {
  const done = /^\[x\]/i.test(words)
  const mark = done ? '<span class="md-check done">✓</span> ' : ''
  return `<li${attributes}>${mark}${inline(done ? words.slice(3).trimStart() : words)}${subList(subItems)}</li>`
}

const nextStep = (words: string, subItems: string[], isStatic: boolean) =>
  isStatic
    ? `<li><span class="md-check">☐</span> ${inline(words)}${subList(subItems)}</li>`
    : `<label class="md-next-opt"><input type="checkbox" class="md-next-chk"><span class="md-next-txt" dir="auto">${inline(words)}${
        subItems.length ? `<span class="md-next-sub">${subItems.join(' · ')}</span>` : ''
      }</span></label>`

/** The next steps that a reply proposes. The person can tick some and send them to the prompt. */
const stepsPanel = (isStatic: boolean) =>
  isStatic
    ? [
        `<div class="md-next-panel md-next-static"><div class="row minor md-next-title">${t('Próximos passos sugeridos:')}</div><ul class="md-list">`,
        '</ul></div>',
      ]
    : [
        `<div class="md-next-panel"><div class="row minor md-next-title">${iconHtml('list-checks')}${t('Escolha as opções desejadas:')}</div><div class="md-next-list">`,
        `</div><button class="btn small md-next-send" type="button" data-act="send-steps">${iconHtml('upload')}${t('Enviar seleções ao prompt')}</button></div>`,
      ]

/**
 * The blocks that stay the same whatever is added to the text. Reading a line also takes the next one into account, so the last
 * two lines, and an incomplete one, may still change.
 */
const settledBlocks = ({ source, blocks }: Prose) => {
  let limit = source.length + 1
  for (let count = 0; count < 3 && limit > 0; count++) {
    limit = limit > 1 ? source.lastIndexOf('\n', limit - 2) + 1 : 0
  }
  const kept: ProseBlock[] = []
  for (const block of blocks) {
    const ends = block.ends.filter(end => end <= limit)
    if (ends.length === block.ends.length) kept.push(block)
    else if (ends.length > (block.kind === 'table' ? 0 : 1)) {
      kept.push({ ...block, ends, items: block.items.slice(0, ends.length - 1) })
      return { kept, goesOn: true }
    } else break
  }
  return { kept, goesOn: false }
}

/** The first heading level belongs to the page's own title. */
const headingOf = (level: number) =>
  `<div class="md-h md-h${level}" role="heading" aria-level="${level + 1}" dir="auto">`

/** Turns prose into blocks. `before` is the result for its beginning; `isStatic` leaves out controls that need the program. */
export const proseBlocks = (source: string, before?: Prose, isStatic = false): ProseBlock[] => {
  const { kept: blocks, goesOn } = before ? settledBlocks(before) : { kept: [], goesOn: false }
  let last = goesOn ? blocks.at(-1) : undefined
  let end = blocks.at(-1)?.ends.at(-1) ?? 0
  const lines = source.slice(end).split('\n')
  let at = 0
  const takeLine = () => {
    end += lines[at].length + 1
    return lines[at++]
  }
  const beginBlock = (kind: ProseBlock['kind'], open: string, close: string) => {
    last = { kind, open, items: [], close, ends: [end] }
    blocks.push(last)
  }
  const addItem = (html: string) => {
    last!.items.push(html)
    last!.ends.push(end)
  }
  const addLine = (text: string) => addItem((last!.items.length ? '<br>' : '') + inline(text))

  while (at < lines.length) {
    const line = lines[at].trim()
    if (!line) {
      takeLine()
      last = undefined
      continue
    }

    if (line[0] === '|' && last?.kind === 'table') {
      const alignments = [...last.open.matchAll(/text-align:(\w+)/g)].map(([, side]) => side)
      addItem(row('td', cells(takeLine()), alignments))
      continue
    }
    if (line[0] === '|' && isSeparator(lines[at + 1])) {
      const head = row('th', cells(takeLine()), alignmentsOf(lines[at]))
      takeLine()
      beginBlock(
        'table',
        `<div class="md-table-wrap"><table class="md-table" dir="auto"><thead>${head}</thead><tbody>`,
        '</tbody></table></div>',
      )
      continue
    }

    const heading = line[0] === '#' && line.match(/^(#{1,4})\s+(.+)$/)
    if (heading || /^(?:-{3,}|\*{3,}|_{3,})$/.test(line)) {
      takeLine()
      if (heading) beginBlock('single', headingOf(heading[1].length), '</div>')
      else beginBlock('single', '<hr class="md-hr">', '')
      addItem(heading ? inline(heading[2]) : '')
      continue
    }

    if (line[0] === '>') {
      if (last?.kind !== 'quote') beginBlock('quote', '<blockquote class="md-quote" dir="auto">', '</blockquote>')
      addLine(takeLine().trim().replace(/^>\s?/, ''))
      continue
    }

    const depth = depthOf(lines[at])
    const item = listItem(line, depth > 0)
    if (item) {
      const open = item.kind.startsWith('open')
      if (last?.kind !== item.kind) {
        if (open) beginBlock(item.kind, ...(stepsPanel(isStatic) as [string, string]))
        else beginBlock(item.kind, item.open, item.close)
      }
      takeLine()
      const subItems: string[] = []
      for (let next = lines[at]; next && depthOf(next) > depth; next = lines[at]) {
        const words = next.trim().match(/^(?:[-*]|\d+[.)])\s+(.+)$/)?.[1]
        if (!words) break
        takeLine()
        subItems.push(inline(words))
      }
      addItem(
        open ? nextStep(item.words, subItems, isStatic) : itemHtml(item.words, subItems, jumpTo(item.number, last!)),
      )
      continue
    }

    if (last?.kind !== 'paragraph') beginBlock('paragraph', '<p class="md-p" dir="auto">', '</p>')
    addLine(takeLine())
  }
  return blocks
}

/** Turns the boxes of a checklist into characters, for places where nobody can tick them. */
export const checkboxesAsText = (text: string) =>
  text.replace(/^([ \t]*(?:[-*]|\d+[.)])\s+)\[([ x])\] ?/gim, (_, mark, tick) => `${mark}${tick === ' ' ? '☐' : '☑'} `)

/** A model's prose as markup. The text is escaped first: the only markup in the result is this file's own. */
export const renderMarkdown = (text: string, isStatic = false) =>
  proseBlocks(text, undefined, isStatic).map(blockHtml).join('')
