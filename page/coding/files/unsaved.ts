import { Text, Transaction } from '@codemirror/state'
import type { CodeProjectState } from '../project'
import { activeTab, mayComeUp } from '../viewer'
import { edit } from './editor'
import { compare, fileTabs, take } from './file-tab'
import { newFileTab } from './open'

/** A file's text as it stands with the person alone. */
export interface Unsaved {
  caminho: string
  /** What the file held when they last read or wrote it. */
  raw: string
  linhas: string[]
}

/** What would be lost with the page: what was typed into files, and those that somebody has deleted meanwhile. */
export const unsavedIn = (project: CodeProjectState) =>
  fileTabs(project).flatMap(({ caminho, lido, editor, alterado, excluido }) =>
    editor && lido && !lido.readOnly && (alterado || excluido)
      ? // As JSON, the editor's text is its lines.
        { caminho, raw: lido.raw, linhas: editor.state.doc }
      : [],
  )

/** Opens such files again. Whether each is still the same one shows as soon as somebody reads it. */
export const bringUnsaved = (project: CodeProjectState, files: Unsaved[]) => {
  const tabs = files.map(({ caminho, raw, linhas }) => {
    const tab = newFileTab(project, caminho)
    take(tab, { raw })
    const changes = { from: 0, to: tab.salvo.length, insert: Text.of(linhas) }
    edit(tab.editor!, { changes, annotations: Transaction.addToHistory.of(false) })
    compare(tab)
    return tab
  })
  project.abas.push(...tabs)
  if (tabs.length && !activeTab(project) && mayComeUp(project)) project.abaAtiva = tabs[0].id
}
