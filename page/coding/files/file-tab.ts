import { Text, Transaction } from '@codemirror/state'
import { EditorView, lineNumbers } from '@codemirror/view'
import { FILE_GONE, type ProjectFile } from '../../../common/coding'
import { announce } from '../../kernel/announce'
import { askConfirmation } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { askEngine, errorText } from '../engine'
import { failureNotice, noticeText } from '../error'
import type { CodeProjectState, CodeViewerTab } from '../project'
import { filesChange } from '../project-events'
import { codeNomeCurto } from '../recent-folders'
import { differences } from './differences'
import { type CodeEditor, edit, editingExtensions, newCodeEditor, readOnlyExtensions } from './editor'
import { type LineForm, linesOf, rawOf } from './lines'

/** A file as it looks when it is rendered, in place of its code. */
export interface Preview {
  /** `web` is loaded into a frame; `markdown` is drawn in the page itself. */
  kind: 'web' | 'markdown'
  /** The local address that serves the project's files; empty until it is known. */
  base: string
  erro: (() => string) | null
  /** Counts up to load the frame again. */
  loads: number
  /** The `ref` callback of the preview's element. */
  place(host?: Element): void
}

/** An open file. Text that the person typed is only discarded with their consent. */
export interface FileTab extends CodeViewerTab {
  tipo: 'arquivo'
  caminho: string
  /** A short note, such as that the agent changed the file. It is translated when it is shown. */
  tag: string
  /** The file as it was last read or saved; null until then. */
  lido: ProjectFile | null
  forma: LineForm
  editor: CodeEditor | null
  /** The text of `lido`, to compare the editor's text with. */
  salvo: Text
  /** Whether the editor has unsaved changes. */
  alterado: boolean
  /** The file's newer content, if it was changed elsewhere while there were unsaved changes here. */
  novo: ProjectFile | null
  /** Whether the file was deleted: then this tab has all that is left of it. */
  excluido: boolean
  salvando: boolean
  /** Why the file couldn't be opened or saved. */
  erro: (() => string) | null
  /** Null while the text is shown instead. */
  previa: Preview | null
}

export const isFileTab = (tab?: CodeViewerTab): tab is FileTab => !!tab && 'tipo' in tab && tab.tipo === 'arquivo'

export const fileTabs = ({ abas }: CodeProjectState) => abas.filter(isFileTab)

const read = ({ pasta }: CodeProjectState, path: string) =>
  askEngine('GET /api/fs/read/{path}', { path }, undefined, pasta)

/** Updates whether there are unsaved changes. */
export const checkUnsaved = (tab: FileTab) => {
  const alterado = !!tab.editor && !tab.editor.state.doc.eq(tab.salvo)
  if (alterado === tab.alterado) return
  tab.alterado = alterado
  // Without unsaved changes, the newer content can be shown.
  if (!alterado && tab.novo) showContent(tab, tab.novo)
  redraw()
}

/** Shows the file's content. Only the parts that differ are replaced, so that the text doesn't jump. */
export const showContent = (tab: FileTab, file: ProjectFile) => {
  const { lines, ...forma } = linesOf(file.raw)
  const isSameKind = tab.editor && tab.lido?.readOnly === file.readOnly
  // This tab has all that was left of a deleted file, so the person can undo its replacement.
  const annotations = Transaction.addToHistory.of(tab.excluido)
  Object.assign(tab, { lido: file, forma, salvo: Text.of(lines), novo: null, excluido: false, erro: null })
  // The preview loads the new content.
  if (tab.previa) tab.previa.loads++
  if (isSameKind) {
    const changes = differences(tab.editor!.state.doc.toString(), lines.join('\n'))
    edit(tab.editor!, { changes, annotations })
  } else if (file.readOnly === 'binary') tab.editor = null
  else {
    const follow = EditorView.updateListener.of(({ docChanged }) => docChanged && checkUnsaved(tab))
    tab.editor = newCodeEditor(tab.caminho, lines, [
      lineNumbers(),
      file.readOnly ? readOnlyExtensions : editingExtensions(lines),
      follow,
    ])
  }
  checkUnsaved(tab)
  redraw()
}

/** Takes the file's current content, or null if it was deleted. Unsaved changes stay, and a notice tells of the new state. */
export const updateFromDisk = (tab: FileTab, file: ProjectFile | null) => {
  const isUnchanged = file?.raw === tab.lido?.raw && file?.readOnly === tab.lido?.readOnly
  if (file && !isUnchanged && !tab.alterado) return showContent(tab, file)
  tab.novo = isUnchanged ? null : file
  tab.excluido = !file
  redraw()
}

const isFileGoneError = ({ message }: Error) => message === FILE_GONE

/** Reads the file into its tab, which otherwise says why that isn't possible. */
export const codeAbaCarregar = async (project: CodeProjectState, tab: FileTab) => {
  try {
    showContent(tab, await read(project, tab.caminho))
  } catch (error) {
    if (tab.lido && isFileGoneError(error as Error)) return updateFromDisk(tab, null)
    tab.erro = () => t('Não consegui abrir: ') + errorText(error as Error)
    redraw()
  }
}

/** Reads a file without reporting a failure. Resolves to null if there is no such file, and to undefined if it can't be read. */
export const readQuietly = (project: CodeProjectState, path: string) =>
  read(project, path).catch(error => (isFileGoneError(error) ? null : undefined))

/** Whether unsaved changes may be discarded. Asks the person if there are any. */
export const mayDiscardChanges = async (tab: FileTab) =>
  !tab.alterado ||
  askConfirmation(
    t('Descartar o que você digitou em "{arquivo}"?\n\nO arquivo fica como estava na última vez em que foi salvo.', {
      arquivo: codeNomeCurto(tab.caminho),
    }),
    t('Descartar'),
    true,
  )

/**
 * Saves the editor's text. If the file was changed or deleted elsewhere, that needs the person's consent (`overwrites`). What
 * somebody has written into a deleted file's place isn't overwritten before the person knows of it.
 */
export const codeSalvarArquivo = async (project: CodeProjectState, tab: FileTab, overwrites = false) => {
  const { editor, lido, novo, caminho, forma } = tab
  if (!editor || lido?.readOnly || !(tab.alterado || tab.excluido) || tab.salvando) return
  const { doc } = editor.state
  const content = rawOf(forma, doc.toString())
  tab.salvando = true
  tab.erro = null
  redraw()
  try {
    // The person hasn't seen the newer text that they overwrite, so it may as well have changed again.
    const current = overwrites && novo ? undefined : await readQuietly(project, caminho)
    const isExpected = current ? current.raw === lido!.raw : overwrites
    if (current !== undefined && !isExpected) {
      // Somebody has created the deleted file again. All of the text here is unsaved now, or theirs would replace it.
      if (current && tab.excluido) Object.assign(tab, { lido: { raw: '' }, salvo: Text.empty, alterado: true })
      return updateFromDisk(tab, current)
    }
    await askEngine('PUT /api/fs/write/{path}', { path: caminho }, { content, from: current?.raw }, project.pasta)
    Object.assign(tab, { lido: { raw: content }, salvo: doc, novo: null, excluido: false, tag: 'salvo' })
    announce(`${caminho}: ${t('salvo')}`)
    checkUnsaved(tab)
    filesChange.tell(project)
  } catch (error) {
    const failure = { ...failureNotice(error as Error), texto: 'Erro ao salvar: {motivo}', isAside: true as const }
    tab.erro = () => noticeText(failure)
    project.mensagens.push(failure)
  } finally {
    tab.salvando = false
    redraw()
  }
}
