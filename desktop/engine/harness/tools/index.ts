import type { ToolServers } from '../../../../common/mcp/summary'
import type { HarnessSettings } from '../settings'
import { runCommand } from './command'
import { editFile, listDir, readFile, writeFile } from './files'
import { askUser } from './question'
import { searchInFiles } from './search'
import { toolsOfServers } from './servers'
import type { NativeTool, Tool } from './tool'
import { searchWeb } from './web'

const NATIVE_TOOLS: NativeTool[] = [
  readFile,
  writeFile,
  editFile,
  listDir,
  searchInFiles,
  askUser,
  searchWeb,
  runCommand,
]

/** The tools that a model may call with the current settings and servers. */
export const toolsFor = ({ acesso, preset, plugins }: HarnessSettings, servers: ToolServers, isLocal: boolean) => {
  const native = NATIVE_TOOLS.filter(
    tool =>
      !plugins.desligados.has(tool.plugin) &&
      // All tools that ask first can write or run something.
      !(acesso === 'readonly' && tool.asks) &&
      !(preset?.tools && !preset.tools.includes(tool.name)) &&
      // A model server in the person's own network has no web search.
      !(isLocal && tool === searchWeb),
  )
  return new Map([...native, ...toolsOfServers(servers, native.length)].map((tool: Tool) => [tool.name, tool]))
}

export const schemaOf = ({ name, description, parameters }: Tool) => ({
  type: 'function',
  function: { name, description, parameters },
})
