import { iconHtml } from '../kernel/icon'
import { escapeHtml } from '../kernel/text'
import { partirFences } from './fences'
import type { Block } from './markdown'

/** A complete Markdown document in a reply, offered as a file. */
interface MarkdownDocument {
  nome: string
  code: string
}

const titleOf = (code: string) =>
  code.match(/^#[^\S\n]+(.+)$/m)?.[1] ?? code.match(/^\*\*(.{3,80})\*\*\s*$/m)?.[1] ?? ''

export const extrairDocsMarkdown = (text: string): MarkdownDocument[] => {
  if (!/```\s*(?:markdown|md)/.test(text)) return []
  const uses = new Map<string, number>()
  const documents: MarkdownDocument[] = []
  for (const part of partirFences(text)) {
    if (part.type !== 'code' || !/^(?:markdown|md)$/.test(part.lang)) continue
    const code = part.code.trimEnd()
    if (!code) continue
    const title = titleOf(code)
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, '-')
      .replace(/^-|-$/g, '')
    const name = [...title].slice(0, 60).join('') || `documento-${documents.length + 1}`
    const use = (uses.get(name) ?? 0) + 1
    uses.set(name, use)
    documents.push({ nome: `${name}${use > 1 ? `-${use}` : ''}.md`, code })
  }
  return documents
}

/** The download cards under a reply. Each contains its document, so that it works wherever the markup is stored. */
export const documentCards = (documents: MarkdownDocument[]): Block[] =>
  documents.length
    ? [
        {
          open: '<div class="wraps md-download-row">',
          items: documents.map(
            ({ nome, code }) =>
              `<button class="btn md-dl-card" type="button" data-act="download-document" data-text="${escapeHtml(code)}">${iconHtml(
                'download',
              )}<span class="md-dl-name">${escapeHtml(nome)}</span></button>`,
          ),
          close: '</div>',
        },
      ]
    : []
