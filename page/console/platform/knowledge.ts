import './knowledge.css'
import { type KnowledgeSummary, knowledgeSummary } from '../../../common/console/platform'
import { callService } from '../../account/call-service'
import { newSource, runOrAlert } from '../../account/source'
import { icon, rowAction, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { clearBase, deleteBase, knowledgeCreateBase, renameBase } from '../../knowledge/project-actions'
import { loadProjects, projectById } from '../../knowledge/projects'
import { refuseWhileViewingAs } from '../company/change'
import { organisationName, organisations } from '../company/lists'
import { fmtNum, isVisible, seesPlatform } from '../company/role'
import { consoleTabs } from '../company/tabs'
import {
  adminKnowledgeManage,
  hasSharedBases,
  loadOrganisationBase,
  organisationBase,
  shortDate,
} from './organisation-base'

const summary = newSource('knowledge', () => callService(knowledgeSummary, {}).then(({ projects }) => projects))

/**
 * Loads all that the tab shows, since other admins may have changed it. The projects decide whose documents show: if the chosen
 * one was deleted, those of another.
 */
const load = () =>
  Promise.all([summary.load(), loadProjects().then(loadOrganisationBase), seesPlatform() && organisations.load()])

/** A click handler that changes a project, and then loads the summary again. */
const changeThenReload =
  <About extends unknown[]>(work: (...about: About) => Promise<unknown>, ...about: About) =>
  async () => {
    if (!(await runOrAlert(async () => refuseWhileViewingAs()))) return
    await work(...about)
    await summary.load()
  }

const newProject = () =>
  wordButton(
    t('Novo projeto de conhecimento'),
    changeThenReload(knowledgeCreateBase, t('Nome do novo projeto:')),
    'go',
    'plus',
  )

const rateOf = ({ hits, misses }: KnowledgeSummary) =>
  hits + misses ? `${Math.round((hits / (hits + misses)) * 100)}%` : '—'

const wideNumber = (count: number) => html`<td class="number wide-only">${fmtNum(count)}</td>`

const projectRow = (project: KnowledgeSummary) => {
  const { projectId: id, name, orgId, nodes, edges, docs, hits, misses, lastHitAt, updatedAt } = project
  return html`<tr>
    <td><span class="row named"><span class="cut" title=${name}>${name}</span>${seesPlatform() ? html`<small class="cut">(${orgId ? organisationName(orgId) : t('Base pessoal')})</small>` : ''}</span></td>
    ${[nodes, edges].map(wideNumber)}
    <td class="number">${fmtNum(docs)}</td>
    ${[hits, misses].map(wideNumber)}
    <td class="number"><b>${rateOf(project)}</b></td>
    ${[lastHitAt, updatedAt].map(date => html`<td class="number muted wide-only">${shortDate(date)}</td>`)}
    <td class="acts">
      ${
        hasSharedBases() && projectById(id)
          ? rowAction('folder-open', t('Editar base (documentos)'), name, () => adminKnowledgeManage(id))
          : ''
      }
      ${rowAction('pen', t('Renomear'), name, changeThenReload(renameBase, id, name))}
      ${rowAction('eraser', t('Limpar base'), name, changeThenReload(clearBase, id, name))}
      ${rowAction('trash-2', t('Apagar projeto'), name, changeThenReload(deleteBase, id, name), 'ends')}
    </td>
  </tr>`
}

const totals = (projects: KnowledgeSummary[]) => {
  const sum = (field: 'nodes' | 'edges' | 'docs' | 'hits' | 'misses') =>
    fmtNum(projects.reduce((all, project) => all + project[field], 0))
  return html`<p>
    Totais: ${sum('nodes')} conceitos · ${sum('edges')} relações · ${sum('docs')}
    documentos · ${sum('hits')} acertos · ${sum('misses')} sem contexto.
    <span>A taxa de acerto mede a eficácia do GraphRAG nas respostas de chat.</span>
  </p>`
}

const emptyView = () => html`<div class="console-card empty no-bases">
  ${icon('brain')}
  <strong>Nenhuma base de conhecimento criada ainda.</strong>
  <p class="muted">${
    // A SuperAdmin without an organisation creates projects for themselves.
    seesPlatform() && state.kbScope === 'user'
      ? t('Crie o primeiro projeto para organizar sua base pessoal.')
      : t('Crie um projeto para a equipe começar a compartilhar documentos.')
  }</p>
  ${newProject()}
</div>`

const overview = (projects: KnowledgeSummary[]) => html`
  <header class="row console-head">
    <h2>Bases de conhecimento por projeto</h2>
    <div class="row">
      ${wordButton(t('Atualizar'), load, '', 'refresh-cw')}
      ${newProject()}
    </div>
    ${totals(projects)}
  </header>
  <div class="console-card">
    <table class="console-table bases">
      <thead>
        <tr>
          <th>Projeto</th><th class="number wide-only">Conceitos</th><th class="number wide-only">Relações</th>
          <th class="number">Docs</th><th class="number wide-only">Acertos</th><th class="number wide-only">Sem contexto</th>
          <th class="number">Taxa</th><th class="number wide-only">Último uso</th><th class="number wide-only">Atualizado</th>
          <th class="acts">Ações</th>
        </tr>
      </thead>
      <tbody>${projects.map(projectRow)}</tbody>
    </table>
  </div>
  ${organisationBase(summary.load)}`

consoleTabs.add({
  name: 'conhecimento',
  label: 'Conhecimento',
  icon: 'brain',
  order: 50,
  enter: load,
  view: () =>
    summary.view(all => {
      const projects = all.filter(isVisible)
      return projects.length ? overview(projects) : emptyView()
    }),
})
