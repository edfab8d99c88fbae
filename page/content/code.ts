import { type IconName, iconText } from '../kernel/icon'
import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { colours } from './colours'
import type { Block } from './markdown'

/**
 * A block of code. Its lines stand in pieces, each laid out for itself, so that a long block can grow line by line: all
 * but the last piece stay as they are.
 */
export interface CodeBlock extends Block {
  /** Where each piece ends in the code, and what it leaves open for the colours of the next. */
  pieces: { end: number; inside: string }[]
}

const LINES = 40

/** A piece ends behind a line that holds something: the browser gives no height to an empty last line. */
const pieceEnd = (code: string, start: number) => {
  let line = start
  for (let count = 1; ; count++) {
    const end = code.indexOf('\n', line)
    if (end < 0) return code.length
    if (count >= LINES && end > line) return end
    line = end + 1
  }
}

/** Whether it is worth folding: more than some ten lines. */
const isLong = (code: string) =>
  code.length > 2000 || code.split('\n').reduce((rows, line) => rows + Math.ceil((line.length || 1) / 84), 0) > 11

const button = (act: string, name: IconName, label: string) =>
  `<button class="icon code-action-btn" type="button" data-act="${act}" title="${label}" aria-label="${label}">${iconText(name)}</button>`

/** `before` is the block that an earlier part of the same code gave. */
export const codeBlock = (code: string, lang: string, before?: CodeBlock): CodeBlock => {
  const pieces = before?.pieces.slice(0, -1) ?? []
  const items = before?.items.slice(0, pieces.length) ?? []
  for (let start = pieces.length ? pieces.at(-1)!.end + 1 : 0; start <= code.length; start = pieces.at(-1)!.end + 1) {
    const end = pieceEnd(code, start)
    const { html, inside } = colours(code.slice(start, end), lang, pieces.at(-1)?.inside)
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
        ? `<div class="code-actions-bottom"><button class="row fine code-expand-btn" type="button" data-act="expand-code">${iconText('chevron-down')}${t('Expandir')}</button></div>`
        : ''
    }</div>`,
    pieces,
  }
}
