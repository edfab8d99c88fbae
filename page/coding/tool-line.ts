import type { EngineError, ToolCall } from '../../common/coding'
import { undisguised } from '../../common/text'
import type { ToolLine } from './message'

/** What the agent does with a tool, and the names that it has in both engines. */
const CODE_VERBOS = [
  ['Lendo', 'read', 'read_file'],
  ['Escrevendo', 'write', 'write_file'],
  ['Editando', 'edit', 'patch', 'multiedit', 'edit_file'],
  ['Apagando', 'delete'],
  ['Rodando', 'bash', 'shell', 'run_command'],
  ['Procurando', 'glob', 'grep', 'search_files'],
  ['Listando', 'list', 'ls', 'list_dir'],
  ['Consultando', 'webfetch', 'fetch'],
  ['Pesquisando', 'websearch', 'web_search'],
  ['Planejando', 'todowrite'],
  ['Revendo o plano', 'todoread'],
  ['Delegando', 'task'],
  ['Perguntando', 'question', 'ask_user'],
]

/** What tells the work of those that have no file. A model may give any other argument beside it, and none may hide it. */
const OWN: Record<string, string> = { Rodando: 'command', Consultando: 'url', Pesquisando: 'query' }

/** One file has one path, however an agent writes it. */
const plain = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^(\.\/+)+/, '')
    .replace(/\/+$/, '')

/** A path within the project's folder, empty for the folder itself; one that lies outside stays whole. */
export const codeRelativo = (path: string, folder: string) => {
  const [whole, root] = [plain(path), plain(folder)]
  if (!root || !whole.toLowerCase().startsWith(root.toLowerCase())) return whole
  const rest = whole.slice(root.length)
  return !rest || rest.startsWith('/') ? rest.slice(1) : whole
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** Characters of a target from which its line is made: it may be a whole file's text. */
const LOOKED_AT = 10_000

/** A tool's line as it begins. */
export const newToolLine = ({ callID, tool, input }: ToolCall, folder: string): ToolLine => {
  const acao = CODE_VERBOS.find(([, ...names]) => names.includes(tool.toLowerCase()))?.[0] ?? tool
  const own = OWN[acao]
  const path = own ? '' : codeRelativo(text(input.filePath) || text(input.path), folder)
  const target = own ? input[own] : [path, input.command, input.pattern, input.query, input.url].find(text)
  return {
    tipo: 'ferramenta',
    callId: callID,
    estado: 'rodando',
    acao,
    // Blanks would push the rest of a command out of sight.
    alvo: undisguised(text(target).slice(0, LOOKED_AT).replace(/\s+/g, ' ')).slice(0, 120),
    // Folders never open by themselves, and nothing that goes.
    arquivo: /\.[a-z0-9]+$/i.test(path) && tool !== 'delete' ? path : null,
    escreve: /write|edit|patch|create/i.test(tool),
  }
}

/** What becomes of it. A command that ends with another code than 0 has failed, though its tool has done its work. */
export const endOf = (end: { code?: number; error?: EngineError }) =>
  ({
    estado: end.code || end.error ? 'falhou' : 'feito',
    codigo: end.code,
    erro: end.error,
  }) satisfies Partial<ToolLine>
