import type { KnowledgeDocument, KnowledgeStatus } from '../../../common/knowledge'
import { runOrAlert } from '../../account/source'
import { showAlert } from '../../kernel/dialog'
import { bound, option, pickedFile } from '../../kernel/fields'
import { icon, iconButton, rowAction, spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longRows } from '../../kernel/long-lists'
import { html, redraw } from '../../kernel/markup'
import { ownState, state } from '../../kernel/state'
import { kbRemoveDoc } from '../../knowledge/actions'
import { analyse, analysesOf, analysisLine } from '../../knowledge/analysis'
import { failureLine } from '../../knowledge/base-view'
import { knownBase, loadBase } from '../../knowledge/bases'
import { ACCEPTED_TYPES, sizeText, whyNotTaken } from '../../knowledge/files'
import { projectById } from '../../knowledge/projects'
import { withReplacements } from '../../knowledge/replacements'
import { refuseWhileViewingAs } from '../company/change'
import { akbOpenDoc } from './document'

/** The project whose documents show; '' for the first one, until the admin chooses. */
const open = ownState('consoleProject', () => ({ projectId: '' }))

/** The largest file that the service accepts, in MB. */
const MAX_FILE_MB = 12

/**
 * Whether the organisation has bases to manage here. People manage personal ones in their settings. While a SuperAdmin views the
 * program as somebody else, the bases would be the SuperAdmin's own, so none show.
 */
export const hasSharedBases = () => shared().length > 0 && !state.viewAs

const shared = () => state.kbProjects.filter(({ isOwn }) => !isOwn)
const shownProjectId = () => (projectById(open.projectId) ?? shared()[0]).id

/** Loads the documents of the base that shows. */
export const loadOrganisationBase = async () => {
  if (hasSharedBases()) await loadBase({ scope: 'project', projectId: shownProjectId() })
}

export const adminKnowledgeManage = (projectId: string) => {
  open.projectId = projectId
  void loadBase({ scope: 'project', projectId })
  redraw(() => document.getElementById('akbSection')?.scrollIntoView({ behavior: 'smooth' }))
}

const addFile = async (event: Event, onAdded: () => unknown) => {
  const file = pickedFile(event)
  if (!file) return
  const refusal = whyNotTaken(file, MAX_FILE_MB)
  if (refusal) return showAlert(refusal)
  if (!(await runOrAlert(async () => refuseWhileViewingAs()))) return
  const place = { scope: 'project', projectId: shownProjectId() } as const
  const [source] = (await withReplacements(null, place, [{ name: file.name, file }])) ?? []
  if (source && (await analyse(null, source, place))) onAdded()
}

/** The documents that are being added to a base. */
const runningAnalyses = (projectId: string) =>
  analysesOf(null)
    .filter(({ place }) => place.scope === 'project' && place.projectId === projectId)
    .map(one => html`<li>${analysisLine(one)}</li>`)

export const shortDate = (date?: string) => (date ? new Date(date).toLocaleDateString('pt-BR') : '—')

const documentRow = (projectId: string, doc: KnowledgeDocument) => {
  const { name, size, date, canChange } = doc
  const remove = () =>
    kbRemoveDoc(
      { scope: 'project', projectId },
      doc,
      t('Remover "{nome}" e o conhecimento extraído dele da base do projeto?', { nome: name }),
    )
  return html`<tr>
    <td><span class="row named">${icon('file-text')}<span class="cut" title=${name}>${name}</span></span></td>
    <td class="number">${sizeText(size)}</td>
    <td class="number">${shortDate(date)}</td>
    <td class="acts">
      ${rowAction('eye', t('Ver .md'), name, () => akbOpenDoc(projectId, doc))}
      ${
        canChange
          ? html`${rowAction('pen', t('Editar .md'), name, () => akbOpenDoc(projectId, doc, true))}
            ${rowAction('trash-2', t('Remover da base'), name, remove, 'ends')}`
          : ''
      }
    </td>
  </tr>`
}

const documents = (projectId: string, { meta }: KnowledgeStatus) => html`<table class="console-table base-documents">
    <thead><tr><th>Anexo</th><th class="number">Tamanho</th><th class="number">Data</th><th class="acts">Ações</th></tr></thead>
    ${longRows(
      meta?.docs ?? [],
      ({ key }) => key,
      doc => documentRow(projectId, doc),
    )}
  </table>
  ${meta?.docs.length ? '' : html`<p class="console-empty">Nenhum documento nesta base ainda. Use "Adicionar arquivo".</p>`}`

const card = (about: string, content?: unknown) => html`<section class="console-card organisation-base" id="akbSection">
  <h3>${icon('brain', 'faint')}Controle da Base de Conhecimento</h3>
  <p class="muted">${about}</p>
  ${content}
</section>`

/** The documents of one of the organisation's bases. `onAdded` runs when there is a new one. */
export const organisationBase = (onAdded: () => unknown) => {
  if (!hasSharedBases()) {
    // A SuperAdmin sees other organisations' bases above, and may have none in their own.
    return state.kbScope === 'org' && !state.viewAs
      ? card(t('Nenhuma base da empresa ainda. Crie um projeto na aba "Conhecimento" para começar.'))
      : ''
  }
  const projectId = shownProjectId()
  const base = { scope: 'project', projectId } as const
  const { status, failure } = knownBase(base)
  return card(
    t('Confira a análise (.md) e os anexos da base selecionada; adicione, edite ou remova documentos.'),
    html`<div class="row">
      <select class="field" aria-label=${t('Base de Conhecimento')} ${bound(open, 'projectId', () => loadBase({ scope: 'project', ...open }))}>
        ${shared().map(({ id, name }) => option(projectId, id, name))}
      </select>
      <label class="btn">
        ${icon('plus')}Adicionar arquivo
        <input type="file" accept=${ACCEPTED_TYPES} @change=${(event: Event) => addFile(event, onAdded)} />
      </label>
      ${iconButton('refresh-cw', t('Atualizar'), () => loadBase(base))}
    </div>
    <ul>${runningAnalyses(projectId)}</ul>
    ${
      failure
        ? failureLine(t('Falha ao carregar: ') + failure, () => loadBase(base))
        : status
          ? documents(projectId, status)
          : html`<p class="row console-wait">${spinner()} Carregando...</p>`
    }`,
  )
}
