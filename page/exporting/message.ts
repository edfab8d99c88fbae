import { edition } from '../account/settings'
import { cleanCard } from '../content/clean'
import { fileStorage, fileToBase64 } from '../kernel/files'
import { escapeHtml } from '../kernel/text'
import { mcpImagensDe } from '../mcp/agent/picture-addresses'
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

/** Where `withPictures` puts a picture from this device's file store. */
const pictureKey = (key?: string) => (key ? ` data-img-storage="${escapeHtml(key)}"` : '')

/** The record of one tool call. */
const vxExportMcp = (message: ChatMessage) => {
  const { servidor, status, tool, nomeFn, args, resultado, erro, cofre, imageRefs = [] } = message
  const argsJson = JSON.stringify(args ?? {}, null, 2)
  return [
    `<div class="vx-mcp"><div><b>MCP</b> <span class="vx-mcp-sv">${text(servidor, '?')} · ${text(status, 'pendente')}</span></div>`,
    `<span class="vx-mcp-tool">${text(tool || nomeFn)}</span>`,
    erro ? `${label('erro')}<p>${text(erro)}</p>` : '',
    argsJson === '{}' ? '' : label('argumentos') + vxExportCode(argsJson, 'json'),
    resultado
      ? label('resultado') +
        vxExportCode(typeof resultado === 'string' ? resultado : JSON.stringify(resultado, null, 2), 'text')
      : '',
    // For a call from a private thread, nothing is loaded from other servers, neither for the export nor when that is read.
    cofre ? '' : pictures(mcpImagensDe(resultado)),
    ...imageRefs.map(key => `<div${pictureKey(key)}></div>`),
    '</div>',
  ].join('')
}

/** Larger pictures from an address aren't embedded. Those in the device's file store are, whatever their size. */
const MAX_PICTURE_BYTES = 10_000_000

/** Embeds a message's pictures: those in this device's file store, and those with an address, if that still works. */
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
      const response = await fetch(address, { signal: AbortSignal.timeout(15_000) })
      const bytes = await response.blob()
      if (response.ok && /^image\//.test(bytes.type) && bytes.size < MAX_PICTURE_BYTES)
        picture.src = await fileToBase64(bytes)
    } catch {
      // The picture's server doesn't allow this. The export loads the picture from there, as long as it exists.
    }
  }
  return template.innerHTML
}

const systemRow = (content: string, inactive?: boolean) =>
  `<div class="vx-msg sys${inactive ? ' inactive' : ''}">${content}</div>`

/** What is shown above a message's text: a generated picture, or the files of a prompt. */
const partsAboveText = ({ genImageUrl, attachedFiles = [] }: ChatMessage) => {
  if (genImageUrl) return `<img src="${escapeHtml(new URL(genImageUrl, edition.web).href)}" alt="">`
  const cards = attachedFiles.map(({ name, storageId }) => `<div${pictureKey(storageId)}>${escapeHtml(name)}</div>`)
  return cards.length ? `<div class="msg-attachments">${cards.join('')}</div>` : ''
}

/** A message as HTML; empty if there is nothing to show. */
export const vxExportMessage = async (message: ChatMessage): Promise<string> => {
  const { role, content = '', isHtml, estrutura, inactive } = message
  if (role === 'system' || message.greeting || message.isWorkspaceContext) return ''
  if (role === 'mcp') return systemRow(await withPictures(vxExportMcp(message)), inactive)
  if (role === 'mcp-widget') {
    const { rotulo, arquivo } = message
    const line = `${rotulo ?? ''}${arquivo ? ` — ${arquivo}` : ''}`.trim()
    return systemRow(`<div class="vx-sys">${text(line, 'upload')}</div>`, inactive)
  }
  // The text of a plan isn't HTML, even if `isHtml` is set.
  if (isHtml && !estrutura) {
    return systemRow(`<div class="vx-raw">${await withPictures(cleanCard(content))}</div>`, inactive)
  }
  const above = partsAboveText(message)
  return above ? withPictures(conversationRow(message, above)) : conversationRow(message)
}
