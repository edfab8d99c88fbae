import type { CodeProvider } from '../../../../common/coding'
import type { ToolServers } from '../../../../common/mcp/summary'
import type { Asking } from '../../asking'
import type { Models } from '../../models'
import type { HarnessSession } from '../session'
import type { HarnessSettings, Plugin } from '../settings'

type Fields = Record<string, { type: 'string' | 'array'; description?: string; items?: object }>

/** What the turns of an engine share. */
export interface Engine {
  models: Models
  provider: CodeProvider | null
  settings: HarnessSettings
  servers: ToolServers
}

/** The same for one turn, and what a tool gets for one call. */
export interface Job extends Engine {
  session: HarnessSession
  /** Aborted when the person stops the agent. Whatever a tool has begun then ends with it. */
  signal: AbortSignal
}

export type Arguments = Record<string, unknown>

/** The text that the model reads, and of a command the code that it ended with. */
type Result = string | { text: string; code: number }

/** Something that a model can do. A failure becomes a text for the model too. */
export interface Tool<Given = Arguments> {
  name: string
  description: string
  parameters: object
  /** How the person is asked before it runs; nothing for what only looks. */
  asks?(given: Given, job: Job): Asking | Promise<Asking>
  /** Whether it goes further than what "always" was said to. */
  isBeyond?(given: Given, job: Job): boolean
  source: 'native' | 'mcp'
  /** What "always" holds for, as `EnginePermissionRequest` has it. */
  pattern: string
  run(given: Given, job: Job): Promise<Result>
}

/** One of the engine's own. */
export interface NativeTool extends Tool {
  plugin: Plugin
  /** What it can't do without, and what it takes besides. That is checked before it runs: texts are texts. */
  needs?: Fields
  takes?: Fields
}

export const nativeTool = <Given extends object>(
  tool: Pick<NativeTool, 'name' | 'plugin' | 'description' | 'needs' | 'takes'> &
    Pick<Tool<Given>, 'asks' | 'isBeyond' | 'run'>,
) => {
  const { name, needs, takes } = tool
  const parameters = { type: 'object', properties: { ...needs, ...takes }, required: needs && Object.keys(needs) }
  return { ...tool, source: 'native', pattern: `harness_${name}`, parameters } as unknown as NativeTool
}

/** What is wrong with the arguments of a call; empty when they will do. Servers check those of their tools themselves. */
export const problemIn = ({ needs = {}, takes }: Partial<NativeTool>, given: Arguments) => {
  const missing = Object.keys(needs).find(name => given[name] == null)
  if (missing) return `falta o argumento ${missing}`
  const wrong = Object.entries({ ...needs, ...takes }).find(
    ([name, { type }]) => type === 'string' && given[name] != null && typeof given[name] !== 'string',
  )
  return wrong ? `o argumento ${wrong[0]} não é um texto` : ''
}

/** The most that a tool gives back, in characters. */
export const LONGEST = 40_000

export const text = (description: string) => ({ type: 'string' as const, description })
