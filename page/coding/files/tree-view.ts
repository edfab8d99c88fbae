import './tree.css'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longList } from '../../kernel/long-lists'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { activeProject, type CodeProjectState, isBusy } from '../project'
import { filesChange } from '../project-events'
import { codeNomeCurto } from '../recent-folders'
import { activeTab } from '../viewer'
import { codeIconeArquivo } from './icons'
import { codeAbrirArquivo } from './open'
import { codeBuscarArvore, isSearching } from './search'
import { codeAlternarPasta, codeAtualizarArvore, type TreeRow, treeRows } from './tree'

/** How high a row is, in px: `tree.css` says the same. */
const ROW_HEIGHT_PX = 26

const fileRow = (project: CodeProjectState, path: string, text: string, level: number) => {
  const isShown = activeTab(project)?.id === `arquivo:${path}`
  return html`<li>
    <button
      class="minor row soft leaf ${isShown ? 'on' : ''}"
      style="--level: ${level}"
      title=${path}
      aria-current=${isShown}
      @click=${() => codeAbrirArquivo(project, path)}
    ><i></i>${icon(codeIconeArquivo(path))}<span class="cut">${text}</span></button>
  </li>`
}

const treeRow = (project: CodeProjectState, { alvo, nivel, node }: TreeRow) =>
  node.dir
    ? html`<li>
        <button
          class="minor row soft leaf"
          style="--level: ${nivel}"
          title=${alvo}
          aria-expanded=${node.aberto}
          @click=${() => codeAlternarPasta(project, alvo)}
        >${icon(node.aberto ? 'chevron-down' : 'chevron-right')}${icon('folder')}<span class="cut">${node.nome}</span></button>
      </li>`
    : fileRow(project, alvo, node.nome, nivel)

const searchResults = (project: CodeProjectState) => {
  const { achados, isCut } = project.busca!
  if (!achados) return html`<p class="faint">Buscando…</p>`
  return html`
    ${achados.length ? longList(achados, ROW_HEIGHT_PX, path => fileRow(project, path, path, 0)) : html`<p class="faint">Nada com esse nome.</p>`}
    ${isCut ? html`<p class="faint">Há mais pastas do que a busca olha.</p>` : nothing}`
}

const tree = (project: CodeProjectState) => {
  const { arvoreNos: nodes, pasta } = project
  if (!nodes?.get('.')?.filhos) return html`<p class="faint">Carregando…</p>`
  return html`<div class="minor row leaf root">${icon('chevron-down')}${icon('folder-open')}<span class="cut">${codeNomeCurto(pasta)}</span></div>
    ${longList(treeRows(nodes), ROW_HEIGHT_PX, row => treeRow(project, row))}`
}

const field = (project: CodeProjectState) => html`<label class="row find">
  ${icon('search')}
  <input
    id="codeTreeBusca"
    type="search"
    autocomplete="off"
    spellcheck="false"
    placeholder="Buscar arquivo…"
    aria-label="Buscar arquivo…"
    .value=${project.busca?.texto ?? ''}
    @input=${({ target }: Event) => codeBuscarArvore(project, (target as HTMLInputElement).value)}
    @keydown=${({ key }: KeyboardEvent) => key === 'Escape' && codeBuscarArvore(project, '')}
  />
</label>`

export const projectFiles = () => {
  const project = activeProject()
  // The files of a colleague's project are on their computer.
  if (project?.suggestToHost) return nothing
  const hasFiles = project && (project.sessionId || project.arvoreNos)
  const hint = project ? t('Os arquivos aparecem quando o agente estiver pronto.') : t('Escolha uma pasta.')
  return html`<div class="row fine cap">Arquivos</div>
    ${hasFiles ? field(project) : nothing}
    <div class="tree scroller" id="codeTree">
      ${hasFiles ? (isSearching(project) ? searchResults(project) : tree(project)) : html`<p class="faint">${hint}</p>`}
    </div>`
}

/** The project whose files are on the screen; undefined if there is none, or if it has no session yet. */
const shownProject = () => {
  const project = activeProject()
  return state.view === 'code' && project?.sessionId ? project : undefined
}
// Files that the agent adds or removes show soon.
setInterval(() => {
  const project = shownProject()
  if (project && isBusy(project)) void codeAtualizarArvore(project)
}, 3000)
// Other programs may have changed files while the person was there.
addEventListener('focus', () => {
  const project = shownProject()
  if (project) filesChange.tell(project, true)
})
