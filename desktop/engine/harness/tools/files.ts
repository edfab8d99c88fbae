import { beginning } from '../../../../common/text'
import { editCard, presentText, writeCard } from '../../cards'
import { changeOf } from '../../change'
import { type Edit, edited, inFormOf } from '../../edit'
import { isOfGit, listFolder, readText, writeWhole } from '../../project'
import { LONGEST, nativeTool, text } from './tool'

const LINES = 4000

const filePath = text('Caminho relativo à raiz do projeto')

export const readFile = nativeTool<{ filePath: string }>({
  name: 'read_file',
  plugin: 'file-tools',
  description: 'Lê o conteúdo de um arquivo do projeto (texto). Use antes de editar.',
  parameters: { type: 'object', properties: { filePath }, required: ['filePath'] },
  async run({ filePath }, { session }) {
    const { raw, readOnly } = await readText(session.dir, filePath, LONGEST)
    if (readOnly === 'binary') throw new Error(`${filePath} não é um arquivo de texto.`)
    const lines = raw.split('\n')
    if (lines.length > LINES)
      return `${lines.slice(0, LINES).join('\n')}\n[... arquivo truncado em ${LINES} linhas ...]`
    return readOnly === 'cut' ? `${raw}\n[resultado truncado]` : raw
  },
})

export const writeFile = nativeTool<{ filePath: string; content: string }>({
  name: 'write_file',
  plugin: 'file-tools',
  description: 'Cria ou SUBSTITUI um arquivo inteiro. Prefira edit_file para mudanças pequenas.',
  parameters: {
    type: 'object',
    properties: { filePath, content: text('Contenido completo do arquivo') },
    required: ['filePath', 'content'],
  },
  asks: ({ filePath, content }, { session }) => writeCard(session.dir, filePath, content),
  isBeyond: ({ filePath }, { session }) => isOfGit(session.dir, filePath),
  async run({ filePath, content }, { session }) {
    await writeWhole(session.dir, filePath, inFormOf(await presentText(session.dir, filePath), content))
    return `OK: ${filePath} escrito (${content.length} caracteres).`
  },
})

export const editFile = nativeTool<Edit>({
  name: 'edit_file',
  plugin: 'file-tools',
  description: 'Troca um trecho EXATO de um arquivo (oldText -> newText). oldText precisa aparecer exatamente uma vez.',
  parameters: {
    type: 'object',
    properties: {
      filePath,
      oldText: text('Trecho atual, copiado exatamente como está no arquivo'),
      newText: text('Trecho novo no lugar'),
    },
    required: ['filePath', 'oldText', 'newText'],
  },
  async asks(given, { session }) {
    // Nobody is asked about what can't be done.
    const { old, next } = await edited(session.dir, given)
    return editCard(session.dir, [given.filePath], changeOf(old, next))
  },
  isBeyond: ({ filePath }, { session }) => isOfGit(session.dir, filePath),
  async run(given, { session }) {
    const { filePath } = given
    await writeWhole(session.dir, filePath, (await edited(session.dir, given)).text)
    return `OK: trecho substituído em ${filePath}.`
  },
})

export const listDir = nativeTool<{ path?: string }>({
  name: 'list_dir',
  plugin: 'file-tools',
  description: 'Lista arquivos e pastas de um diretório do projeto.',
  parameters: { type: 'object', properties: { path: text('Pasta relativa à raiz; vazio ou "." é a raiz') } },
  async run({ path }, { session }) {
    const entries = await listFolder(session.dir, path)
    const lines = entries.map(({ path, type }) => (type === 'directory' ? `${path}/` : path)).join('\n')
    return beginning(lines, LONGEST) || '(pasta vazia)'
  },
})
