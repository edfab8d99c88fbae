import { partirFences } from '../content/fences'
import { checkboxesAsText, mdInline, renderMarkdown } from '../content/markdown'
import { optionsIn, segments } from '../content/markers'
import { t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { type ChatMessage, hasFailed } from '../threads/message'

/* Renders messages for exported and published pages. The class names are a file format: `readSaved` also reads old exports. */

const VX_LANG_PREVIEW = /^(?:html?|svg|xml|xhtml)$/i
const VX_COMECA_COM_TAG = /^\s*<(?:!doctype|html|head|body|style|script|[a-z][a-z\d-]*[\s>])/i

/** Whether to offer a preview of this code. */
export const vxEhPreview = (code: string, language = '') =>
  VX_LANG_PREVIEW.test(language) || VX_COMECA_COM_TAG.test(code)

export const vxExportCode = (code: string, language = '') => {
  const preview = vxEhPreview(code, language)
    ? `<button class="vx-prev-btn" type="button" data-vx-prev>${t('Preview')}</button>`
    : ''
  return `<div class="code-block-wrapper"><div class="code-head"><span>${escapeHtml(language || 'code')}</span>${preview}</div><pre class="code-block">${escapeHtml(code.replace(/^[\r\n]+|[\r\n]+$/g, ''))}</pre></div>`
}

const vxExportSegment = (text: string) =>
  // `checkboxesAsText` also applies to lists inside of code blocks.
  partirFences(checkboxesAsText(text.trim()))
    .map(part => (part.type === 'code' ? vxExportCode(part.code, part.lang) : renderMarkdown(part.value.trim(), true)))
    .join('')

const summary = (text: string) =>
  `<div class="resumo-block"><span class="resumo-label">${t('Resumo')}</span><div class="resumo-body">${vxExportSegment(text)}</div></div>`

/** The items are HTML. */
export const listOf = (items: string[]) => `<ul class="md-list">${items.map(item => `<li>${item}</li>`).join('')}</ul>`

const vxExportOptions = (text: string) => {
  const options = optionsIn(text).map(line => mdInline(escapeHtml(line)))
  return options.length
    ? `<div class="vx-opcoes"><div class="vx-opcoes-head">${t('Opções')}</div>${listOf(options)}</div>`
    : ''
}

/** Renders a model's text, including its marked blocks, such as options and summaries. */
export const vxExportRich = (text: string) =>
  segments(text)
    .map(({ type, value }) =>
      type === 'options' ? vxExportOptions(value) : type === 'resumo' ? summary(value) : vxExportSegment(value),
    )
    .join('')

const list = (head: string, items: string[]) => (items.length ? `<b>${head}</b>${listOf(items)}` : '')

const source = ({ title, url = '' }: { title?: string; url?: string }) => {
  const words = escapeHtml(title || url || 'fonte')
  return /^https?:/i.test(url)
    ? `<a href="${escapeHtml(url)}" target="_blank" rel="noopener noreferrer">${words}</a>`
    : words
}

const vxExportFontes = ({ sources, knowledge }: Partial<ChatMessage>) => {
  const parts = [
    list(t('Fontes consultadas na web'), (sources ?? []).map(source)),
    list(
      t('Base de Conhecimento'),
      (knowledge ?? []).map(one => escapeHtml(typeof one === 'string' ? one : one.name || one.title || one.url)),
    ),
  ].join('')
  return parts && `<div class="vx-sources">${parts}</div>`
}

/** Renders a message, with the HTML `above` its text; empty if there is nothing to show. */
export const conversationRow = (message: Partial<ChatMessage>, above = '') => {
  const { failure } = message
  // An incomplete answer says so in the export, too.
  const remark = failure && !hasFailed(message) ? `<p class="md-p"><i>${escapeHtml(failure)}</i></p>` : ''
  const body = above + vxExportRich(message.content ?? '') + remark
  if (!body.trim() && !message.resumo) return ''
  const side = message.role === 'user' ? 'user' : 'ai'
  const author = side === 'user' ? message.coopName || t('Você') : 'Velmora'
  return `<div class="vx-msg ${side}${message.inactive ? ' inactive' : ''}"><div class="vx-who">${escapeHtml(author)}</div><div class="bubble ${side}">${body}${
    message.resumo ? summary(message.resumo) : ''
  }${vxExportFontes(message)}</div></div>`
}
