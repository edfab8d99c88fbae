import { editingCard, writingCard } from '../../cards'
import type { Edit } from '../../edit'
import { failure, INVALID_CALL } from '../../failure'
import {
  applyChanges,
  changesOf,
  normalizeText,
  type Plan,
  planEdit,
  planWrite,
  rememberRead,
} from '../../file-changes'
import { absolutePathIn, isInGitFolder, listFolder, readProjectFile } from '../../project'
import { MAX_RESULT_CHARS, nativeTool, text } from './tool'

const MAX_LINES = 4000

const filePath = text('Caminho relativo à raiz do projeto')

export const readFile = nativeTool<{ filePath: string }>({
  name: 'read_file',
  plugin: 'file-tools',
  description: 'Lê o conteúdo de um arquivo do projeto (texto). Use antes de editar.',
  required: { filePath },
  async run({ filePath }, { session }) {
    const { raw, readOnly } = await readProjectFile(session.dir, filePath, MAX_RESULT_CHARS)
    if (readOnly === 'binary') throw new Error(`${filePath} não é um arquivo de texto.`)
    const lines = raw.split('\n')
    const end =
      lines.length > MAX_LINES
        ? `\n[... arquivo truncado em ${MAX_LINES} linhas ...]`
        : readOnly === 'cut'
          ? '\n[resultado truncado]'
          : ''
    const shown = lines.slice(0, MAX_LINES).join('\n') + end
    await rememberRead(session.dir, session.knownFiles, filePath, shown)
    return shown
  },
})

/** Refuses to replace a file whose old text is no longer complete in the conversation: the model would lose the rest. */
const planRewrite =
  (filePath: string, content: string, forgottenFiles: Set<string>): Plan =>
  async dir => {
    const changes = await planWrite(filePath, content)(dir)
    if (!changes[0].before || !forgottenFiles.has(absolutePathIn(dir, filePath))) return changes
    throw failure(
      INVALID_CALL,
      `O texto de ${filePath} já não está inteiro nesta conversa, e nada foi feito. Troque só o trecho com edit_file, ou leia o arquivo de novo antes de escrevê-lo.`,
    )
  }

export const writeFile = nativeTool<{ filePath: string; content: string }>({
  name: 'write_file',
  plugin: 'file-tools',
  description: 'Cria ou SUBSTITUI um arquivo inteiro. Prefira edit_file para mudanças pequenas.',
  required: { filePath, content: text('Contenido completo do arquivo') },
  asks: async ({ filePath, content }, { session: { dir, knownFiles, forgottenFiles } }) =>
    writingCard(dir, await changesOf(dir, knownFiles, planRewrite(filePath, content, forgottenFiles))),
  asksAnyway: ({ filePath }, { session }) => isInGitFolder(session.dir, filePath),
  async run({ filePath, content }, { session: { dir, knownFiles, forgottenFiles } }) {
    await applyChanges(dir, knownFiles, planRewrite(filePath, content, forgottenFiles))
    return `OK: ${filePath} escrito (${content.length} caracteres).`
  },
})

export const editFile = nativeTool<Edit>({
  name: 'edit_file',
  plugin: 'file-tools',
  description: 'Troca um trecho EXATO de um arquivo (oldText -> newText). oldText precisa aparecer exatamente uma vez.',
  required: {
    filePath,
    oldText: text('Trecho atual, copiado exatamente como está no arquivo'),
    newText: text('Trecho novo no lugar'),
  },
  asks: async (edit, { session: { dir, knownFiles } }) =>
    editingCard(dir, await changesOf(dir, knownFiles, planEdit(edit))),
  asksAnyway: ({ filePath }, { session }) => isInGitFolder(session.dir, filePath),
  async run(edit, { session: { dir, knownFiles, edits } }) {
    const path = absolutePathIn(dir, edit.filePath)
    const lastRead = knownFiles.get(path)
    await applyChanges(dir, knownFiles, planEdit(edit))
    // If the agent knew only a part of the file, its conversation never has the whole text.
    if (lastRead && !lastRead.isPart)
      edits.push([lastRead.text, normalizeText(edit.newText), knownFiles.get(path)!.text])
    return `OK: trecho substituído em ${edit.filePath}.`
  },
})

export const listDir = nativeTool<{ path?: string }>({
  name: 'list_dir',
  plugin: 'file-tools',
  description: 'Lista arquivos e pastas de um diretório do projeto.',
  optional: { path: text('Pasta relativa à raiz; vazio ou "." é a raiz') },
  async run({ path }, { session }) {
    const entries = await listFolder(session.dir, path)
    const lines = entries.map(({ path, type }) => (type === 'directory' ? `${path}/` : path))
    const list = lines.join('\n')
    if (list.length <= MAX_RESULT_CHARS) return list || '(pasta vazia)'
    // Only whole lines: a part of a path looks like another file.
    const shown = list.slice(0, MAX_RESULT_CHARS).split('\n').slice(0, -1)
    return `${shown.join('\n')}\n[lista truncada: ${shown.length} de ${lines.length} itens]`
  },
})
