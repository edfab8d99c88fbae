import './documents.css'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type KnowledgeDocument, type KnowledgeStatus, readAnalysis } from '../../common/knowledge'
import { ask } from '../account/ask'
import { processAIContent } from '../content/content'
import { openDialog } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { kbRemoveDoc } from './actions'
import type { Base } from './bases'
import { sizeText } from './files'

const downloadMd = (name: string, text: string) => {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'text/markdown;charset=utf-8' }))
  link.download = `${name.replace(/\.[a-z0-9]+$/i, '') || 'analise'}.analise.md`
  link.click()
  URL.revokeObjectURL(link.href)
}

/** Shows what a document taught. A large base tells it one document at a time. */
const kbOpenDoc = async (base: Base, doc: KnowledgeDocument) => {
  if (base.scope === 'device') return
  let { md = '', resumo = '' } = doc
  let state: 'loading' | 'ready' | { failure: string } = md || resumo ? 'ready' : 'loading'
  const text = () => md || resumo
  openDialog({
    title: doc.name,
    look: 'wide',
    body: () => {
      if (state === 'loading')
        return html`<p class="row muted">${icon('loader-circle', 'ic-spin')}<span>Carregando...</span></p>`
      if (state !== 'ready') return html`<p class="says-bad" role="alert">${t('Erro: ')}${state.failure}</p>`
      return html`
        ${
          resumo
            ? html`<section class="kb-summary">
                <h3>${icon('brain')}<span>O que a IA entendeu do documento</span></h3>
                <div class="prose">${unsafeHTML(processAIContent(resumo))}</div>
              </section>`
            : nothing
        }
        ${md ? html`<div class="prose">${unsafeHTML(processAIContent(md.replace(resumo, '')))}</div>` : nothing}
        ${text() ? nothing : html`<p class="muted">Este documento não tem análise. Reenvie o arquivo para gerar uma.</p>`}`
    },
    footer: () => html`<button class="btn" ?disabled=${!text()} @click=${() => downloadMd(doc.name, text())}>
      ${icon('download')}<span>Baixar .md</span>
    </button>`,
  })
  if (state === 'ready') return
  try {
    ;({ md, resumo } = await ask(readAnalysis, { ...base, docKey: doc.key }))
    state = 'ready'
  } catch (error) {
    state = { failure: (error as Error).message }
  }
  redraw()
}

const documentRow = (base: Base, doc: KnowledgeDocument) => {
  const { name, size, canChange } = doc
  const about = html`${icon('file-text')}<span class="cut">${name}</span><small>${sizeText(size)}</small>`
  return html`<li class="kb-doc">
    ${
      base.scope === 'device'
        ? html`<div class="text" title=${name}>${about}</div>`
        : html`<button class="text" title="Abrir a análise em .md" @click=${() => kbOpenDoc(base, doc)}>${about}</button>`
    }
    ${
      canChange
        ? html`<button
            class="icon"
            title="Remover da base"
            aria-label=${`${t('Remover da base')}: ${name}`}
            @click=${() => kbRemoveDoc(base, doc)}
          >${icon('x')}</button>`
        : nothing
    }
  </li>`
}

/** The documents of a base. */
export const documentList = (base: Base, { meta }: KnowledgeStatus) =>
  meta?.docs.length ? html`<ul class="kb-docs">${meta.docs.map(doc => documentRow(base, doc))}</ul>` : nothing
