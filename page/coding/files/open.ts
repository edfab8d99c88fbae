import { Text } from '@codemirror/state'
import { html, nothing, redraw } from '../../kernel/markup'
import { shortcuts } from '../../kernel/shortcuts'
import { activeProject, type CodeProjectState } from '../project'
import { filesChange, toolSucceeds } from '../project-events'
import { codeNomeCurto } from '../recent-folders'
import { activeTab, mayShowUnasked, openTab, showTab } from '../viewer'
import {
  codeAbaCarregar,
  codeSalvarArquivo,
  type FileTab,
  fileTabs,
  isFileTab,
  mayDiscardChanges,
  readQuietly,
  updateFromDisk,
} from './file-tab'
import { fileHead, fileView } from './file-view'
import { codeIconeArquivo } from './icons'

export const newFileTab = (project: CodeProjectState, caminho: string) => {
  const tab: FileTab = {
    tipo: 'arquivo',
    id: `arquivo:${caminho}`,
    icon: codeIconeArquivo(caminho),
    label: codeNomeCurto(caminho),
    title: caminho,
    caminho,
    tag: '',
    lido: null,
    forma: { mark: '', end: '\n' },
    editor: null,
    salvo: Text.empty,
    alterado: false,
    novo: null,
    excluido: false,
    salvando: false,
    erro: null,
    previa: null,
    badge: () => (tab.alterado ? html`<span class="changed">●</span>` : nothing),
    head: () => fileHead(project, tab),
    view: () => fileView(project, tab),
    close: () => mayDiscardChanges(tab),
  }
  return tab
}

/** The tab of a file, open or new. */
const tabOf = (project: CodeProjectState, path: string) =>
  fileTabs(project).find(({ caminho }) => caminho === path) ?? newFileTab(project, path)

/** Opens a file that the person selected. */
export const codeAbrirArquivo = (project: CodeProjectState, caminho: string) => {
  const tab = tabOf(project, caminho)
  openTab(project, tab)
  if (!tab.lido) void codeAbaCarregar(project, tab)
}

/** Shows the current content of a file that the agent has read or changed. If it can't be read, no tab opens. */
const showAgentFile = async (project: CodeProjectState, caminho: string, escreve: boolean) => {
  const file = await readQuietly(project, caminho)
  if (!file) return
  const tab = tabOf(project, caminho)
  if (!project.abas.includes(tab)) project.abas.push(tab)
  tab.tag = escreve ? 'alterado pelo agente' : 'lido pelo agente'
  updateFromDisk(tab, file)
  // Open previews may use this file too.
  if (escreve) for (const { previa } of fileTabs(project)) if (previa) previa.loads++
  if (mayShowUnasked(project)) showTab(project, tab.id)
  else redraw()
}

toolSucceeds.on((project, { arquivo, escreve }) => {
  if (arquivo && !project.suggestToHost) void showAgentFile(project, arquivo, escreve)
})

const reloadOpenFiles = async (project: CodeProjectState, keepsPreviews = false) => {
  for (const tab of fileTabs(project)) {
    const file = tab.lido ? await readQuietly(project, tab.caminho) : undefined
    // A web page may depend on other files that have changed.
    if (tab.previa?.kind === 'web' && !keepsPreviews) {
      tab.previa.loads++
      redraw()
    }
    if (file !== undefined) updateFromDisk(tab, file)
  }
}
// Commands and other programs change files too.
filesChange.on(reloadOpenFiles)

shortcuts.add({
  name: 'save',
  key: 's',
  // Even if there is nothing to save: the browser would offer to save the page itself.
  when: () => true,
  act() {
    const project = activeProject()
    const tab = activeTab(project)
    if (project && isFileTab(tab)) void codeSalvarArquivo(project, tab)
  },
})
