import { type IconName, iconHtml } from '../kernel/icon'
import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { highlightCode } from './highlight'
import type { Block } from './markdown'

/**
 * A code block, in pieces of some 40 lines, each laid out on its own. When the code grows, all but the last piece stay as they
 * are.
 */
export interface CodeBlock extends Block {
  /** Where each piece ends in the code, and the end mark of a comment or string that goes on in the next. */
  pieces: { end: number; inside: string }[]
}

const LINES_PER_PIECE = 40

/** Where a piece ends: never with an empty line, since browsers give it no height. */
const pieceEnd = (code: string, start: number) => {
  let line = start
  for (let count = 1; ; count++) {
    const end = code.indexOf('\n', line)
    if (end < 0) return code.length
    if (count >= LINES_PER_PIECE && end > line) return end
    line = end + 1
  }
}

/** Whether code is folded at first: if it has more than some ten lines. */
const isLong = (code: string) =>
  code.length > 2000 || code.split('\n').reduce((rows, line) => rows + Math.ceil((line.length || 1) / 84), 0) > 11

const button = (act: string, name: IconName, label: string) =>
  `<button class="icon code-action-btn" type="button" data-act="${act}" title="${label}" aria-label="${label}">${iconHtml(name)}</button>`

/** `before` is the block of an earlier, shorter state of the same code. */
export const codeBlock = (code: string, lang: string, before?: CodeBlock): CodeBlock => {
  const pieces = before?.pieces.slice(0, -1) ?? []
  const items = before?.items.slice(0, pieces.length) ?? []
  for (let start = pieces.length ? pieces.at(-1)!.end + 1 : 0; start <= code.length; start = pieces.at(-1)!.end + 1) {
    const end = pieceEnd(code, start)
    const { html, inside } = highlightCode(code.slice(start, end), lang, pieces.at(-1)?.inside)
    items.push(`${start ? '\n' : ''}<div>${html}</div>`)
    pieces.push({ end, inside })
  }
  const long = isLong(code)
  const language = lang === 'code' ? '' : escapeHtml(lang)
  return {
    open: `<div class="code-block-wrapper${long ? ' long' : ''}" data-lang="${language}"><div class="code-actions"><span class="code-lang">${language}</span>${button(
      'copy-code',
      'copy',
      t('Copy'),
    )}${button('apply-code', 'file-pen', t('Aplicar'))}${button('download-code', 'download', t('Download'))}${button('preview-code', 'eye', t('Preview'))}</div><div class="code-block collapsed" tabindex="0">`,
    items,
    close: `</div>${
      long
        ? `<div class="code-actions-bottom"><button class="row fine code-expand-btn" type="button" data-act="expand-code">${iconHtml('chevron-down')}${t('Expandir')}</button></div>`
        : ''
    }</div>`,
    pieces,
  }
}
