import './export.css'
import { exportKnowledge, type KnowledgeDocument } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { openDialog, showAlert } from '../kernel/dialog'
import { bound } from '../kernel/fields'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { spinnerIf } from '../kernel/work'
import { type Base, knownBase, loadBase, loadIfAnalysing } from './bases'
import { aboutDocument, documentRows } from './document-rows'
import { knowledgeCreateBase } from './project-actions'
import { projectOptions } from './projects'
import { copyToProject } from './replacements'

const NEW = '__new__'

const source = (base: Base) =>
  base.scope === 'project'
    ? ({ fromScope: 'project', fromProjectId: base.projectId } as const)
    : ({ fromScope: 'thread', fromThreadId: base.threadId } as const)

/** Opens the dialog that copies documents with their knowledge to a project. `only` is the key of the one to tick at first. */
export const knowledgeShowExport = async (base: Base, only?: string) => {
  await loadIfAnalysing(base)
  const chosen = { to: '' }
  let busy = false
  const docs = () => (knownBase(base).status?.meta?.docs ?? []).filter(({ key }) => key)
  const allKeys = () => docs().map(({ key }) => key)
  /** The keys of the ticked documents. Those that join the list later aren't among them. */
  let ticked = new Set(only ? [only] : allKeys())
  const tickAll = (on: boolean) => {
    ticked = new Set(on ? allKeys() : [])
    redraw()
  }

  const run = async () => {
    const keys = allKeys().filter(key => ticked.has(key))
    const { to } = chosen
    if (!to) return showAlert(t('Escolha a base de destino.'))
    if (!keys.length) return showAlert(t('Selecione ao menos um conhecimento para exportar.'))
    const toProjectId = to === NEW ? await knowledgeCreateBase(t('Nome da nova base:')) : to
    if (!toProjectId) return
    // If the copying fails, the next attempt goes into the base that was just created.
    chosen.to = toProjectId
    busy = true
    redraw()
    try {
      // Even if all are ticked, the request names them: others may have been analysed since.
      const copied = docs().filter(({ key }) => keys.includes(key))
      const exported = await copyToProject(toProjectId, copied, () =>
        callService(exportKnowledge, { ...source(base), toProjectId, docKeys: keys }),
      )
      if (!exported) {
        busy = false
        return redraw()
      }
      const { nodes: n, edges: m, docs: d } = exported
      close()
      void loadBase({ scope: 'project', projectId: toProjectId })
      await showAlert(
        t('Exportação concluída! {n} conceitos, {m} relações e {d} documento(s) copiados para a base de destino.', {
          n,
          m,
          d,
        }),
      )
    } catch (error) {
      busy = false
      redraw()
      await showAlert(t('Falha ao exportar: ') + (error as Error).message)
    }
  }

  const row = (doc: KnowledgeDocument) => html`<label>
    <input
      type="checkbox"
      .checked=${ticked.has(doc.key)}
      @change=${() => {
        if (!ticked.delete(doc.key)) ticked.add(doc.key)
        redraw()
      }}
    />
    ${aboutDocument(doc)}
  </label>`

  const close = openDialog({
    title: t('Exportar base'),
    look: 'kb-export',
    body: () => html`
      <p class="muted">${base.scope === 'project' ? t('Origem: base do projeto vinculado') : t('Origem: base desta thread')}</p>
      <div class="row">
        <h3 class="grow">Conhecimentos a exportar:</h3>
        ${wordButton(t('marcar todos'), () => tickAll(true), 'quiet small')}
        ${wordButton(t('limpar'), () => tickAll(false), 'quiet small')}
      </div>
      ${docs().length ? documentRows(docs(), row) : html`<p class="faint">Nenhum documento nesta base.</p>`}
      <select class="field" aria-label="Base de destino" ${bound(chosen, 'to')}>
        <option value="">Escolha a base de destino...</option>
        ${projectOptions(chosen.to)}
        ${state.kbCanManage ? html`<option value=${NEW}>＋ Criar nova base…</option>` : nothing}
      </select>`,
    footer: () => html`
      ${wordButton(t('Cancelar'), () => close())}
      <button class="btn go" ?disabled=${busy} @click=${run}>
        ${spinnerIf(busy)}Exportar
      </button>`,
  })
}
