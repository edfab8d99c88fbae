import { isSafeAddress } from '../../common/mcp/address'
import type { OpencodeServer, ToolServers } from '../../common/mcp/summary'
import { type Entry, mayRun } from './manifest'

/**
 * The configuration of opencode for the servers that are switched on. Keys and texts by strangers are passed as environment
 * variables: opencode would replace placeholders for keys and files in the text of its settings.
 */
export const forOpencode = (
  servers: [nome: string, entry: Entry][],
  keyTo: (url: string) => string | undefined,
  folderFor: (nome: string) => string,
): ReturnType<ToolServers['paraOpencode']> => {
  const env: Record<string, string> = {}
  const secret = (value: string) => {
    const name = `VELMORA_MCP_${Object.keys(env).length}`
    env[name] = value
    return `{env:${name}}`
  }
  const told = (nome: string, { url, command = '', args = [], env = {} }: Entry): OpencodeServer => {
    if (url) {
      const key = isSafeAddress(url) && keyTo(url)
      return {
        type: 'remote',
        url: secret(url),
        enabled: true,
        ...(key && { headers: { Authorization: `Bearer ${secret(key)}` } }),
      }
    }
    const environment = Object.fromEntries(Object.entries(env).map(([name, value]) => [name, secret(value)]))
    return {
      type: 'local',
      command: [command, ...args].map(secret),
      // In the project's folder, npx would run a package of the project that has the same name.
      cwd: secret(folderFor(nome)),
      enabled: true,
      ...(Object.keys(env).length && { environment }),
    }
  }
  const on = servers.filter(([, entry]) => entry.enabled && mayRun(entry))
  return { mcp: Object.fromEntries(on.map(([nome, entry]) => [nome, told(nome, entry)])), env }
}
