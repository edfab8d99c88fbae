import './dialog.css'
import { openDialog, tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import type { Thread } from '../threads/thread'
import { knowledgeAnalisarUrl, knowledgeClearBase, knowledgeHandleFiles } from './actions'
import { analysesOf, analysisLine } from './analysis'
import { baseView } from './base-view'
import { knownBase, loadBase, ownBase, staysHere } from './bases'
import { baseFacts } from './facts'
import { ACCEPTED } from './files'

const dropZone = (thread: Thread) => {
  const mark = (event: DragEvent, over: boolean) => {
    event.preventDefault()
    ;(event.currentTarget as Element).classList.toggle('dragover', over)
  }
  return html`<label
    class="kb-drop"
    @dragover=${(event: DragEvent) => mark(event, true)}
    @dragleave=${(event: DragEvent) => mark(event, false)}
    @drop=${(event: DragEvent) => {
      mark(event, false)
      void knowledgeHandleFiles(thread, [...(event.dataTransfer?.files ?? [])])
    }}
  >
    ${icon('upload')}<strong>Arraste arquivos ou clique para selecionar</strong>
    <span>.md, .txt, .pdf, .docx, .html — máx 5MB</span>
    <input
      type="file"
      multiple
      accept=${ACCEPTED}
      @change=${(event: Event) => {
        const field = event.currentTarget as HTMLInputElement
        const files = [...(field.files ?? [])]
        // The same file can be chosen again.
        field.value = ''
        void knowledgeHandleFiles(thread, files)
      }}
    />
  </label>`
}

const analyseAddress = async (thread: Thread, event: Event) => {
  event.preventDefault()
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const text = field.value.trim()
  if (!text) return
  const address = /^https?:\/\//i.test(text) ? text : `https://${text}`
  if (!URL.canParse(address)) return tell(t('URL inválida. Cole um endereço http/https completo.'))
  if (await knowledgeAnalisarUrl(thread, address)) field.value = ''
}

const documentsTab = (thread: Thread) => html`
  ${dropZone(thread)}
  <form class="kb-url" @submit=${(event: Event) => analyseAddress(thread, event)}>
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
    staysHere(thread)
      ? nothing
      : html`<p class="kb-hint">${icon('info')}
          <span>Ao adicionar um arquivo ou URL, você escolhe o destino: base do projeto, base desta thread ou só o chat.</span>
        </p>`
  }
  <div class="kb-runs">${analysesOf(thread).map(analysisLine)}</div>
  <div class="kb-holds">${baseView(ownBase(thread), baseFacts)}</div>`

/** The documents of a thread: gives it more, and takes them away again. */
export const openKnowledgeModal = (thread: Thread) => {
  void loadBase(ownBase(thread))
  openDialog({
    get title() {
      return t('Conhecimento da Thread')
    },
    look: 'knowledge',
    body: () => documentsTab(thread),
    footer: () => html`<button
      class="btn quiet says-bad"
      ?disabled=${!knownBase(ownBase(thread)).status?.meta}
      @click=${() => knowledgeClearBase(thread)}
    >Limpar base</button>`,
  })
}
