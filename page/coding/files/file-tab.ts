import { Text, Transaction } from '@codemirror/state'
import { EditorView, lineNumbers } from '@codemirror/view'
import { GONE, type ProjectFile } from '../../../common/coding'
import { announce } from '../../kernel/announce'
import { sure } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { askEngine, saidBy } from '../engine'
import { saidIn, trouble } from '../error'
import { filesChange } from '../moments'
import type { CodeProjectState, CodeViewerTab } from '../project'
import { codeNomeCurto } from '../recents'
import { type CodeEditor, edit, newCodeEditor, readable, writable } from './editor'
import { type LineForm, linesOf, rawOf } from './lines'

/** What a file looks like to those who don't read its code. */
export interface Preview {
  /** A page is served to a frame of its own; a text in Markdown is drawn right here. */
  kind: 'web' | 'markdown'
  /** Where this machine serves the project's files; empty until it does. */
  base: string
  erro: (() => string) | null
  /** How often its page was loaded. */
  loads: number
  /** Called with its element when that comes, and without one when it goes. */
  place(host?: Element): void
}

/** A file that is open. What the person typed into it goes only when they say so. */
export interface FileTab extends CodeViewerTab {
  tipo: 'arquivo'
  caminho: string
  /** Why it came up, or what became of it; translated when shown. */
  tag: string
  /** As it was last read or written; null until then. */
  lido: ProjectFile | null
  forma: LineForm
  editor: CodeEditor | null
  /** The text that `lido` holds. */
  salvo: Text
  /** The editor holds something else. */
  alterado: boolean
  /** What somebody else has made of the file, while the person was writing. */
  novo: ProjectFile | null
  /** Somebody has deleted the file: what stands here is all that is left of it. */
  excluido: boolean
  salvando: boolean
  /** What went wrong with it last. */
  erro: (() => string) | null
  /** While it shows what the file says in the place of its text. */
  previa: Preview | null
}

export const isFileTab = (tab?: CodeViewerTab): tab is FileTab => !!tab && 'tipo' in tab && tab.tipo === 'arquivo'

export const fileTabs = ({ abas }: CodeProjectState) => abas.filter(isFileTab)

const read = ({ pasta }: CodeProjectState, path: string) =>
  askEngine('GET /api/fs/read/{path}', { path }, undefined, pasta)

/** Notes whether what the person sees is what the file held. */
export const compare = (tab: FileTab) => {
  const alterado = !!tab.editor && !tab.editor.state.doc.eq(tab.salvo)
  if (alterado === tab.alterado) return
  tab.alterado = alterado
  // Nothing is left that could get lost.
  if (!alterado && tab.novo) take(tab, tab.novo)
  redraw()
}

/** The one stretch in which two texts differ. */
const difference = (old: string, now: string) => {
  const most = Math.min(old.length, now.length)
  let from = 0
  while (from < most && old[from] === now[from]) from++
  let same = 0
  while (same < most - from && old.at(-1 - same) === now.at(-1 - same)) same++
  return { from, to: old.length - same, insert: Text.of(now.slice(from, now.length - same).split('\n')) }
}

/** Shows a newer text of the file. Where the person reads, nothing jumps. */
export const take = (tab: FileTab, file: ProjectFile) => {
  const { lines, ...forma } = linesOf(file.raw)
  const isSameKind = tab.editor && tab.lido?.readOnly === file.readOnly
  Object.assign(tab, { lido: file, forma, salvo: Text.of(lines), novo: null, excluido: false, erro: null })
  // The page that shows is the newest one.
  if (tab.previa) tab.previa.loads++
  if (isSameKind) {
    const changes = difference(tab.editor!.state.doc.toString(), lines.join('\n'))
    edit(tab.editor!, { changes, annotations: Transaction.addToHistory.of(false) })
  } else if (file.readOnly === 'binary') tab.editor = null
  else {
    const follow = EditorView.updateListener.of(({ docChanged }) => docChanged && compare(tab))
    tab.editor = newCodeEditor(tab.caminho, lines, [lineNumbers(), file.readOnly ? readable : writable(lines), follow])
  }
  compare(tab)
  redraw()
}

/**
 * The file was read again, or is gone. What the person has typed stays, and they hear that it is about an older text, for as
 * long as that is so.
 */
export const receive = (tab: FileTab, file: ProjectFile | null) => {
  const isKnown = file?.raw === tab.lido?.raw && file?.readOnly === tab.lido?.readOnly
  if (file && !isKnown && !tab.alterado) return take(tab, file)
  tab.novo = isKnown ? null : file
  tab.excluido = !file
  redraw()
}

const isGone = ({ message }: Error) => message === GONE

/** Reads the file for the person, who hears why it can't be read. */
export const codeAbaCarregar = async (project: CodeProjectState, tab: FileTab) => {
  try {
    take(tab, await read(project, tab.caminho))
  } catch (error) {
    if (tab.lido && isGone(error as Error)) return receive(tab, null)
    tab.erro = () => t('Não consegui abrir: ') + saidBy(error as Error)
    redraw()
  }
}

/** Reads a file that nobody has asked for: null where there is none, and nothing where it can't be read. */
export const readQuietly = (project: CodeProjectState, path: string) =>
  read(project, path).catch(error => (isGone(error) ? null : undefined))

/** Whether what the person typed may go, which only they can say. */
export const mayDrop = async (tab: FileTab) =>
  !tab.alterado ||
  sure(
    t('Descartar o que você digitou em "{arquivo}"?\n\nO arquivo fica como estava na última vez em que foi salvo.', {
      arquivo: codeNomeCurto(tab.caminho),
    }),
    t('Descartar'),
    true,
  )

/** Makes the editor's text the file's. What somebody else has made of that meanwhile is only written over if the person says so. */
export const codeSalvarArquivo = async (project: CodeProjectState, tab: FileTab, overwrites = false) => {
  const { editor, lido, caminho, forma } = tab
  if (!editor || lido?.readOnly || !(tab.alterado || tab.excluido) || tab.salvando) return
  const { doc } = editor.state
  const content = rawOf(forma, doc.toString())
  tab.salvando = true
  tab.erro = null
  redraw()
  try {
    const now = overwrites ? undefined : await readQuietly(project, caminho)
    if (now !== undefined && now?.raw !== lido!.raw) return receive(tab, now)
    await askEngine('PUT /api/fs/write/{path}', { path: caminho }, { content, from: now?.raw }, project.pasta)
    Object.assign(tab, { lido: { raw: content }, salvo: doc, novo: null, excluido: false, tag: 'salvo' })
    announce(`${caminho}: ${t('salvo')}`)
    compare(tab)
    filesChange.tell(project)
  } catch (error) {
    const failed = { ...trouble(error as Error), texto: 'Erro ao salvar: {motivo}', isAside: true as const }
    tab.erro = () => saidIn(failed)
    project.mensagens.push(failed)
  } finally {
    tab.salvando = false
    redraw()
  }
}
