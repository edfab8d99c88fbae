import type { EngineError, EnginePermissionRequest, EngineQuestion } from '../../common/coding'

/** A prompt: the text that the person sees (`shown`), and the one that the agent gets (`sent`). */
export interface Prompt {
  shown: string
  sent: string
  /** Set on a prompt that interrupts the agent, and so is sent before the rest of the queue. */
  steers?: true
}

interface PromptMessage {
  tipo: 'pedido'
  texto: string
  /** Absent once the engine has accepted the prompt. */
  prompt?: Prompt
}

/** A tool call, shown as a verb (`acao`) and what it is applied to (`alvo`). */
export interface ToolLine {
  tipo: 'ferramenta'
  callId: string
  estado: 'rodando' | 'feito' | 'falhou'
  acao: string
  /** A path in the project, a command, or a search term. */
  alvo: string
  /** The file to open once the call has succeeded; null for none. */
  arquivo: string | null
  /** Whether the tool changes that file. */
  escreve: boolean
  /** The exit code of a command that failed. */
  codigo?: number
  /** Why the tool itself failed. */
  erro?: EngineError
}

/** A permission that the agent asks for, and waits for. */
export interface PermissionCard {
  tipo: 'permissao'
  pedido: EnginePermissionRequest
  /** The answer; absent while the card is open. `auto`: the tool is trusted. `acesso`: refused because the access was reduced. */
  respondida?: 'once' | 'always' | 'reject' | 'auto' | 'acesso'
  /** The turn ended before anybody answered. */
  expirou?: true
}

/** Questions that the agent asks, and waits for. */
export interface QuestionCard {
  tipo: 'pergunta'
  pedido: EngineQuestion
  /** The answers chosen so far, a list for each question. */
  escolhas: string[][]
  /** For each question, an answer in the person's own words instead of the offered ones. */
  escritas: string[]
  /** Absent while the card is open; empty if the person let the agent decide. */
  respondida?: string
  expirou?: true
}

/** A part of an answer (`fala`) or of the reasoning behind it (`pensamento`). */
export interface Speech {
  tipo: 'fala' | 'pensamento'
  /** The id of the engine's message and that of the part in it: together they are unique across all sessions. */
  textID: string
  content: string
  /** Whether more text is still to come. */
  isStreaming: boolean
}

/** A message of the program itself, translated when it is drawn. */
export interface Notice {
  tipo: 'erro' | 'aviso'
  texto: string
  /** Values for the `{places}` in the text. */
  valores?: Record<string, string | number>
  /** Identifies an error of a colleague's agent, which may be received twice. */
  id?: string
  /** The cause of a failure. It fills `{motivo}`, or stands below a text without that place. */
  motivo?: EngineError
  /** The notice says nothing about the agent's turn, but about something else that the person did, such as saving a file. */
  isAside?: true
}

/**
 * An entry of a project's conversation: plain data, since the device stores it as JSON. Change its fields in place: the list on
 * the screen recognises an entry by its object.
 */
export type CodeMessage = PromptMessage | Notice | Speech | ToolLine | PermissionCard | QuestionCard

export const isCard = (message: CodeMessage) => 'pedido' in message

/** Whether a message is a card that the person has yet to answer. */
export const isOpen = (message: CodeMessage): message is (PermissionCard | QuestionCard) & { respondida?: undefined } =>
  isCard(message) && message.respondida === undefined && !message.expirou
