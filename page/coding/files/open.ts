import { Text } from '@codemirror/state'
import { html, nothing, redraw } from '../../kernel/markup'
import { shortcuts } from '../../kernel/shortcuts'
import { filesChange, toolEnds } from '../moments'
import { activeProject, type CodeProjectState } from '../project'
import { codeNomeCurto } from '../recents'
import { activeTab, mayComeUp, openTab, showTab } from '../viewer'
import {
  codeAbaCarregar,
  codeSalvarArquivo,
  type FileTab,
  fileTabs,
  isFileTab,
  mayDrop,
  readQuietly,
  receive,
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
    close: () => mayDrop(tab),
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
const showWork = async (project: CodeProjectState, caminho: string, escreve: boolean) => {
  const file = await readQuietly(project, caminho)
  if (!file) return
  const tab = tabOf(project, caminho)
  if (!project.abas.includes(tab)) project.abas.push(tab)
  tab.tag = escreve ? 'alterado pelo agente' : 'lido pelo agente'
  receive(tab, file)
  // Open previews may use this file too.
  if (escreve) for (const { previa } of fileTabs(project)) if (previa) previa.loads++
  if (mayComeUp(project)) showTab(project, tab.id)
  else redraw()
}

toolEnds.on((project, { arquivo, escreve }) => {
  if (arquivo && !project.suggest) void showWork(project, arquivo, escreve)
})

const readAgain = async (project: CodeProjectState) => {
  for (const tab of fileTabs(project)) {
    const file = tab.lido ? await readQuietly(project, tab.caminho) : undefined
    // A web page may depend on other files that have changed.
    if (tab.previa?.kind === 'web') {
      tab.previa.loads++
      redraw()
    }
    if (file !== undefined) receive(tab, file)
  }
}
// Commands and other programs change files too.
filesChange.on(readAgain)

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
