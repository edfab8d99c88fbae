import { edition } from '../account/settings'
import { cleanCard } from '../content/clean'
import { fileStorage, fileToBase64 } from '../kernel/files'
import { escapeHtml } from '../kernel/text'
import { mcpImagensDe } from '../mcp/agent/images'
import type { ChatMessage } from '../threads/message'
import { conversationRow, vxExportCode } from './rows'

const text = (value: unknown, otherwise = '') => escapeHtml(value || otherwise)
const label = (words: string) => `<div class="vx-mcp-lbl">${words}</div>`

const pictures = (found: string[]) => {
  const links = found
    .map(escapeHtml)
    .map(
      address =>
        `<a href="${address}" target="_blank" rel="noopener noreferrer"><img src="${address}" alt="" loading="lazy"></a>`,
    )
  return links.length ? `${label('imagens')}${links.join(' ')}` : ''
}

/** The record of one tool call. */
const vxExportMcp = ({ servidor, status, tool, nomeFn, args, resultado, erro, cofre }: ChatMessage) => {
  const given = JSON.stringify(args ?? {}, null, 2)
  return [
    `<div class="vx-mcp"><div><b>MCP</b> <span class="vx-mcp-sv">${text(servidor, '?')} · ${text(status, 'pendente')}</span></div>`,
    `<span class="vx-mcp-tool">${text(tool || nomeFn)}</span>`,
    erro ? `${label('erro')}<p>${text(erro)}</p>` : '',
    given === '{}' ? '' : label('argumentos') + vxExportCode(given, 'json'),
    resultado
      ? label('resultado') +
        vxExportCode(typeof resultado === 'string' ? resultado : JSON.stringify(resultado, null, 2), 'text')
      : '',
    // What was asked in the Vault loads nothing from strangers, neither now nor where the page is read.
    cofre ? '' : pictures(mcpImagensDe(resultado)),
    '</div>',
  ].join('')
}

/** Larger pictures stay where they are. */
const LARGEST = 10_000_000

/** The page has its pictures in itself: those of this device's file store, and what still stands behind an address. */
const withPictures = async (markup: string) => {
  const template = document.createElement('template')
  template.innerHTML = markup
  const { content: card } = template
  for (const place of card.querySelectorAll<HTMLElement>('[data-img-storage]')) {
    const file = await fileStorage.getFile(place.dataset.imgStorage!).catch(() => null)
    place.querySelector('.cimg-loading')?.remove()
    if (!file) continue
    const picture = document.createElement('img')
    picture.src = await fileToBase64(new Blob([file], { type: place.dataset.imgMime || file.type }))
    place.prepend(picture)
  }
  for (const picture of card.querySelectorAll<HTMLImageElement>('img[src^="http"], img[src^="/"]')) {
    try {
      const address = new URL(picture.getAttribute('src')!, edition.web)
      const answer = await fetch(address, { signal: AbortSignal.timeout(15_000) })
      const bytes = await answer.blob()
      if (answer.ok && /^image\//.test(bytes.type) && bytes.size < LARGEST) picture.src = await fileToBase64(bytes)
    } catch {
      // Its server doesn't give it to other pages. The export shows it for as long as it stands there.
    }
  }
  return template.innerHTML
}

const systemRow = (content: string, inactive?: boolean) =>
  `<div class="vx-msg sys${inactive ? ' inactive' : ''}">${content}</div>`

/** What came with a message, to stand above its words: a picture that was made, or the files of a prompt. */
const companions = ({ genImageUrl, attachedFiles = [] }: ChatMessage) => {
  if (genImageUrl) return `<img src="${escapeHtml(new URL(genImageUrl, edition.web).href)}" alt="">`
  const cards = attachedFiles.map(
    ({ name, storageId }) =>
      `<div${storageId ? ` data-img-storage="${escapeHtml(storageId)}"` : ''}>${escapeHtml(name)}</div>`,
  )
  return cards.length ? `<div class="msg-attachments">${cards.join('')}</div>` : ''
}

/** One message as a row of the page; nothing for one that shows nothing. */
export const vxExportMessage = async (message: ChatMessage): Promise<string> => {
  const { role, content = '', isHtml, estrutura, inactive } = message
  if (role === 'system' || message.greeting || message.isWorkspaceContext) return ''
  if (role === 'mcp') return systemRow(await withPictures(vxExportMcp(message)), inactive)
  if (role === 'mcp-widget') {
    const { rotulo, arquivo } = message
    const line = `${rotulo ?? ''}${arquivo ? ` — ${arquivo}` : ''}`.trim()
    return systemRow(`<div class="vx-sys">${text(line, 'upload')}</div>`, inactive)
  }
  // A plan's text is no markup, whatever its message says.
  if (isHtml && !estrutura) {
    return systemRow(`<div class="vx-raw">${await withPictures(cleanCard(content))}</div>`, inactive)
  }
  const above = companions(message)
  return above ? withPictures(conversationRow(message, above)) : conversationRow(message)
}
