import { isSafeAddress } from '../../common/mcp/address'
import type { OpencodeServer, ToolServers } from '../../common/mcp/summary'
import { mayRun, type ServerEntry } from './server-entries'

/**
 * The configuration of opencode for the servers that are switched on. Keys and texts by strangers are passed as environment
 * variables: opencode would replace placeholders for keys and files in the text of its settings.
 */
export const opencodeConfig = (
  servers: [nome: string, entry: ServerEntry][],
  keyFor: (url: string) => string | undefined,
  folderFor: (nome: string) => string,
): ReturnType<ToolServers['paraOpencode']> => {
  const env: Record<string, string> = {}
  const placeholderFor = (value: string) => {
    const name = `VELMORA_MCP_${Object.keys(env).length}`
    env[name] = value
    return `{env:${name}}`
  }
  const configFor = (nome: string, { url, command = '', args = [], env = {} }: ServerEntry): OpencodeServer => {
    if (url) {
      const key = isSafeAddress(url) && keyFor(url)
      return {
        type: 'remote',
        url: placeholderFor(url),
        enabled: true,
        ...(key && { headers: { Authorization: `Bearer ${placeholderFor(key)}` } }),
      }
    }
    const environment = Object.fromEntries(Object.entries(env).map(([name, value]) => [name, placeholderFor(value)]))
    return {
      type: 'local',
      command: [command, ...args].map(placeholderFor),
      // In the project's folder, npx would run a package of the project that has the same name.
      cwd: placeholderFor(folderFor(nome)),
      enabled: true,
      ...(Object.keys(env).length && { environment }),
    }
  }
  const active = servers.filter(([, entry]) => entry.enabled && mayRun(entry))
  return { mcp: Object.fromEntries(active.map(([nome, entry]) => [nome, configFor(nome, entry)])), env }
}
