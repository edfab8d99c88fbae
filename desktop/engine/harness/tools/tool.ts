import type { CodeProvider } from '../../../../common/coding'
import type { ToolServers } from '../../../../common/mcp/summary'
import type { Models } from '../../models'
import type { PermissionCard } from '../../permissions'
import type { HarnessSession } from '../session'
import type { HarnessSettings, Plugin } from '../settings'

type Fields = Record<string, { type: 'string' | 'array'; description?: string; items?: object }>

/** What the turns of an engine share. */
export interface EngineContext {
  models: Models
  provider: CodeProvider | null
  settings: HarnessSettings
  servers: ToolServers
}

/** An engine with one of its turns. Each tool gets it with a call. */
export interface ToolContext extends EngineContext {
  session: HarnessSession
  /** Aborted when the person stops the agent. The tool then ends everything that it has started. */
  signal: AbortSignal
}

export type Arguments = Record<string, unknown>

/** The text for the model, and the exit code of a command. */
type Result = string | { text: string; code: number }

/** A tool that a model can call. If `run` rejects, the model reads the error. */
export interface Tool<Given = Arguments> {
  name: string
  description: string
  parameters: object
  /** Creates the question to the person before the tool runs. Absent if the tool only reads. */
  asks?(given: Given, context: ToolContext): PermissionCard | Promise<PermissionCard>
  /** Whether the person is asked even after they said "always". */
  asksAnyway?(given: Given, context: ToolContext): boolean
  source: 'native' | 'mcp'
  /** What an "always" applies to: see `EnginePermissionRequest`. */
  pattern: string
  run(given: Given, context: ToolContext): Promise<Result>
}

/** A tool of the engine itself. */
export interface NativeTool extends Tool {
  plugin: Plugin
  /** The tool's required and optional arguments. Before it runs, those that have to be texts are checked. */
  required?: Fields
  optional?: Fields
}

export const nativeTool = <Given extends object>(
  tool: Pick<NativeTool, 'name' | 'plugin' | 'description' | 'required' | 'optional'> &
    Pick<Tool<Given>, 'asks' | 'asksAnyway' | 'run'>,
) => {
  const { name, required, optional } = tool
  const parameters = {
    type: 'object',
    properties: { ...required, ...optional },
    required: required && Object.keys(required),
  }
  return { ...tool, source: 'native', pattern: `harness_${name}`, parameters } as unknown as NativeTool
}

/** What is wrong with the arguments of a call; empty if nothing is. Tool servers check their arguments themselves. */
export const argumentProblem = ({ required = {}, optional }: Partial<NativeTool>, given: Arguments) => {
  const missing = Object.keys(required).find(name => given[name] == null)
  if (missing) return `falta o argumento ${missing}`
  const wrong = Object.entries({ ...required, ...optional }).find(
    ([name, { type }]) => type === 'string' && given[name] != null && typeof given[name] !== 'string',
  )
  return wrong ? `o argumento ${wrong[0]} não é um texto` : ''
}

/** The most characters of a file, a folder's list, a command's output or a web search that a model gets. */
export const MAX_RESULT_CHARS = 40_000

export const text = (description: string) => ({ type: 'string' as const, description })
