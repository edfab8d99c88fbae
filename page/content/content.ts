import './content.css'
import { type CodeBlock, codeBlock } from './code'
import { documentCards, extrairDocsMarkdown } from './documents'
import { partirFences } from './fences'
import { extractHtmlSegment } from './html'
import { type Block, blockHtml, type Prose, proseBlocks } from './markdown'
import { optionsBlock, segments, summaryBlock, withoutMarkers } from './markers'

/** A part of a reply, with the blocks that it is drawn as. */
interface Part {
  kind: 'text' | 'code' | 'options' | 'resumo'
  lang: string
  source: string
  blocks: Block[]
}

export interface Content {
  parts: Part[]
  blocks: Block[]
}

const part = (kind: Part['kind'], source: string, lang = ''): Part => ({ kind, lang, source, blocks: [] })

/** The code without blank lines around it. Its first line keeps its indentation, below which the columns of a table stand. */
const withoutBlankEnds = (code: string) => code.trimEnd().replace(/^(?:[^\S\n]*\n)+/, '')

const split = (text: string): Part[] =>
  segments(text).flatMap(({ type, value }) => {
    if (type !== 'text') return part(type, value)
    const prose = withoutMarkers(value)
    const pieces = partirFences(prose)
    const html = pieces.every(piece => piece.type === 'text') && extractHtmlSegment(prose)
    if (html) return [part('text', html.before), part('code', html.code.trim(), 'html'), part('text', html.after)]
    return pieces.map(piece =>
      piece.type === 'code' ? part('code', withoutBlankEnds(piece.code), piece.lang) : part('text', piece.value),
    )
  })

const blocksOf = ({ kind, lang, source }: Part, before?: Part): Block[] => {
  if (kind === 'options') return optionsBlock(source)
  if (kind === 'resumo') return summaryBlock(source)
  const grown = before?.kind === kind && before.lang === lang && source.startsWith(before.source) ? before : undefined
  if (kind === 'code') return [codeBlock(source, lang, grown?.blocks[0] as CodeBlock | undefined)]
  return proseBlocks(source, grown as Prose | undefined)
}

/**
 * Turns a model's text into blocks. For a text that has only grown, `before` is the last result: blocks that haven't changed are
 * then the same objects. The result is the same without it.
 */
export const contentOf = (text: string, before?: Content): Content => {
  const parts = split(text)
  parts.forEach((now, at) => {
    const old = before?.parts[at]
    now.blocks =
      old?.kind === now.kind && old.lang === now.lang && old.source === now.source ? old.blocks : blocksOf(now, old)
  })
  return { parts, blocks: [...parts.flatMap(({ blocks }) => blocks), ...documentCards(extrairDocsMarkdown(text))] }
}

const lineAt = (text: string, end: number) => (end > 0 ? text.lastIndexOf('\n', end - 1) + 1 : 0)

/** Removes a table's head from the end: only the line below shows that it is one. */
const withoutOpenTable = (text: string) => {
  let start = lineAt(text, text.length)
  if (start && /^[\s:|]*$/.test(text.slice(start))) start = lineAt(text, start - 1)
  const isFirst = !start || text[lineAt(text, start - 1)] !== '|'
  return text[start] === '|' && isFirst ? text.slice(0, start) : text
}

/** For a text that is still growing: removes words at its end whose closing mark is missing, so that nobody sees bare marks. */
export const withoutOpenMarks = (grown: string) => {
  const text = withoutOpenTable(grown)
  const line = text.slice(text.lastIndexOf('\n') + 1)
  const openLength = line.split('**').length % 2 === 0 ? line.length - line.lastIndexOf('**') : 0
  return (openLength < 80 ? text.slice(0, text.length - openLength) : text).replace(/\*{1,2}$/, '')
}

/**
 * A model's text as markup. Nothing in it becomes an element: each piece is escaped before a pattern is applied, and
 * HTML is shown as code.
 */
export const processAIContent = (text?: string) =>
  contentOf(text ?? '')
    .blocks.map(blockHtml)
    .join('')
