/** What the coding screen and the two engines say to each other. Both engines look the same from here. */

/** 'harness' runs inside the shell; 'opencode' is the outside program, for those who have it. */
export type EngineId = 'opencode' | 'harness'

/** What the agent may do unasked: only look; work in the project's folder; anything. */
export type AccessMode = 'readonly' | 'workspace' | 'full'
export type Effort = 'low' | 'medium' | 'high'

/** The model API that an engine uses, as much as it needs of it. */
export interface CodeProvider {
  id: string
  label: string
  models: (string | { id: string; name?: string })[]
  defaultModel?: string
  thinking?: 'none' | 'deepseek' | 'qwen'
}

/** How the page asks for an engine. The device token never comes from there: the shell adds it. */
export interface CodeStartConfig {
  motor?: EngineId
  /** Set on the private channel: the model server of the person's own network. */
  localUrl?: string
  provedor?: CodeProvider | null
  /** The project's folder: absolute, and picked on this device. */
  cwd?: string
  /** The outside program takes it at its start; ours by its own route. */
  acesso?: AccessMode
}

export interface EngineStatus {
  ativo: boolean
  /** The outside program's, on this machine; null for ours. */
  port: number | null
  /** The folder that the engine was started with. */
  cwd: string | null
  /** On the private channel: nothing goes to the service. */
  local: boolean
  motor: EngineId
  /** What a page that comes back takes up again. */
  sessions: { id: string; dir: string; running: boolean }[]
  /** Whether the outside program is on this machine. */
  hasOpencode: boolean
}

/** A message of a session, its oldest first. */
export interface EngineMessage {
  type: 'user' | 'assistant'
  content: { type: 'text'; text: string }[]
  /** On the last answer of a turn that has ended; on none while a turn runs. */
  time?: { completed: number }
}

/** What happens in a session, named by `data.sessionID`. */
export interface EngineEvent {
  type: string
  data: Record<string, unknown> & { sessionID?: string }
}

/** The engine waits until somebody allows or refuses a tool. */
export interface EnginePermissionRequest {
  id: string
  sessionID: string
  /** What "always" holds for. */
  pattern: string
  title: string
  /** The tool's name. */
  action: string
  /** What it is done to: a path, a command. */
  resources: string[]
  /**
   * Who offers the tool, said by the engine itself: one of its own, or a tool server's. A name proves nothing, since
   * strangers choose the names of their tools.
   */
  source: 'native' | 'mcp'
}

export interface EngineQuestion {
  id: string
  sessionID: string
  questions: {
    header: string
    question: string
    options: { label: string; description?: string }[]
    /** Several answers may be chosen. */
    multiple: boolean
    /** The person may write an answer of their own. */
    custom: boolean
  }[]
}

/** One step of a session, as its trajectory keeps it. `n` counts through the session, `turno` its turns. */
export type TrajectoryEntry = { turno: number; n: number } & (
  | { tipo: 'input'; ts: number; texto: string }
  | { tipo: 'modelo'; inicio: number; fim: number; ttft: number | null; in: number; out: number; cache: number }
  | { tipo: 'assistant'; ts: number; texto: string }
  | {
      tipo: 'tool'
      nome: string
      args: unknown
      inicio: number
      fim: number
      status: 'ok' | 'erro' | 'recusado'
      resumo: string
    }
)

export interface TrajectoryStats {
  turnos: number
  steps: number
  llmMs: number
  toolMs: number
  ttftAvg: number | null
  tokS: number
  cachePct: number
  inTok: number
  outTok: number
}

/** A way of working that the person gave the agent: fewer tools, and instructions of its own. */
export interface AgentPreset {
  id: string
  nome: string
  /** Null for all of them. */
  tools: string[] | null
  system: string
}

/** What the shell asks of an engine. */
export interface CodeEngine {
  start(config: CodeStartConfig & { backendUrl: string; deviceToken: string | null }): Promise<{ port: number | null }>
  /** Resolved when everything that it started has ended. */
  stop(): Promise<void>
  request(metodo: string | undefined, rota: string, corpo?: unknown): Promise<unknown>
  /** Takes the place of an earlier listener. */
  subscribeEvents(onEvent: (event: EngineEvent) => void, onError: (text: string) => void): Promise<() => void>
  status(): Omit<EngineStatus, 'hasOpencode'>
  /** Called when it ended without having been asked to. */
  onMorte(dead: (code: number | null) => void): void
}
