import * as v from 'valibot'
import { isSafeAddress } from '../../common/mcp/address'
import { type DistributedServer, type GivenServer, isAllowedCommand } from '../../common/mcp/servers'
import type { McpServerConfig } from '../../common/mcp/shell'
import { sealOf } from '../../common/print'
import { shownAddress, undisguisedLine } from '../../common/text'

/** A tool server in one of the lists: a program, or a server at an address. */
export interface Entry {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  descricao: string
  enabled: boolean
  adicionadoEm: number
  /** Set if the platform or the organisation distributes the server. */
  org?: true
  /** The `printOf` value of the organisation's program that the person has allowed. */
  aceito?: string
  /** The person's own server of this name. It returns when the organisation removes its one. */
  proprio?: Entry
}

export type Entries = Map<string, Entry>

export const isWeb = (url: string) => /^https?:\/\//i.test(url)

/** Why a server can't be installed; undefined if it can. */
export const validarBasico = (config?: McpServerConfig) => {
  if (!config) return 'configuração ausente'
  const url = typeof config.url === 'string' && config.url.trim()
  if (url) return isWeb(url) ? undefined : 'url precisa começar com http:// ou https://'
  if (typeof config.command === 'string' && config.command.trim()) return
  return 'cada servidor precisa de "command" (local) ou "url" (nuvem)'
}

/** Whether an organisation may distribute a server. Only some programs are allowed, and only safe addresses. */
const isDistributable = (config: DistributedServer) => {
  if (!config?.nome || validarBasico(config)) return false
  return config.url?.trim() ? isSafeAddress(config.url.trim()) : isAllowedCommand(config.command.trim())
}

const Installed = v.object({
  command: v.optional(v.string()),
  args: v.optional(v.array(v.string())),
  env: v.optional(v.record(v.string(), v.unknown())),
  url: v.optional(v.string()),
})

/** Whether an entry of a stored list is valid, since people may edit that file. */
export const isEntry = (given: unknown): given is Entry => v.is(Installed, given) && !validarBasico(given as Entry)

/** The entry of a server that is being installed. */
export const entryOf = ({ url, command, args, env, descricao }: McpServerConfig): Entry => ({
  ...(url?.trim()
    ? { url: url.trim() }
    : { command: command!.trim(), args: Array.isArray(args) ? args.map(String) : [], env: { ...env } }),
  descricao: typeof descricao === 'string' ? descricao : '',
  enabled: true,
  adicionadoEm: Date.now(),
})

/** A hash of the command, arguments and variables with which a program runs. */
export const printOf = ({ command, args, env }: Entry) => sealOf([command, args, Object.entries(env ?? {}).sort()])

/** Tells a server from a later one with the same name. If it is at an address, all devices of the account have the same id. */
export const idOf = (entry: Entry) => `${entry.adicionadoEm} ${entry.url ?? printOf(entry)}`

/** Whether a server may run without a question. An organisation's program has to be allowed by the person first. */
export const mayRun = (entry: Entry) => !entry.org || !entry.command || entry.aceito === printOf(entry)

/** Merges the organisation's servers into this machine's list. The person's own servers and their on/off switches are kept. */
export const withOrganisation = (entries: Entries, given: GivenServer[]) => {
  const now = new Map(entries)
  const arrived = new Map(given.filter(isDistributable).map(one => [one.nome, one]))
  for (const [nome, one] of arrived) {
    const before = entries.get(nome)
    const entry = entryOf(one)
    const known = before?.org && before
    now.set(nome, {
      ...entry,
      enabled: (before ?? entry).enabled,
      // The organisation may have removed and added the server while this program didn't run.
      adicionadoEm: one.addedAt || (known || entry).adicionadoEm,
      org: true,
      aceito: before?.aceito,
      proprio: known ? known.proprio : before,
    })
  }
  for (const [nome, { org, proprio }] of entries) {
    if (!org || arrived.has(nome)) continue
    if (proprio) now.set(nome, proprio)
    else now.delete(nome)
  }
  return now
}

/** Whether to hide a variable's value. That of an "ASKPASS" variable is a program that would run, so it is shown. */
const isSecret = (name: string) => /key|token|secret|(?<!ask)pass|auth|credential/i.test(name)

/** A server's command or address, as one line for people. */
export const lineOf = ({ url, command = '', args = [] }: Entry) =>
  undisguisedLine(
    url
      ? shownAddress(url)
      : [command, ...args].map(word => (/^[^\s"']+$/.test(word) ? word : JSON.stringify(word))).join(' '),
  )

/** A program's variables, as lines for people. Secret values are hidden. */
export const variablesOf = ({ env = {} }: Entry) =>
  Object.entries(env).map(([name, value]) => undisguisedLine(`${name}=${isSecret(name) ? '•••' : value}`))
