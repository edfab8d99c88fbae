import { Text, Transaction } from '@codemirror/state'
import type { CodeProjectState } from '../project'
import { activeTab, mayShowUnasked } from '../viewer'
import { edit } from './editor'
import { checkUnsaved, fileTabs, showContent } from './file-tab'
import { newFileTab } from './open'

/** A file with unsaved changes. */
export interface UnsavedFile {
  caminho: string
  /** The file's content when it was last read or saved. */
  raw: string
  linhas: string[]
}

/** What would be lost with the page: unsaved changes, and open files that were deleted meanwhile. */
export const unsavedIn = (project: CodeProjectState) =>
  fileTabs(project).flatMap(({ caminho, lido, editor, alterado, excluido }) =>
    editor && lido && !lido.readOnly && (alterado || excluido)
      ? // `JSON.stringify` turns the editor's text into an array of lines.
        { caminho, raw: lido.raw, linhas: editor.state.doc }
      : [],
  )

/** Opens files with their unsaved changes. Whether a file was changed elsewhere is found out when it is next read. */
export const restoreUnsaved = (project: CodeProjectState, files: UnsavedFile[]) => {
  const tabs = files.map(({ caminho, raw, linhas }) => {
    const tab = newFileTab(project, caminho)
    showContent(tab, { raw })
    const changes = { from: 0, to: tab.salvo.length, insert: Text.of(linhas) }
    edit(tab.editor!, { changes, annotations: Transaction.addToHistory.of(false) })
    checkUnsaved(tab)
    // A file without unsaved changes was only stored because it had been deleted.
    tab.excluido = !tab.alterado
    return tab
  })
  project.abas.push(...tabs)
  if (tabs.length && !activeTab(project) && mayShowUnasked(project)) project.abaAtiva = tabs[0].id
}
