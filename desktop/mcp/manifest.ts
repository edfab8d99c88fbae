import * as v from 'valibot'
import { isSafeAddress } from '../../common/mcp/address'
import { type DistributedServer, type GivenServer, isAllowedCommand } from '../../common/mcp/servers'
import type { McpServerConfig } from '../../common/mcp/shell'
import { sealOf } from '../../common/print'
import { shownAddress, undisguisedLine } from '../../common/text'

/** A server in this machine's own list: a program, or an address that only this machine can reach. */
export interface Entry {
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  descricao: string
  enabled: boolean
  adicionadoEm: number
  /** It comes from the platform or the organisation. */
  org?: true
  /** What the person was asked about when they let an organisation's program run here. */
  aceito?: string
  /** The person's own of this name, which comes back when the organisation takes its one away. */
  proprio?: Entry
}

export type Entries = Map<string, Entry>

export const isWeb = (url: string) => /^https?:\/\//i.test(url)

/** Why nothing can be installed from this; nothing where it can. */
export const validarBasico = (config?: McpServerConfig) => {
  if (!config) return 'configuração ausente'
  const url = typeof config.url === 'string' && config.url.trim()
  if (url) return isWeb(url) ? undefined : 'url precisa começar com http:// ou https://'
  if (typeof config.command === 'string' && config.command.trim()) return
  return 'cada servidor precisa de "command" (local) ou "url" (nuvem)'
}

/** The same for what an organisation gives to its people: neither any program, nor any address. */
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

/** Whether what stands in a list is a server: people write in such files too. */
export const isEntry = (given: unknown): given is Entry => v.is(Installed, given) && !validarBasico(given as Entry)

/** A server's entry as it is installed. */
export const entryOf = ({ url, command, args, env, descricao }: McpServerConfig): Entry => ({
  ...(url?.trim()
    ? { url: url.trim() }
    : { command: command!.trim(), args: Array.isArray(args) ? args.map(String) : [], env: { ...env } }),
  descricao: typeof descricao === 'string' ? descricao : '',
  enabled: true,
  adicionadoEm: Date.now(),
})

/** A print of what a program would run as. */
export const printOf = ({ command, args, env }: Entry) => sealOf([command, args, Object.entries(env ?? {}).sort()])

/** Tells an installation from another one under the same name. An address has the same on all devices of its account. */
export const idOf = (entry: Entry) => `${entry.adicionadoEm} ${entry.url ?? printOf(entry)}`

/** Whether this may run unasked. A program that somebody else chose may not, before the person has seen it. */
export const mayRun = (entry: Entry) => !entry.org || !entry.command || entry.aceito === printOf(entry)

/** This machine's list with what the organisation gives now. The person's own switch holds, and nothing of theirs is lost. */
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
      // The server may have been taken away and given again while this program didn't run.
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

/** Some name a program that is asked for a password, and which then runs. */
const isSecret = (name: string) => /key|token|secret|(?<!ask)pass|auth|credential/i.test(name)

/** What will run, or be reached, as one line. */
export const lineOf = ({ url, command = '', args = [] }: Entry) =>
  undisguisedLine(
    url
      ? shownAddress(url)
      : [command, ...args].map(word => (/^[^\s"']+$/.test(word) ? word : JSON.stringify(word))).join(' '),
  )

/** The variables that a program gets. Keys are nobody's business but its own. */
export const variablesOf = ({ env = {} }: Entry) =>
  Object.entries(env).map(([name, value]) => undisguisedLine(`${name}=${isSecret(name) ? '•••' : value}`))
