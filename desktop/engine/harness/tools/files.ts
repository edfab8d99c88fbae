import { beginning } from '../../../../common/text'
import { editCard, writeCard } from '../../cards'
import type { Edit } from '../../edit'
import { isOfGit, listFolder, placeIn, readText } from '../../project'
import { changesOf, hasRead, newPiece, newWhole, writeAll } from '../../writing'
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
    hasRead(session.known, placeIn(session.dir, filePath), shown)
    return shown
  },
})

export const writeFile = nativeTool<{ filePath: string; content: string }>({
  name: 'write_file',
  plugin: 'file-tools',
  description: 'Cria ou SUBSTITUI um arquivo inteiro. Prefira edit_file para mudanças pequenas.',
  needs: { filePath, content: text('Contenido completo do arquivo') },
  asks: async ({ filePath, content }, { session: { dir, known } }) =>
    writeCard(dir, await changesOf(dir, known, newWhole(filePath, content))),
  isBeyond: ({ filePath }, { session }) => isOfGit(session.dir, filePath),
  async run({ filePath, content }, { session: { dir, known } }) {
    await writeAll(dir, known, newWhole(filePath, content))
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
  async run(given, { session: { dir, known } }) {
    await writeAll(dir, known, newPiece(given))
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
