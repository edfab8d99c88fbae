import { parseJson } from '../../../common/json'
import { isRecord } from '../../../common/record'
import { translatedError } from '../../kernel/language'

/** A server as its documentation says to install it: an address, or a program. */
export interface RecipeEntry {
  nome: string
  descricao: string
  url?: string
  command?: string
  args?: string[]
  env?: Record<string, string>
}

/** Splits a line at its spaces, except within quotes. There are no escapes. */
export const mcpTokenizar = (text: string) =>
  [...text.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map(([all, double, single]) => double ?? single ?? all)

/** The parts of a host name that may precede the service's own name. */
const BEFORE_NAME = ['www', 'mcp', 'api', 'app']

const entryOfUrl = (url: string): RecipeEntry => {
  const parts = URL.canParse(url) ? new URL(url).hostname.split('.').filter(Boolean) : []
  while (parts.length > 1 && BEFORE_NAME.includes(parts[0].toLowerCase())) parts.shift()
  return { nome: parts[0] ?? 'servidor', descricao: '', url }
}

/** Options of an `mcp add` line that take the word after them. */
const OPTIONS: Record<string, string> = {
  '--transport': 'transport',
  '-t': 'transport',
  '--env': 'env',
  '-e': 'env',
  '--scope': 'scope',
  '-s': 'scope',
  '--header': 'header',
  '-H': 'header',
}

const entryOfLine = (line: string): RecipeEntry => {
  const words = mcpTokenizar(line)
  words.splice(0, words.findIndex(word => word.toLowerCase() === 'add') + 1)
  const env: Record<string, string> = {}
  let transport = ''
  const readOptions = () => {
    while (words[0]?.startsWith('-')) {
      const option = words.shift()!
      if (option === '--') return
      const kind = OPTIONS[option]
      const value = kind ? (words.shift() ?? '') : ''
      if (kind === 'transport') transport = value.toLowerCase()
      if (kind === 'env') Object.assign(env, variablesIn(value))
    }
  }
  readOptions()
  const nome = words.shift()
  if (!nome) throw translatedError('a linha "mcp add" não tem o nome do servidor')
  readOptions()
  const [first, ...args] = words
  if (/^(streamable-)?http$/.test(transport) || /^https?:\/\//i.test(first ?? '')) {
    if (!first) throw translatedError('faltou o endereço https://... do servidor')
    return { nome, descricao: '', url: first }
  }
  if (!first) throw translatedError('faltou o endereço ou o comando do servidor')
  return { nome, descricao: '', command: first, args, env }
}

/** Environment variables, one a line: KEY=value. */
export const variablesIn = (text: string): Record<string, string> =>
  Object.fromEntries(
    text.split('\n').flatMap(line => {
      const at = line.indexOf('=')
      return at > 0 ? [[line.slice(0, at).trim(), line.slice(at + 1).trim()]] : []
    }),
  )

type Json = Record<string, unknown>

const textIn = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

const entryOfConfig = (name: string, config: unknown): RecipeEntry => {
  if (!isRecord(config)) throw translatedError('"{nome}": configuração inválida', { nome: name })
  const { args, env } = config
  const nome = name.trim()
  const descricao = typeof config.descricao === 'string' ? config.descricao : ''
  const url = textIn(config.url)
  if (url) return { nome, descricao, url }
  const command = textIn(config.command)
  if (!command) {
    throw translatedError('"{nome}": cada servidor precisa de "command" (local) ou "url" (nuvem)', { nome: name })
  }
  return {
    nome,
    descricao,
    command,
    args: Array.isArray(args) ? args.map(String) : [],
    env: Object.fromEntries(Object.entries(isRecord(env) ? env : {}).map(([key, value]) => [key, String(value)])),
  }
}

const isServer = ({ command, url }: Json) => typeof command === 'string' || typeof url === 'string'

/** Finds the map of servers in a recipe. Some name it differently, or consist of a single server without a map. */
const serversIn = (recipe: Json): Json => {
  const { mcpServers, mcp, servers } = recipe
  if (isRecord(mcpServers)) return mcpServers
  if (isServer(recipe)) return { servidor: recipe }
  if (isRecord(mcp) && isRecord(mcp.servers)) return mcp.servers
  return isRecord(servers) && !isServer(servers) ? servers : recipe
}

/** JSON as documentation shows it: with a comma after the last part, or as a piece of a file, without the braces around it. */
const readJson = (text: string): unknown => {
  const whole = text.startsWith('"') ? `{${text}}` : text
  return parseJson(whole.replace(/("(?:\\.|[^"\\])*"?)|,(?=\s*[}\]])/g, '$1'))
}

/** Reads the servers out of what their documentation says: an address, an `mcp add` line, or JSON. */
export const mcpParseJsonConfig = (recipe: string): RecipeEntry[] => {
  // A backslash at the end of a line continues the command on the next one.
  const text = recipe
    .trim()
    .replace(/^```[^\n]*\n(.*?)\s*```$/s, '$1')
    .trim()
    .replace(/\\\r?\n/g, ' ')
  if (!text) throw translatedError('cole a receita do MCP (JSON, endereço https://... ou a linha "mcp add ...")')
  if (/^https?:\/\/\S+$/i.test(text)) return [entryOfUrl(text)]
  if (!text.includes('\n') && /(^|\s)mcp\s+add(\s|$)/i.test(text)) return [entryOfLine(text)]
  const json = readJson(text)
  if (json === undefined) throw translatedError('não reconheci como JSON, endereço https://... ou linha "mcp add ..."')
  if (!isRecord(json)) throw translatedError('esperava um objeto JSON com os servidores')
  const entries = Object.entries(serversIn(json)).map(([name, config]) => entryOfConfig(name, config))
  if (!entries.length) throw translatedError('nenhum servidor encontrado na receita')
  return entries
}
