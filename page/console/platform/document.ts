import { type KnowledgeDocument, updateDocument } from '../../../common/knowledge'
import { runOrAlert } from '../../account/source'
import { openDialog } from '../../kernel/dialog'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { newTaskRunner } from '../../kernel/work'
import { loadBase } from '../../knowledge/bases'
import { type AnalysisText, analysisView, findAnalysis } from '../../knowledge/viewer'
import { sendChange } from '../company/change'
import { saveMerged } from '../company/save-merged'

/** Opens a dialog with the analysis of a document, which people can edit if they may change the document. */
export const akbOpenDoc = async (projectId: string, doc: KnowledgeDocument, edit = false) => {
  const base = { scope: 'project', projectId } as const
  let analysis: AnalysisText | undefined
  let isEditing = false
  const work = newTaskRunner()

  const startEditing = () => {
    isEditing = true
    redraw(() => document.getElementById('akbDocEdit')?.focus())
  }
  const save = (event: Event) => {
    const field = (event.currentTarget as Element).querySelector('textarea')!
    const md = field.value
    return work.run(async () => {
      await runOrAlert(async () => {
        if (!md.trim()) throw new Error(t('O conteúdo .md não pode ficar vazio.'))
        const saved = await saveMerged(
          { md: analysis?.md ?? '' },
          { md },
          (text, from) => sendChange(updateDocument, { ...base, ...text, docKey: doc.key, from }),
          theirs => theirs.md,
        )
        if (!saved) return
        analysis = { ...analysis, ...saved }
        isEditing = field.value !== md
        void loadBase(base)
      })
    })
  }

  const close = openDialog({
    title: doc.name,
    look: 'wide org-document',
    body: () =>
      isEditing
        ? html`<form id="akbDoc" @submit=${save}>
            <textarea class="field" id="akbDocEdit" aria-label=${doc.name} .defaultValue=${analysis?.md ?? ''}></textarea>
          </form>`
        : analysisView(analysis, t('(Este documento não tem .md salvo.)')),
    footer: () => html`
      ${wordButton(t('Fechar'), () => close())}
      ${
        isEditing
          ? html`<button class="btn go" form="akbDoc" ?disabled=${work.busy}>${icon('save')}Salvar</button>`
          : wordButton(t('Editar'), startEditing, '', 'pen', {
              disabled: !doc.canChange || !analysis || !!analysis.failure,
            })
      }`,
  })
  analysis = await findAnalysis(base, doc)
  if (edit && !analysis.failure) startEditing()
  redraw()
}
