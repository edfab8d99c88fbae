/** What the page and the two coding engines exchange. The shell is the desktop program around the page. */

/** 'harness' is our own engine, within the shell; 'opencode' is a separate program that people may have installed. */
export type EngineId = 'opencode' | 'harness'

/** What the agent may do: only read; change files and run commands after asking; or all of it without asking. */
export type AccessMode = 'readonly' | 'workspace' | 'full'
export type Effort = 'low' | 'medium' | 'high'

/** The model API that an engine uses. */
export interface CodeProvider {
  id: string
  label: string
  models: (string | { id: string; name?: string })[]
  defaultModel?: string
  thinking?: 'none' | 'deepseek' | 'qwen'
}

/** The settings with which the page starts an engine. The shell adds the device token. */
export interface CodeStartConfig {
  motor?: EngineId
  /** The model server on the person's own network; set on the private channel alone. */
  localUrl?: string
  provedor?: CodeProvider | null
  /** The project's folder: an absolute path that the person picked on this device. */
  cwd?: string
  /** The access at the start; `/api/access` changes it at any time. */
  acesso?: AccessMode
}

export interface EngineStatus {
  ativo: boolean
  /** The port of 'opencode'; null for our own engine. */
  port: number | null
  /** The folder that the engine was started with. */
  cwd: string | null
  /** Whether the engine uses the private channel, on which nothing reaches the service. */
  local: boolean
  /** The address of the person's model server with which the engine was started; null on the other channel. */
  localUrl: string | null
  motor: EngineId
  /** The sessions that a reloaded page resumes. */
  sessions: EngineSession[]
  /** Whether 'opencode' is installed on this machine. */
  hasOpencode: boolean
}

export interface EngineSession {
  id: string
  dir: string
  modelo: string
  running: boolean
  /** The number of its latest turn; 0 before the first. */
  turno: number
  /** The events of permissions and questions that the person hasn't answered yet. */
  waiting: EngineEvent[]
  /** What the person allowed with "always". */
  always: AlwaysPermission[]
  /** The unfinished parts of the answer, each with its whole text so far as one event. */
  saying: EngineEvent[]
}

/** One message of a session. */
export interface EngineMessage {
  type: 'user' | 'assistant'
  content: { type: 'text'; text: string }[]
  /** Set on the last answer of each turn that has ended, and on no message while a turn runs. */
  time?: { completed: number }
}

/** A text for the page to translate, with the values of its `{places}`. */
export interface TranslatableText {
  text: string
  values?: Record<string, string | number>
}

/** Something that the person allowed with "always", in words. */
export interface AlwaysPermission extends TranslatableText {
  /** Only for a tool server's tool: the `pattern` of its request. While that tool is gone or has changed, nothing is allowed. */
  pattern?: string
}

/** An error to show: `words` in the person's language, or without it `message`, translated if it is a known text. */
export interface EngineError {
  message: string
  words?: TranslatableText
}

/** The session and the turn that an event belongs to. A prompt is answered with the number of the turn that it began. */
export interface TurnRef {
  sessionID: string
  turno: number
}

/** A part of an answer. The two ids together are unique across all sessions. */
interface TextPart extends TurnRef {
  assistantMessageID: string
  textID: string
}
interface ReasoningPart extends TurnRef {
  assistantMessageID: string
  reasoningID: string
}

interface EventOf<Type extends string, Data> {
  type: Type
  data: Data
  /** The event's number in its session, set by the shell. Deltas aren't counted: they have the number of the event after them. */
  n?: number
}

/**
 * What happens in a session. Each part that begins also ends, and each called tool succeeds or fails, even if the turn is
 * stopped. `session.idle` is the last event of a turn: only after it does the session take the next prompt.
 */
export type EngineEvent =
  | EventOf<'session.next.reasoning.started', TurnRef>
  | EventOf<'session.next.reasoning.delta', ReasoningPart & { delta: string }>
  | EventOf<'session.next.reasoning.ended', ReasoningPart & { text: string }>
  | EventOf<'session.next.text.delta', TextPart & { delta: string }>
  /** An empty text withdraws the part: what looked like the answer was the model's reasoning. */
  | EventOf<'session.next.text.ended', TextPart & { text: string }>
  | EventOf<'session.next.tool.called', TurnRef & ToolCall>
  /** `code` is the exit code of a command, if it isn't 0. The tool itself has succeeded all the same. */
  | EventOf<'session.next.tool.success', TurnRef & { callID: string; code?: number }>
  | EventOf<'session.next.tool.failed', TurnRef & { callID: string; error: EngineError }>
  | EventOf<'session.next.permission.asked', EnginePermissionRequest>
  /** The engine has refused the request by itself, since the person narrowed the agent's access meanwhile. */
  | EventOf<'session.next.permission.withdrawn', TurnRef & { id: string }>
  /** The engine has allowed the request by itself, since the person answered a similar one with "always" meanwhile. */
  | EventOf<'session.next.permission.covered', TurnRef & { id: string }>
  /** The list of permissions given with "always" has changed. */
  | EventOf<'session.next.permission.kept', TurnRef & { always: AlwaysPermission[] }>
  | EventOf<'question.v2.asked', EngineQuestion>
  /** A request to the model's API failed, and is sent again automatically. */
  | EventOf<'session.next.retried', TurnRef & { error: EngineError }>
  /** An error to show. A turn that the person stopped has none. */
  | EventOf<'session.error', TurnRef & { error: EngineError }>
  /** The turn failed or was stopped. */
  | EventOf<'session.next.step.failed', TurnRef & { error: EngineError }>
  | EventOf<'session.idle', TurnRef>
  /** The service refuses this machine's device token. Work continues if the page soon provides another one. */
  | EventOf<'device-token.refused', { sessionID?: undefined }>

export interface ToolCall {
  /** Unique across all sessions, whatever id the model gave the call. */
  callID: string
  tool: string
  title: string
  /** The tool's arguments; the file or command that it works on is `filePath`, `path` or `command`. */
  input: Record<string, unknown>
  args: Record<string, unknown>
}

/** Asks the person to allow a tool. The engine waits for the answer. */
export interface EnginePermissionRequest extends TurnRef {
  id: string
  /**
   * What an "always" applies to. For a tool server's tool it comes from `approvalPattern`, so that no other tool can pass for it
   * by taking its name.
   */
  pattern: string
  title: string
  /** The title as a text to translate. */
  words: TranslatableText
  /** The tool's name. */
  action: string
  /** What the tool is applied to: a path, a command. */
  resources: string[]
  /**
   * What "always" would allow until the session ends. Absent if "always" isn't offered, such as when it was said already, but
   * doesn't cover this request.
   */
  always?: TranslatableText
  /** All arguments of a tool server's tool, as JSON. */
  given?: string
  /** The change to a file, as lines of a diff. */
  change?: string
  /**
   * Whether the tool is the engine's own or comes from a tool server. Its name proves nothing, since servers choose the names of
   * their tools.
   */
  source: 'native' | 'mcp'
}

export interface EngineQuestion extends TurnRef {
  id: string
  questions: {
    header: string
    question: string
    options: { label: string; description?: string }[]
    multiple: boolean
    /** Whether the person may write an answer of their own. */
    custom: boolean
  }[]
}

/** The longest text in a step, in characters. The session's messages have all of it. */
export const MAX_STEP_CHARS = 4000

/** One step of a session, for the list of what the agent did and how long it took. */
export type TrajectoryStep =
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

/** A step with its number in the session, `n`, and that of its turn. */
export type TrajectoryEntry = TrajectoryStep & { turno: number; n: number }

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

/** A way of working that the person set up for the agent: fewer tools, and instructions of its own. */
export interface AgentPreset {
  id: string
  nome: string
  /** Null for all tools. */
  tools: string[] | null
  system: string
}

/** Settings of our own engine, for all its sessions. */
export interface EnginePlugins {
  /** The groups of tools that are switched off. */
  desligados: string[]
  /** The most seconds for a command, model calls in a turn, and results of a web search. */
  config: { shellTimeout: number; maxIter: number; maxResults: number }
}

interface Endpoint<Body, Answer> {
  body: Body
  answer: Answer
}
type Done = { ok: true }

/**
 * The requests that the page makes to an engine. `{id}` stands for one part of the path, and `{path}` for a path within the
 * project, each of its parts URL-encoded. The project's folder is in the query, as `location[directory]`.
 */
export interface EngineRoutes {
  'POST /api/session': Endpoint<
    { model: { id: string }; location: { directory: string } },
    { id: string; info?: { id: string } }
  >
  'POST /api/session/{id}/prompt': Endpoint<{ prompt: { text: string } }, Done & { turno: number }>
  'POST /api/session/{id}/interrupt': Endpoint<unknown, Done>
  /** Applies from the next call to a model on, even within a turn. */
  'POST /api/session/{id}/model': Endpoint<{ model: { id: string } }, Done>
  'GET /api/session/{id}/message': Endpoint<undefined, EngineMessage[]>
  'POST /api/session/{id}/permission/{request}/reply': Endpoint<{ reply: 'once' | 'always' | 'reject' }, Done>
  /** Takes back every "always" of the session. */
  'POST /api/session/{id}/permission/forget': Endpoint<unknown, Done>
  /** `answers` has a list of answers for each question. */
  'POST /api/session/{id}/question/{request}/reply': Endpoint<{ answers: string[][] }, Done>
  'POST /api/session/{id}/question/{request}/reject': Endpoint<unknown, Done>
  /** Applies to all sessions of the engine at once. */
  'POST /api/access': Endpoint<{ mode: AccessMode }, Done & { acesso: AccessMode }>

  /** The shell answers the following itself, whichever engine runs. `?path=` is the folder to list. */
  'GET /api/fs/list': Endpoint<undefined, ProjectEntry[]>
  'GET /api/fs/read/{path}': Endpoint<undefined, ProjectFile>
  /** `from` is the text that the person edited: if the file has changed since, it isn't overwritten. */
  'PUT /api/fs/write/{path}': Endpoint<{ content: string; from?: string }, Done>
  /** The events of a session from number `?since=` on, as far as they are kept, and the unfinished parts of its answer. */
  'GET /api/session/{id}/events': Endpoint<undefined, EngineEvent[]>

  /** Only our own engine answers the following. `?session=` names a session; without it, the latest one is meant. */
  'GET /api/trajectory': Endpoint<undefined, { entradas: TrajectoryEntry[]; stats: TrajectoryStats | null }>
  'POST /api/effort': Endpoint<{ effort: Effort }, Done & { effort: Effort }>
  'POST /api/preset': Endpoint<{ preset: AgentPreset | null }, Done & { preset: AgentPreset | null }>
  'POST /api/plugins': Endpoint<EnginePlugins, Done>
  'GET /api/plugins': Endpoint<
    undefined,
    EnginePlugins & { nativos: { id: string; nome: string; desc: string }[]; mcp: object[] }
  >
}

export interface ProjectEntry {
  /** Relative to the project's folder, with "/" between the parts. */
  path: string
  name: string
  type: 'directory' | 'file'
  /** Whether it is a link to another folder of the project, perhaps one above: opening it could go in circles. */
  isLink?: boolean
}

/** The error for a project whose folder is gone. */
export const FOLDER_GONE =
  'A pasta {pasta} não existe mais. Tire-a da lista de projetos, ou escolha-a de novo onde ela está agora.'

/** The error for a file that is gone. */
export const FILE_GONE = 'isto não existe mais nesta pasta.'

/** The error for saving a file that has changed since the person opened it. */
export const FILE_CHANGED =
  'O arquivo mudou enquanto você escrevia. O que você digitou continua aqui, e ainda não foi salvo.'

export interface ProjectFile {
  raw: string
  /** Why saving the text would damage the file. */
  readOnly?: 'binary' | 'encoding' | 'cut'
}

/** An engine, as the shell uses it. */
export interface CodeEngine {
  start(config: CodeStartConfig & EngineHost): Promise<{ port: number | null }>
  /** Resolves once all programs that the engine started have ended. */
  stop(): Promise<void>
  request(metodo: string | undefined, rota: string, corpo?: unknown): Promise<unknown>
  /** Replaces the previous listener. */
  subscribeEvents(onEvent: (event: EngineEvent) => void, onError: (text: string) => void): Promise<() => void>
  status(): Omit<EngineStatus, 'hasOpencode'>
  /** Sets the callback for an engine that ends by itself. */
  onMorte(dead: (code: number | null) => void): void
}

/** What the shell gives an engine, regardless of what the page asks for. */
export interface EngineHost {
  /** The service through which the engine reaches models. */
  backendUrl: string
  /** Called before each request, so that a new token is used at once. */
  deviceToken(): Promise<string | null>
  /** Whether the person picked this folder on this device. An engine opens no other one. */
  isPicked(folder: string): boolean
}
