import { isSafeAddress } from '../../common/mcp/address'
import type { OpencodeServer, ToolServers } from '../../common/mcp/summary'
import { type Entry, mayRun } from './manifest'

/**
 * What the outside coding program is told of the servers that are on. Keys travel in its environment alone, and so does all
 * that others wrote: in the text of its settings it would fill in keys and files wherever that names them.
 */
export const forOpencode = (
  servers: [nome: string, entry: Entry][],
  keyTo: (url: string) => string | undefined,
): ReturnType<ToolServers['paraOpencode']> => {
  const env: Record<string, string> = {}
  const secret = (value: string) => {
    const name = `VELMORA_MCP_${Object.keys(env).length}`
    env[name] = value
    return `{env:${name}}`
  }
  const told = ({ url, command = '', args = [], env = {} }: Entry): OpencodeServer => {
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
      enabled: true,
      ...(Object.keys(env).length && { environment }),
    }
  }
  const on = servers.filter(([, entry]) => entry.enabled && mayRun(entry))
  return { mcp: Object.fromEntries(on.map(([nome, entry]) => [nome, told(entry)])), env }
}
