import { edition } from '../account/settings'
import { now } from '../kernel/clock'
import { iconHtml } from '../kernel/icon'
import { fmtDateTime, t } from '../kernel/language'
import { escapeHtml } from '../kernel/text'
import { messageCountText } from '../threads/cards'
import { threadCode } from '../threads/code'
import { type ChatMessage, storedForm } from '../threads/message'
import { formatDate, isVault, type Thread } from '../threads/thread'
import css from './export.css?inline'
import { vxExportMessage } from './message'
import script from './page-script.js?raw'
import { listOf } from './rows'

const VX_LOGO_SVG = `<svg class="vx-logo" viewBox="0 0 32 32" aria-hidden="true"><rect width="32" height="32" rx="9" fill="#6a5cf0"/><path transform="translate(6.4 6.4) scale(.8)" fill="none" stroke="#fff" stroke-width="2.4" stroke-linecap="round" stroke-linejoin="round" d="M2.992 16.342a2 2 0 0 1 .094 1.167l-1.065 3.29a1 1 0 0 0 1.236 1.168l3.413-.998a2 2 0 0 1 1.099.092 10 10 0 1 0-4.777-4.719"/></svg>`

const topBar = (code: string) => {
  const label = t('Alternar claro e escuro')
  return `<header class="vx-bar">${VX_LOGO_SVG}<span class="vx-bar-name"><span>Vel</span><span>mora</span></span><span class="vx-bar-tag">${code && `#${escapeHtml(code)}`}</span><span class="vx-bar-actions"><button class="vx-theme" id="vxTema" type="button" title="${label}" aria-label="${label}">${iconHtml('sun', 'vx-ico-sun')}${iconHtml('moon', 'vx-ico-moon')}</button></span></header>`
}

const chip = (text: string, plain = true) =>
  `<span class="vx-chip${plain ? ' vx-chip-plain' : ''}">${escapeHtml(text)}</span>`

const headCard = (thread: Thread) => {
  const stars = Math.min(5, Math.round(thread.rating))
  const chips = [
    chip(isVault(thread) ? t('Modo Cofre') : t('Sincronizada'), false),
    chip(messageCountText(thread.messages.length)),
    chip(`${t('Atualizado:')} ${formatDate(thread.updatedAt)}`),
    ...thread.tags.map(tag => chip(tag, false)),
    stars > 0 ? `<span class="vx-stars">${'★'.repeat(stars)}</span>` : '',
  ]
  return `<section class="vx-head"><h1>${escapeHtml(thread.title)}</h1>${
    thread.desc ? `<p class="vx-desc">${escapeHtml(thread.desc)}</p>` : ''
  }<div class="vx-chips">${chips.join('')}</div></section>`
}

const fileList = ({ attachments }: Thread) => {
  const files = attachments.map(({ name, date }) =>
    escapeHtml([name || 'arquivo', date && formatDate(date)].filter(Boolean).join(' · ')),
  )
  return files.length ? `<section class="vx-files"><h2>${t('Arquivos da Thread')}</h2>${listOf(files)}</section>` : ''
}

const overlay = () =>
  `<div class="vx-prev" id="vxPrev" hidden><div class="vx-prev-bar"><span>${t('Preview')}</span><button id="vxPrevFechar" type="button">${t('Fechar')}</button></div><iframe id="vxPrevFrame" title="Preview" sandbox="allow-scripts allow-modals allow-forms allow-popups"></iframe></div>`

const isRemembered = ({ role, isHtml, isWorkspaceContext, greeting }: ChatMessage) =>
  !isHtml && !isWorkspaceContext && !greeting && !['system', 'mcp'].includes(role)

/**
 * The conversation as data for an import, without what only models get, such as the full texts of files. `<` is escaped, so that
 * no text can end the script element.
 */
const memory = ({ title, desc, tags, kind }: Thread, messages: ChatMessage[]) =>
  `<script type="application/json" id="pendrel-memory">${JSON.stringify({
    title,
    desc,
    tags,
    kind,
    messages: messages.filter(isRemembered).map(({ role, content, ts, inactive }) => ({ role, content, ts, inactive })),
  }).replaceAll('<', '\\u003c')}</script>`

/** Exports a thread as a single HTML page that needs no other files. */
export const buildThreadExportHtml = async (thread: Thread): Promise<string> => {
  const messages = thread.messages.map(storedForm)
  const rows = (await Promise.all(messages.map(vxExportMessage))).join('')
  return `<!doctype html>
<html lang="pt-BR">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(thread.title)} · Velmora</title>
<style>${css}</style>
</head>
<body>
${topBar(threadCode(thread))}
<main class="vx-wrap">
${headCard(thread)}
<section class="vx-chat">${
    rows || `<div class="vx-msg sys"><div class="vx-sys">${t('Esta thread ainda não tem mensagens.')}</div></div>`
  }</section>
${fileList(thread)}
<footer>
<p class="vx-foot">${t('Exportado do Velmora em')} ${fmtDateTime(now())}</p>
<p class="vx-made">${t('Made with Velmora')} · <a href="${escapeHtml(edition.web)}" target="_blank" rel="noopener">${t('Crie sua conta gratuita')}</a></p>
</footer>
</main>
${rows.includes('data-vx-prev>') ? overlay() : ''}
<script>${script}</script>
${memory(thread, messages)}
</body>
</html>
`
}
