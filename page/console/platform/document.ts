import { type KnowledgeDocument, updateDocument } from '../../../common/knowledge'
import { openDialog } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { loadBase } from '../../knowledge/bases'
import { type Analysis, analysisView, findAnalysis } from '../../knowledge/viewer'
import { attempt, change } from '../company/source'

/** What a document taught, to be read, and rewritten by those who may. */
export const akbOpenDoc = async (projectId: string, doc: KnowledgeDocument, edit = false) => {
  const base = { scope: 'project', projectId } as const
  let analysis: Analysis | undefined
  /** The text as it is typed; null while it is only read. */
  let typed: string | null = null
  let isSaving = false

  const write = () => {
    typed = analysis?.md ?? ''
    redraw(() => document.getElementById('akbDocEdit')?.focus())
  }
  const save = async () => {
    const md = typed!
    isSaving = true
    redraw()
    const isDone = await attempt(async () => {
      if (!md.trim()) throw new Error(t('O conteúdo .md não pode ficar vazio.'))
      await change(updateDocument, { ...base, docKey: doc.key, md })
    })
    isSaving = false
    if (isDone) {
      analysis = { ...analysis, md }
      if (typed === md) typed = null
      void loadBase(base)
    }
    redraw()
  }

  const leave = openDialog({
    title: doc.name,
    look: 'wide org-document',
    body: () =>
      typed === null
        ? analysisView(analysis, t('(Este documento não tem .md salvo.)'))
        : html`<textarea
            class="field"
            id="akbDocEdit"
            aria-label=${doc.name}
            .value=${typed}
            @input=${({ currentTarget }: Event) => {
              typed = (currentTarget as HTMLTextAreaElement).value
            }}
          ></textarea>`,
    footer: () => html`
      <button class="btn" @click=${() => leave()}>Fechar</button>
      ${
        typed === null
          ? html`<button class="btn" ?disabled=${!doc.canChange || !analysis || !!analysis.failure} @click=${write}>
              ${icon('pen')}<span>Editar</span>
            </button>`
          : html`<button class="btn go" ?disabled=${isSaving} @click=${save}>${icon('save')}<span>Salvar</span></button>`
      }`,
  })
  analysis = await findAnalysis(base, doc)
  if (edit && !analysis.failure) write()
  redraw()
}
