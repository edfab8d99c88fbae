import './viewer.css'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type KnowledgeDocument, readAnalysis } from '../../common/knowledge'
import { ask } from '../account/ask'
import { offerFile } from '../chat/code-actions'
import { processAIContent } from '../content/content'
import { downloadSavedFile } from '../documents/actions'
import { openDialog } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { activeThread } from '../threads/thread'
import type { Base } from './bases'
import { knowledgeShowExport } from './export'

interface Analysis {
  md?: string
  resumo?: string
  /** Why there is neither. */
  failure?: string
}

const prose = (text: string) => html`<div class="prose">${unsafeHTML(processAIContent(text))}</div>`

const analysisView = ({ md = '', resumo = '', failure }: Analysis) => {
  if (failure) return html`<p class="says-bad" role="alert">${t('Erro: ') + failure}</p>`
  if (!md && !resumo)
    return html`<p class="muted">(Este documento foi analisado antes do viewer .md — reenvie o arquivo para gerar a análise completa.)</p>`
  // An analysis begins with the summary.
  return html`<section class="kb-summary">
    ${resumo ? html`<h3>${icon('brain')}<span>O que a IA entendeu do documento</span></h3>${prose(resumo)}` : nothing}
    ${md ? prose(md.replace(resumo, '')) : nothing}
  </section>`
}

/** Shows what a document taught. A large base tells it one document at a time. */
export const kbOpenDoc = async (base: Base, { name, key: docKey, md, resumo }: KnowledgeDocument) => {
  if (base.scope === 'device') return
  let analysis: Analysis | null = md || resumo ? { md, resumo } : null
  const original = activeThread()?.attachments.find(file => file.name === name && file.storageId)
  const save = () =>
    offerFile(
      `${name.replace(/\.[a-z0-9]+$/i, '') || 'analise'}.analise.md`,
      'text/markdown;charset=utf-8',
      analysis?.md || analysis?.resumo || '',
    )
  openDialog({
    title: name,
    look: 'wide',
    body: () =>
      analysis
        ? analysisView(analysis)
        : html`<p class="row muted">${icon('loader-circle', 'ic-spin')}<span>Carregando...</span></p>`,
    footer: () => html`
      <button class="btn quiet" @click=${() => knowledgeShowExport(base, docKey)}>Exportar base</button>
      ${
        original
          ? html`<button class="btn" @click=${() => downloadSavedFile(original)}>${icon('file')}<span>Arquivo original</span></button>`
          : nothing
      }
      <button class="btn" ?disabled=${!analysis?.md && !analysis?.resumo} @click=${save}>
        ${icon('download')}<span>Baixar .md</span>
      </button>`,
  })
  analysis ??= await ask(readAnalysis, { ...base, docKey }).catch(({ message }: Error) => ({ failure: message }))
  redraw()
}
