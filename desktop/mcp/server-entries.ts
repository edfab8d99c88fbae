import * as v from 'valibot'
import { secureHashOf } from '../../common/hash'
import { isSafeAddress } from '../../common/mcp/address'
import type { McpServerConfig } from '../../common/mcp/desktop'
import { type DistributedServer, isAllowedCommand, type ReceivedServer } from '../../common/mcp/servers'
import { revealHiddenInLine, shownAddress } from '../../common/text'

/** A tool server in this machine's list or in the account's: a program, or a server at an address. */
export interface ServerEntry {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  descricao: string
  enabled: boolean
  adicionadoEm: number
  /** Set if the platform or the organisation distributes the server. */
  org?: true
  /** The `programHash` value of the organisation's program that the person has allowed. */
  aceito?: string
  /** The person's own server of this name. It returns when the organisation removes its one. */
  proprio?: ServerEntry
}

export type ServerEntries = Map<string, ServerEntry>

const isWebAddress = (url: string) => /^https?:\/\//i.test(url)

/** Why a server can't be installed; undefined if it can. */
export const validarBasico = (config?: McpServerConfig) => {
  if (!config) return 'configuração ausente'
  const url = typeof config.url === 'string' && config.url.trim()
  if (url) return isWebAddress(url) ? undefined : 'url precisa começar com http:// ou https://'
  if (typeof config.command === 'string' && config.command.trim()) return
  return 'cada servidor precisa de "command" (local) ou "url" (nuvem)'
}

/** Whether an organisation may distribute a server. Only some programs are allowed, and only safe addresses. */
const isDistributable = (config: DistributedServer) => {
  if (!config?.nome || validarBasico(config)) return false
  return config.url?.trim() ? isSafeAddress(config.url.trim()) : isAllowedCommand(config.command.trim())
}

const EntrySchema = v.object({
  command: v.optional(v.string()),
  args: v.optional(v.array(v.string())),
  env: v.optional(v.record(v.string(), v.unknown())),
  url: v.optional(v.string()),
})

/** Whether an entry of a stored list is valid, since people may edit that file. */
export const isEntry = (value: unknown): value is ServerEntry =>
  v.is(EntrySchema, value) && !validarBasico(value as ServerEntry)

/** The entry of a server that is being installed. */
export const entryOf = ({ url, command, args, env, descricao }: McpServerConfig): ServerEntry => ({
  ...(url?.trim()
    ? { url: url.trim() }
    : { command: command!.trim(), args: Array.isArray(args) ? args.map(String) : [], env: { ...env } }),
  descricao: typeof descricao === 'string' ? descricao : '',
  enabled: true,
  adicionadoEm: Date.now(),
})

/** A hash of the command, arguments and variables with which a program runs. */
export const programHash = ({ command, args, env }: ServerEntry) =>
  secureHashOf([command, args, Object.entries(env ?? {}).sort()])

/** Tells a server from a later one with the same name. If it is at an address, all devices of the account have the same id. */
export const idOf = (entry: ServerEntry) => `${entry.adicionadoEm} ${entry.url ?? programHash(entry)}`

/** Whether a server may run without a question. An organisation's program has to be allowed by the person first. */
export const mayRun = (entry: ServerEntry) => !entry.org || !entry.command || entry.aceito === programHash(entry)

/** Merges the organisation's servers into this machine's list. The person's own servers and their on/off switches are kept. */
export const withOrganisationServers = (entries: ServerEntries, servers: ReceivedServer[]) => {
  const merged = new Map(entries)
  const distributed = new Map(servers.filter(isDistributable).map(server => [server.nome, server]))
  for (const [nome, server] of distributed) {
    const existing = entries.get(nome)
    const entry = entryOf(server)
    const existingOrg = existing?.org && existing
    merged.set(nome, {
      ...entry,
      enabled: (existing ?? entry).enabled,
      // The organisation may have removed and added the server while this program didn't run.
      adicionadoEm: server.addedAt || (existingOrg || entry).adicionadoEm,
      org: true,
      aceito: existing?.aceito,
      proprio: existingOrg ? existingOrg.proprio : existing,
    })
  }
  for (const [nome, { org, proprio }] of entries) {
    if (!org || distributed.has(nome)) continue
    if (proprio) merged.set(nome, proprio)
    else merged.delete(nome)
  }
  return merged
}

/** Whether to hide a variable's value. That of an "ASKPASS" variable is a program that would run, so it is shown. */
const isSecret = (name: string) => /key|token|secret|(?<!ask)pass|auth|credential/i.test(name)

/** A server's command or address, as one line for people. */
export const commandOrAddress = ({ url, command = '', args = [] }: ServerEntry) =>
  revealHiddenInLine(
    url
      ? shownAddress(url)
      : [command, ...args].map(word => (/^[^\s"']+$/.test(word) ? word : JSON.stringify(word))).join(' '),
  )

/** A program's variables, as lines for people. Secret values are hidden. */
export const variablesOf = ({ env = {} }: ServerEntry) =>
  Object.entries(env).map(([name, value]) => revealHiddenInLine(`${name}=${isSecret(name) ? '•••' : value}`))
