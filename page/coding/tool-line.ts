import type { EngineError, ToolCall } from '../../common/coding'
import { revealHidden } from '../../common/text'
import type { ToolLine } from './message'

/** A verb for each kind of tool, followed by the names that such tools have in both engines. */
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

/** The argument to show for tools that don't work on files. Others are ignored: a model could hide a command behind them. */
const MAIN_ARGUMENT: Record<string, string> = { Rodando: 'command', Consultando: 'url', Pesquisando: 'query' }

/** A path in one form, since agents write the same path in several ways. */
const normalized = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^(\.\/+)+/, '')
    .replace(/\/+$/, '')

/** A path relative to the project's folder, empty for the folder itself. One that lies outside stays as it is. */
export const codeRelativo = (path: string, folder: string) => {
  const [fullPath, root] = [normalized(path), normalized(folder)]
  if (!root || !fullPath.toLowerCase().startsWith(root.toLowerCase())) return fullPath
  const relative = fullPath.slice(root.length)
  return !relative || relative.startsWith('/') ? relative.slice(1) : fullPath
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** How many characters of a target are looked at, since a command may contain a whole file. */
const MAX_TARGET_CHARS = 10_000

/** The line of a tool call that has just begun. */
export const newToolLine = ({ callID, tool, input }: ToolCall, folder: string): ToolLine => {
  const acao = CODE_VERBOS.find(([, ...names]) => names.includes(tool.toLowerCase()))?.[0] ?? tool
  const argument = MAIN_ARGUMENT[acao]
  const path = argument ? '' : codeRelativo(text(input.filePath) || text(input.path), folder)
  const target = argument ? input[argument] : [path, input.command, input.pattern, input.query, input.url].find(text)
  return {
    tipo: 'ferramenta',
    callId: callID,
    estado: 'rodando',
    acao,
    // A long run of blanks could hide the rest of a command.
    alvo: revealHidden(text(target).slice(0, MAX_TARGET_CHARS).replace(/\s+/g, ' ')).slice(0, 120),
    // Folders don't open by themselves, nor do files that are being deleted.
    arquivo: /\.[a-z0-9]+$/i.test(path) && tool !== 'delete' ? path : null,
    escreve: /write|edit|patch|create/i.test(tool),
  }
}

/** How a tool's line changes when the call ends. A command with another exit code than 0 has failed, though its tool hasn't. */
export const toolOutcome = (result: { code?: number; error?: EngineError }) =>
  ({
    estado: result.code || result.error ? 'falhou' : 'feito',
    codigo: result.code,
    erro: result.error,
  }) satisfies Partial<ToolLine>
