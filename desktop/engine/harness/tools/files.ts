import { beginning } from '../../../../common/text'
import { editCard, writeCard } from '../../cards'
import type { Edit } from '../../edit'
import { BROKEN, failure } from '../../failure'
import { isOfGit, listFolder, placeIn, readText } from '../../project'
import { changesOf, hasRead, newPiece, newWhole, type Plan, plain, writeAll } from '../../writing'
import { LONGEST, nativeTool, text } from './tool'

const LINES = 4000

const filePath = text('Caminho relativo à raiz do projeto')

export const readFile = nativeTool<{ filePath: string }>({
  name: 'read_file',
  plugin: 'file-tools',
  description: 'Lê o conteúdo de um arquivo do projeto (texto). Use antes de editar.',
  needs: { filePath },
  async run({ filePath }, { session }) {
    const { raw, readOnly } = await readText(session.dir, filePath, LONGEST)
    if (readOnly === 'binary') throw new Error(`${filePath} não é um arquivo de texto.`)
    const lines = raw.split('\n')
    const end =
      lines.length > LINES
        ? `\n[... arquivo truncado em ${LINES} linhas ...]`
        : readOnly === 'cut'
          ? '\n[resultado truncado]'
          : ''
    const shown = lines.slice(0, LINES).join('\n') + end
    await hasRead(session.dir, session.known, filePath, shown)
    return shown
  },
})

/** Refuses to replace a file whose old text is no longer complete in the conversation: the model would lose the rest. */
const writtenAnew =
  (filePath: string, content: string, cut: Set<string>): Plan =>
  async dir => {
    const changes = await newWhole(filePath, content)(dir)
    if (!changes[0].before || !cut.has(placeIn(dir, filePath))) return changes
    throw failure(
      BROKEN,
      `O texto de ${filePath} já não está inteiro nesta conversa, e nada foi feito. Troque só o trecho com edit_file, ou leia o arquivo de novo antes de escrevê-lo.`,
    )
  }

export const writeFile = nativeTool<{ filePath: string; content: string }>({
  name: 'write_file',
  plugin: 'file-tools',
  description: 'Cria ou SUBSTITUI um arquivo inteiro. Prefira edit_file para mudanças pequenas.',
  needs: { filePath, content: text('Contenido completo do arquivo') },
  asks: async ({ filePath, content }, { session: { dir, known, cut } }) =>
    writeCard(dir, await changesOf(dir, known, writtenAnew(filePath, content, cut))),
  isBeyond: ({ filePath }, { session }) => isOfGit(session.dir, filePath),
  async run({ filePath, content }, { session: { dir, known, cut } }) {
    await writeAll(dir, known, writtenAnew(filePath, content, cut))
    return `OK: ${filePath} escrito (${content.length} caracteres).`
  },
})

export const editFile = nativeTool<Edit>({
  name: 'edit_file',
  plugin: 'file-tools',
  description: 'Troca um trecho EXATO de um arquivo (oldText -> newText). oldText precisa aparecer exatamente uma vez.',
  needs: {
    filePath,
    oldText: text('Trecho atual, copiado exatamente como está no arquivo'),
    newText: text('Trecho novo no lugar'),
  },
  asks: async (given, { session: { dir, known } }) => editCard(dir, await changesOf(dir, known, newPiece(given))),
  isBeyond: ({ filePath }, { session }) => isOfGit(session.dir, filePath),
  async run(given, { session: { dir, known, edits } }) {
    const place = placeIn(dir, given.filePath)
    const seen = known.get(place)
    await writeAll(dir, known, newPiece(given))
    // If the agent knew only a part of the file, its conversation never has the whole text.
    if (seen && !seen.isPart) edits.push([seen.text, plain(given.newText), known.get(place)!.text])
    return `OK: trecho substituído em ${given.filePath}.`
  },
})

export const listDir = nativeTool<{ path?: string }>({
  name: 'list_dir',
  plugin: 'file-tools',
  description: 'Lista arquivos e pastas de um diretório do projeto.',
  takes: { path: text('Pasta relativa à raiz; vazio ou "." é a raiz') },
  async run({ path }, { session }) {
    const entries = await listFolder(session.dir, path)
    const lines = entries.map(({ path, type }) => (type === 'directory' ? `${path}/` : path)).join('\n')
    return beginning(lines, LONGEST) || '(pasta vazia)'
  },
})
