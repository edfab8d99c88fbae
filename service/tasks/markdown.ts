import { NOT_OF_VALUE } from '../../common/text'

/** A piece of a line in one style. */
export interface Span {
  text: string
  look?: 'strong' | 'code'
  link?: string
}

export type Block =
  | { kind: 'text' | 'heading'; level: number; spans: Span[] }
  /** `start` is the number of the first item: details or code may separate the steps of one list. */
  | { kind: 'list'; ordered: boolean; start: number; items: Span[][] }
  | { kind: 'code'; text: string }

/** The lengths are limited, since long runs of brackets or asterisks would make the pattern very slow. */
const SPAN = new RegExp(
  `(${NOT_OF_VALUE}${/\*\*[^*\n]{1,500}\*\*|`[^`\n]{1,500}`|\[[^\]\n]{1,300}\]\(https?:[^)\s]{1,1000}\)/.source})`,
)

const spansOf = (line: string): Span[] =>
  line.split(SPAN).flatMap((text, at): Span[] => {
    if (!text) return []
    if (at % 2 === 0) return [{ text }]
    if (text[0] === '*') return [{ text: text.slice(2, -2), look: 'strong' }]
    if (text[0] === '`') return [{ text: text.slice(1, -1), look: 'code' }]
    const [words, link] = text.slice(1, -1).split('](')
    return [{ text: words, link }]
  })

/** Parses the Markdown of a description, for tools that don't take Markdown. */
export const blocksOf = (markdown: string): Block[] => {
  const blocks: Block[] = []
  let code: { kind: 'code'; text: string } | null = null
  for (const line of markdown.split(/\r?\n/)) {
    if (/^\s*```/.test(line)) {
      if (!code) blocks.push((code = { kind: 'code', text: '' }))
      else code = null
    } else if (code) code.text += (code.text && '\n') + line
    else if (line.trim()) {
      const [, marks, heading] = /^(#{1,6}) (.*)/.exec(line) ?? []
      const [, number, item] = /^\s*(?:[-*+]|(\d{1,9})[.)]) (.*)/.exec(line) ?? []
      const last = blocks.at(-1)
      if (marks) blocks.push({ kind: 'heading', level: marks.length, spans: spansOf(heading) })
      else if (item === undefined) blocks.push({ kind: 'text', level: 0, spans: spansOf(line.trim()) })
      else if (last?.kind === 'list' && last.ordered === !!number) last.items.push(spansOf(item))
      else blocks.push({ kind: 'list', ordered: !!number, start: Number(number ?? 1), items: [spansOf(item)] })
    }
  }
  return blocks
}

const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

const markup = (spans: Span[]) =>
  spans
    .map(({ text, look, link }) => {
      const words = escaped(text)
      if (link) return `<a href="${escaped(link)}">${words}</a>`
      return look ? `<${look}>${words}</${look}>` : words
    })
    .join('')

export const htmlOf = (markdown: string): string =>
  blocksOf(markdown)
    .map(block => {
      if (block.kind === 'code') return `<pre>${escaped(block.text)}</pre>`
      if (block.kind === 'list') {
        const name = block.ordered ? 'ol' : 'ul'
        return `<${name}${block.start === 1 ? '' : ` start="${block.start}"`}>${block.items.map(item => `<li>${markup(item)}</li>`).join('')}</${name}>`
      }
      const name = block.kind === 'heading' ? `h${block.level}` : 'p'
      return `<${name}>${markup(block.spans)}</${name}>`
    })
    .join('')
