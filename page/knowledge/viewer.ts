import './viewer.css'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type KnowledgeBase, type KnowledgeDocument, readAnalysis } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { downloadFile } from '../chat/code-actions'
import { processAIContent } from '../content/content'
import { downloadSavedFile } from '../documents/actions'
import { openDialog } from '../kernel/dialog'
import { icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { activeThread } from '../threads/thread'
import type { Base } from './bases'
import { knowledgeShowExport } from './export'

export interface AnalysisText {
  md?: string
  resumo?: string
  /** Why the analysis couldn't be loaded. */
  failure?: string
}

const prose = (text: string) => html`<div class="prose">${unsafeHTML(processAIContent(text))}</div>`

/** `missing` shows instead of an analysis if the document has none. */
export const analysisView = (analysis?: AnalysisText, missing = '') => {
  if (!analysis) return html`<p class="row muted">${spinner()}Carregando...</p>`
  const { md = '', resumo = '', failure } = analysis
  if (failure) return html`<p class="says-bad" role="alert">${t('Erro: ') + failure}</p>`
  if (!md && !resumo && !missing)
    return html`<p class="muted">(Este documento foi analisado antes do viewer .md — reenvie o arquivo para gerar a análise completa.)</p>`
  // An analysis begins with the summary, which shows already.
  return html`<section class="kb-summary">
    ${resumo ? html`<h3>${icon('brain')}O que a IA entendeu do documento</h3>${prose(resumo)}` : nothing}
    ${md ? prose(md.replace(resumo, '')) : missing ? html`<p class="muted">${missing}</p>` : nothing}
  </section>`
}

/** The analysis of a document. The list of a large base lacks it, so it is loaded then. */
export const findAnalysis = async (base: KnowledgeBase, { key: docKey, md, resumo }: KnowledgeDocument) => {
  if (md || resumo) return { md, resumo }
  return callService(readAnalysis, { ...base, docKey }).catch(
    ({ message }: Error): AnalysisText => ({ failure: message }),
  )
}

/** Opens a dialog with the analysis of a document. */
export const kbOpenDoc = async (base: Base, doc: KnowledgeDocument) => {
  if (base.scope === 'device') return
  const { name, key } = doc
  let analysis: AnalysisText | undefined
  const original = activeThread()?.attachments.find(file => file.name === name && file.storageId)
  const save = () =>
    downloadFile(
      `${name.replace(/\.[a-z0-9]+$/i, '') || 'analise'}.analise.md`,
      'text/markdown;charset=utf-8',
      analysis?.md || analysis?.resumo || '',
    )
  openDialog({
    title: name,
    look: 'wide',
    body: () => analysisView(analysis),
    footer: () => html`
      ${wordButton(t('Exportar base'), () => knowledgeShowExport(base, key), 'quiet')}
      ${original ? wordButton(t('Arquivo original'), () => downloadSavedFile(original), '', 'file') : nothing}
      ${wordButton(t('Baixar .md'), save, '', 'download', { disabled: !analysis?.md && !analysis?.resumo })}`,
  })
  analysis = await findAnalysis(base, doc)
  redraw()
}
