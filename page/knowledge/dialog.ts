import './dialog.css'
import { mayAsk } from '../chat/kind-chooser'
import { dropZone } from '../documents/intake'
import { choiceBar } from '../kernel/choices'
import { openDialog, showAlert } from '../kernel/dialog'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { messageCountText } from '../threads/cards'
import type { Thread } from '../threads/thread'
import { knowledgeAnalisarUrl, knowledgeClearBase, knowledgeHandleFiles } from './actions'
import { analysisLine, shownAnalyses } from './analysis'
import { baseView, hint } from './base-view'
import { isKnowledgeLocal, knownBase, loadBase, ownBase } from './bases'
import { knowledgeShowExport } from './export'
import { baseFacts } from './facts'
import { ACCEPTED_TYPES } from './files'
import { knowledgeCreateBase, knowledgePromote } from './project-actions'

const analyseAddress = async (thread: Thread, event: Event) => {
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const text = field.value.trim()
  if (!text) return
  const address = /^https?:\/\//i.test(text) ? text : `https://${text}`
  if (/\s/.test(text) || !URL.canParse(address))
    return showAlert(t('URL inválida. Cole um endereço http/https completo.'))
  const result = await knowledgeAnalisarUrl(thread, address)
  // The person may have typed the next address meanwhile.
  if (result && field.value.trim() === text) field.value = ''
}

const documentsTab = (thread: Thread) => html`
  ${dropZone(t('Arraste arquivos ou clique para selecionar'), files => knowledgeHandleFiles(thread, files), {
    hint: t('.md, .txt, .pdf, .docx, .html — máx 5MB'),
    types: ACCEPTED_TYPES,
    look: 'kb-drop',
  })}
  <form class="wraps kb-url" @submit=${(event: Event) => analyseAddress(thread, event)}>
    <input
      class="field"
      inputmode="url"
      autocomplete="off"
      spellcheck="false"
      placeholder="...ou cole uma URL para analisar (https://...)"
      aria-label="URL"
    />
    <button class="btn">Analisar URL</button>
  </form>
  ${
    isKnowledgeLocal(thread)
      ? nothing
      : hint(
          'info',
          t('Ao adicionar um arquivo ou URL, você escolhe o destino: base do projeto, base desta thread ou só o chat.'),
        )
  }
  <div class="kb-runs">${shownAnalyses(thread).map(analysisLine)}</div>
  <div class="kb-holds">${baseView(
    ownBase(thread),
    baseFacts,
    t('Remover este documento e o conhecimento extraído dele da base desta thread?'),
  )}</div>`

const MAX_LISTED = 20

/** The other threads, whose conversations and knowledge can be imported into this one. */
const importTab = (thread: Thread, onBegin: () => void) => {
  const others = state.threads.filter(one => one !== thread && one.messages.some(({ greeting }) => !greeting))
  const importFrom = async (source: Thread) => {
    onBegin()
    const { importThreadKnowledge } = await import('../exporting/importing')
    void importThreadKnowledge(source, thread)
  }
  if (!others.length) return html`<p class="muted">Nenhuma outra thread com conteúdo.</p>`
  return html`<p class="muted">Selecione uma thread para importar tags e resumo.</p>
    <ul class="kb-threads">
      ${others.slice(0, MAX_LISTED).map(
        one => html`<li class="row">
          <span class="grow">
            <strong class="cut">${one.title || t('Sem título')}</strong>
            <small class="faint">${messageCountText(one.messages.length)}</small>
          </span>
          ${wordButton(t('Importar'), () => importFrom(one), 'small', 'brain')}
        </li>`,
      )}
    </ul>`
}

/** The buttons for a thread's whole base. */
const baseActions = (thread: Thread) => {
  const base = ownBase(thread)
  const hasKnowledge = !!knownBase(base).status?.meta
  const isShared = base.scope !== 'device'
  return html`
    ${wordButton(t('Limpar base'), () => knowledgeClearBase(thread), 'quiet says-bad', '', { disabled: !hasKnowledge })}
    ${isShared && state.kbCanManage ? wordButton(t('Nova base'), () => knowledgeCreateBase(), 'quiet') : nothing}
    ${isShared && hasKnowledge ? wordButton(t('Exportar base'), () => knowledgeShowExport(base)) : nothing}
    ${
      isShared && hasKnowledge && thread.projectId
        ? wordButton(t('Promover para o projeto'), () => knowledgePromote(thread))
        : nothing
    }`
}

/** Opens the dialog where people add to a thread's knowledge, share it and delete it. */
export const openKnowledgeModal = (thread: Thread) => {
  if (!mayAsk(thread)) return
  let tab = 'own'
  const show = (next: string) => {
    tab = next
    redraw()
  }
  void loadBase(ownBase(thread))
  openDialog({
    get title() {
      return t('Conhecimento da Thread')
    },
    look: 'knowledge',
    body: () => html`
      ${choiceBar({ own: t('Documentos'), other: t('De outra thread') }, tab, show)}
      ${tab === 'own' ? documentsTab(thread) : importTab(thread, () => show('own'))}`,
    footer: () => (tab === 'own' ? baseActions(thread) : nothing),
  })
}
