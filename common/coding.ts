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
  /** What the agent may do from the start on; `/api/access` changes it at any time. */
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
  sessions: EngineSession[]
  /** Whether the outside program is on this machine. */
  hasOpencode: boolean
}

export interface EngineSession {
  id: string
  dir: string
  modelo: string
  running: boolean
  /** The number of its latest turn; 0 before the first. */
  turno: number
  /** Permissions and questions that still wait for the person, as they were asked. */
  waiting: EngineEvent[]
  /** What the agent does unasked, since the person said "always". */
  always: Kept[]
  /** What the model is saying: all of each part so far, as one piece. */
  saying: EngineEvent[]
}

/** A message of a session, its oldest first. */
export interface EngineMessage {
  type: 'user' | 'assistant'
  content: { type: 'text'; text: string }[]
  /** On the last answer of a turn that has ended; on none while a turn runs. */
  time?: { completed: number }
}

/** A text that the page translates, and what fills its `{places}`. */
export interface Words {
  text: string
  values?: Record<string, string | number>
}

/** What somebody said "always" to. */
export interface Kept extends Words {
  /** That of a server's tool, as `EnginePermissionRequest` has it: while another one stands there, or none, this allows nothing. */
  pattern?: string
}

/** What fails is told in words for people. Only those of others have no `words` of ours. */
export interface EngineError {
  message: string
  words?: Words
}

/** Which turn of which session something belongs to. The answer to a prompt has the number of the turn that it began. */
export interface OfTurn {
  sessionID: string
  turno: number
}

/** A part of an answer. No two parts ever have both ids in common, whatever session they are from. */
interface TextPart extends OfTurn {
  assistantMessageID: string
  textID: string
}
interface ReasoningPart extends OfTurn {
  assistantMessageID: string
  reasoningID: string
}

interface Told<Type extends string, Data> {
  type: Type
  data: Data
  /** How many events its session had told before it, the pieces of what is being said apart. The shell counts them. */
  n?: number
}

/**
 * What happens in a session. Each part that began ends, also when its turn is stopped, and each tool that was called succeeds
 * or fails. `session.idle` comes once a turn, as its last event: only then is the session free for the next prompt.
 */
export type EngineEvent =
  | Told<'session.next.reasoning.started', OfTurn>
  | Told<'session.next.reasoning.delta', ReasoningPart & { delta: string }>
  | Told<'session.next.reasoning.ended', ReasoningPart & { text: string }>
  | Told<'session.next.text.delta', TextPart & { delta: string }>
  /** An empty text takes back what was told of it: the model had only been thinking. */
  | Told<'session.next.text.ended', TextPart & { text: string }>
  | Told<'session.next.tool.called', OfTurn & ToolCall>
  /** `code` is that of a command which ended with another one than 0: the tool has done its work, the command hasn't. */
  | Told<'session.next.tool.success', OfTurn & { callID: string; code?: number }>
  | Told<'session.next.tool.failed', OfTurn & { callID: string; error: EngineError }>
  | Told<'session.next.permission.asked', EnginePermissionRequest>
  /** The agent may no longer do what it asked for, so the engine has refused it. */
  | Told<'session.next.permission.withdrawn', OfTurn & { id: string }>
  /** What it asked for is among what the person has always allowed meanwhile, so the engine has let it through. */
  | Told<'session.next.permission.covered', OfTurn & { id: string }>
  /** What the agent does unasked from now on, since the person said "always" or took that back. */
  | Told<'session.next.permission.kept', OfTurn & { always: Kept[] }>
  | Told<'question.v2.asked', EngineQuestion>
  /** The model's API refused, and the engine tries again by itself. That is no progress. */
  | Told<'session.next.retried', OfTurn & { error: EngineError }>
  /** A failure to show. A turn that the person stopped has none. */
  | Told<'session.error', OfTurn & { error: EngineError }>
  /** The turn failed or was stopped. */
  | Told<'session.next.step.failed', OfTurn & { error: EngineError }>
  | Told<'session.idle', OfTurn>
  /** The service takes this machine's device token no longer. The work goes on if the page soon brings another one. */
  | Told<'device-token.refused', { sessionID?: undefined }>

export interface ToolCall {
  /** No two calls ever have the same, whatever their models call them. */
  callID: string
  tool: string
  title: string
  /** What it works on stands under `filePath`, `path` or `command`, with whatever else the tool takes. */
  input: Record<string, unknown>
  args: Record<string, unknown>
}

/** The engine waits until somebody allows or refuses a tool. */
export interface EnginePermissionRequest extends OfTurn {
  id: string
  /**
   * What "always" holds for. That of a server's tool is what `patternOf` makes of it, so that none passes for another one by
   * its name.
   */
  pattern: string
  title: string
  /** The title, to be translated. */
  words: Words
  /** The tool's name. */
  action: string
  /** What it is done to: a path, a command. */
  resources: string[]
  /** What "always" would allow for as long as the session lives: a verb and what it is done to. Absent where it was said, and this goes further. */
  always?: Words
  /** All that somebody else's tool gets, as JSON. */
  given?: string
  /** What becomes of a file: lines with the signs of a diff. */
  change?: string
  /**
   * Who offers the tool, said by the engine itself: one of its own, or a tool server's. A name proves nothing, since
   * strangers choose the names of their tools.
   */
  source: 'native' | 'mcp'
}

export interface EngineQuestion extends OfTurn {
  id: string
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

/** Characters that a step keeps of a text. The messages have all of it. */
export const STEP_TEXT = 4000

/** One step of a session. */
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

/** The same as its trajectory keeps it. `n` counts through the session, `turno` its turns. */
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

/** A way of working that the person gave the agent: fewer tools, and instructions of its own. */
export interface AgentPreset {
  id: string
  nome: string
  /** Null for all of them. */
  tools: string[] | null
  system: string
}

/** What our own engine keeps to, in all its sessions. */
export interface EnginePlugins {
  /** Groups of tools that are switched off. */
  desligados: string[]
  /** Seconds for a command, model calls in a turn, pages of a web search. */
  config: { shellTimeout: number; maxIter: number; maxResults: number }
}

interface Asked<Body, Answer> {
  body: Body
  answer: Answer
}
type Done = { ok: true }

/**
 * What the page asks of an engine, by method and route. A name in braces stands for one part of the path, and `{path}` for a
 * path inside of the project, each of its parts encoded. The project's folder goes along as `?location[directory]=…`, encoded.
 */
export interface EngineRoutes {
  'POST /api/session': Asked<
    { model: { id: string }; location: { directory: string } },
    { id: string; info?: { id: string } }
  >
  'POST /api/session/{id}/prompt': Asked<{ prompt: { text: string } }, Done & { turno: number }>
  'POST /api/session/{id}/interrupt': Asked<unknown, Done>
  /** Holds from the next call to a model on, also within a turn. */
  'POST /api/session/{id}/model': Asked<{ model: { id: string } }, Done>
  'GET /api/session/{id}/message': Asked<undefined, EngineMessage[]>
  'POST /api/session/{id}/permission/{request}/reply': Asked<{ reply: 'once' | 'always' | 'reject' }, Done>
  /** Takes back every "always" of the session. */
  'POST /api/session/{id}/permission/forget': Asked<unknown, Done>
  /** A list of answers for each question. */
  'POST /api/session/{id}/question/{request}/reply': Asked<{ answers: string[][] }, Done>
  'POST /api/session/{id}/question/{request}/reject': Asked<unknown, Done>
  /** For all sessions of the engine, at once. */
  'POST /api/access': Asked<{ mode: AccessMode }, Done & { acesso: AccessMode }>

  /** The shell answers these itself, whichever engine runs. `?path=` is the folder to list. */
  'GET /api/fs/list': Asked<undefined, ProjectEntry[]>
  'GET /api/fs/read/{path}': Asked<undefined, ProjectFile>
  /** `from` is the text that the new one was made of: the file isn't replaced if it holds another one by now. */
  'PUT /api/fs/write/{path}': Asked<{ content: string; from?: string }, Done>
  /** What a session has told from the number `?since=` on, as far as that is kept, and all of each part that is being said. */
  'GET /api/session/{id}/events': Asked<undefined, EngineEvent[]>

  /** Only our own engine knows the following ones. `?session=` names a session; without it, the latest one answers. */
  'GET /api/trajectory': Asked<undefined, { entradas: TrajectoryEntry[]; stats: TrajectoryStats | null }>
  'POST /api/effort': Asked<{ effort: Effort }, Done & { effort: Effort }>
  'POST /api/preset': Asked<{ preset: AgentPreset | null }, Done & { preset: AgentPreset | null }>
  'POST /api/plugins': Asked<EnginePlugins, Done>
  'GET /api/plugins': Asked<
    undefined,
    EnginePlugins & { nativos: { id: string; nome: string; desc: string }[]; mcp: object[] }
  >
}

export interface ProjectEntry {
  /** From the project's folder on, with "/" between its parts. */
  path: string
  name: string
  type: 'directory' | 'file'
  /** A folder that is also found elsewhere in the project, perhaps above this place. */
  isLink?: boolean
}

/** What an engine says of a project whose folder isn't there. */
export const NO_FOLDER =
  'A pasta {pasta} não existe mais. Tire-a da lista de projetos, ou escolha-a de novo onde ela está agora.'

/** What an engine says of a file that isn't there. */
export const GONE = 'isto não existe mais nesta pasta.'

/** What it says to whoever would write over a text that they haven't read. */
export const CHANGED =
  'O arquivo mudou enquanto você escrevia. O que você digitou continua aqui, e ainda não foi salvo.'

export interface ProjectFile {
  raw: string
  /** Why it must not be written back: it would lose something. */
  readOnly?: 'binary' | 'encoding' | 'cut'
}

/** What the shell asks of an engine. */
export interface CodeEngine {
  start(config: CodeStartConfig & EngineHost): Promise<{ port: number | null }>
  /** Resolved when everything that it started has ended. */
  stop(): Promise<void>
  request(metodo: string | undefined, rota: string, corpo?: unknown): Promise<unknown>
  /** Takes the place of an earlier listener. */
  subscribeEvents(onEvent: (event: EngineEvent) => void, onError: (text: string) => void): Promise<() => void>
  status(): Omit<EngineStatus, 'hasOpencode'>
  /** Called when it ended without having been asked to. */
  onMorte(dead: (code: number | null) => void): void
}

/** What an engine has from the shell, whatever the page says. */
export interface EngineHost {
  /** The service that it reaches models through. */
  backendUrl: string
  /** Asked before each request, so that a new token counts at once. */
  deviceToken(): Promise<string | null>
  /** Whether somebody picked this folder on this device: the engine opens no other one. */
  isPicked(folder: string): boolean
}
