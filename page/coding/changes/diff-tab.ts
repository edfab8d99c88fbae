import { ref } from 'lit-html/directives/ref.js'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { errorText } from '../engine'
import { type CodeEditor, newCodeEditor } from '../files/editor'
import { fileBar } from '../files/file-view'
import type { CodeProjectState, CodeViewerTab } from '../project'
import { filesChange } from '../project-events'
import { codeNomeCurto } from '../recent-folders'
import { openTab } from '../viewer'
import { diffLines } from './diff-lines'
import { isBinaryDiff, readDiff } from './read-diff'

/** A tab with the changes in a file since the last commit. */
interface DiffTab extends CodeViewerTab {
  tipo: 'diff'
  caminho: string
  /** The latest output of git; null if there is none. */
  diff: string | null
  editor: CodeEditor | null
  /** Shown while there is no editor. */
  texto: () => string
}

const isDiffTab = (tab: CodeViewerTab): tab is DiffTab => 'tipo' in tab && tab.tipo === 'diff'

/** Shows a diff, or says why there is none. */
const codeRenderDiff = (tab: DiffTab, diff: string) => {
  const hunks = readDiff(diff)
  tab.editor = null
  if (isBinaryDiff(diff)) tab.texto = () => t('Este arquivo não é de texto.')
  else if (!hunks.length) tab.texto = () => t('Sem diferenças contra o último commit.')
  else {
    const { lines, extensions } = diffLines(hunks)
    tab.editor = newCodeEditor(tab.caminho, lines, extensions)
  }
}

const load = async ({ pasta }: CodeProjectState, tab: DiffTab) => {
  const fail = (texto: () => string) => Object.assign(tab, { diff: null, editor: null, texto })
  try {
    const answer = await window.velmoraCode!.gitDiff(tab.caminho, pasta)
    if (!answer.ok) fail(() => t('Sem diff disponível (git ausente ou pasta sem repositório).'))
    // An unchanged diff stays as it is, since the person may be reading it.
    else if (tab.diff !== answer.diff) {
      tab.diff = answer.diff
      codeRenderDiff(tab, answer.diff)
    }
  } catch (error) {
    fail(() => t('Não consegui o diff: ') + errorText(error as Error))
  }
  redraw()
}

const newDiffTab = (project: CodeProjectState, caminho: string) => {
  const tab: DiffTab = {
    tipo: 'diff',
    id: `diff:${caminho}`,
    icon: 'diff',
    label: codeNomeCurto(caminho),
    title: caminho,
    caminho,
    diff: null,
    editor: null,
    texto: () => t('carregando…'),
    head: () => fileBar(project, tab, 'diff', () => load(project, tab)),
    view: () =>
      tab.editor ? html`<div class="editor" ${ref(tab.editor.place)}></div>` : html`<p class="says">${tab.texto()}</p>`,
    close: () => true,
  }
  return tab
}

export const codeAbrirDiff = (project: CodeProjectState, caminho: string) => {
  const tab = project.abas.filter(isDiffTab).find(one => one.caminho === caminho) ?? newDiffTab(project, caminho)
  openTab(project, tab)
  void load(project, tab)
}

filesChange.on(async project => {
  for (const tab of project.abas.filter(isDiffTab)) await load(project, tab)
})
