import { iconHtml } from '../kernel/icon'
import { t } from '../kernel/language'
import { escapeHtml, nl2br } from '../kernel/text'
import { type Block, blockHtml, mdInline } from './markdown'

/** A part of a reply: prose with code, or a text that the model has marked as options or as a summary. */
interface Segment {
  type: 'text' | 'options' | 'resumo'
  value: string
}

const MARKER = /\[\[(\/?)(OPCOES|RESUMO)\]\]/gi

export const withoutMarkers = (text: string) => (text.includes('[[') ? text.replace(MARKER, '') : text)

/** Splits a reply into marked blocks and the text between them. An unpaired marker stays in the text, until `withoutMarkers`. */
export const segments = (text: string): Segment[] => {
  const found: Segment[] = []
  const add = (type: Segment['type'], value: string) => value && found.push({ type, value })
  const marks = text.includes('[[') ? [...text.matchAll(MARKER)] : []
  const lastClose = (name: string) => marks.findLastIndex(([, slash, word]) => slash && word.toUpperCase() === name)
  const last: Record<string, number> = { OPCOES: lastClose('OPCOES'), RESUMO: lastClose('RESUMO') }
  let done = 0
  for (let at = 0; at < marks.length; at++) {
    const open = marks[at]
    const name = open[2].toUpperCase()
    if (open[1] || last[name] < at) continue
    while (!marks[at][1] || marks[at][2].toUpperCase() !== name) at++
    const close = marks[at]
    add('text', text.slice(done, open.index))
    found.push({
      type: name === 'OPCOES' ? 'options' : 'resumo',
      value: text.slice(open.index + open[0].length, close.index),
    })
    done = close.index + close[0].length
  }
  add('text', text.slice(done))
  return found
}

/** The options of a list, without their bullets or numbers. */
export const optionsIn = (text: string) =>
  text
    .split('\n')
    .map(line => line.replace(/^\s*(?:[-*•]|\d+[.)])\s+/, '').trim())
    .filter(Boolean)

/** Options for the person to tick. Each click on the button adds the ticked ones to the prompt. */
export const optionsBlock = (text: string): Block[] => {
  const options = optionsIn(text)
  if (!options.length) return []
  return [
    {
      open: '<div class="sel-list">',
      items: [
        `<div class="row minor sel-list-head">${iconHtml('list-checks')}${t('Escolha as opções desejadas:')}</div>`,
        ...options.map(option => {
          const words = escapeHtml(option)
          return `<label class="sel-list-item"><input type="checkbox" class="sel-list-cb" data-text="${words}"><span dir="auto">${words}</span></label>`
        }),
        `<button class="btn small sel-list-send" type="button" data-act="send-list">${iconHtml('upload')}${t('Enviar seleções ao prompt')}</button>`,
      ],
      close: '</div>',
    },
  ]
}

export const summaryBlock = (text: string): Block[] => {
  const summary = text.replace(/^[\s-]+/, '').trimEnd()
  if (!summary) return []
  return [
    {
      open: `<div class="resumo-block">${iconHtml('clipboard-check')}<div class="resumo-body" dir="auto"><span class="resumo-label">${t('Resumo')}</span>`,
      items: [nl2br(mdInline(escapeHtml(summary)))],
      close: '</div></div>',
    },
  ]
}

export const renderResumoBlock = (text: string) => summaryBlock(text).map(blockHtml).join('')
