import type { EngineError, EnginePermissionRequest, EngineQuestion } from '../../common/coding'

/** What the person reads of a prompt, and what the agent gets. */
export interface Prompt {
  shown: string
  sent: string
  /** It interrupted the agent. */
  steers?: true
}

interface Asked {
  tipo: 'pedido'
  texto: string
  /** Absent once the engine has it. */
  prompt?: Prompt
}

/** A tool at work: what the agent does, in a verb, and to what. */
export interface ToolLine {
  tipo: 'ferramenta'
  callId: string
  estado: 'rodando' | 'feito' | 'falhou'
  acao: string
  /** Its file within the project, its command, or what it looks for. */
  alvo: string
  /** The file to show when it is done; null where the target is none. */
  arquivo: string | null
  /** It changes that file. */
  escreve: boolean
  /** What a command ended with that failed. */
  codigo?: number
  /** Why it failed otherwise. */
  erro?: EngineError
}

/** The agent waits until somebody allows or refuses something. */
export interface PermissionCard {
  tipo: 'permissao'
  pedido: EnginePermissionRequest
  /** What was answered; absent while it is open. `acesso`: the person has since taken that from the agent altogether. */
  respondida?: 'once' | 'always' | 'reject' | 'auto' | 'acesso'
  /** Its turn ended before anybody answered. */
  expirou?: true
}

/** The agent waits for an answer. */
export interface QuestionCard {
  tipo: 'pergunta'
  pedido: EngineQuestion
  /** The answers that are chosen so far, a list for each question. */
  escolhas: string[][]
  /** What the person writes in the place of the answers that are offered. */
  escritas: string[]
  /** Absent while it is open; empty when the person left the decision to the agent. */
  respondida?: string
  expirou?: true
}

/** A piece of speech or reasoning. No two pieces of a project have the same key. */
export interface Speech {
  tipo: 'fala' | 'pensamento'
  textID: string
  content: string
  /** It still grows. */
  isStreaming: boolean
}

/** The program's own words in a conversation. They are translated when they are drawn. */
export interface Notice {
  tipo: 'erro' | 'aviso'
  texto: string
  /** What fills the places of the text. */
  valores?: Record<string, string | number>
  /** Tells a failure of a colleague's agent from another one that says the same. */
  id?: string
  /** Why something failed: it stands at `{motivo}`, or below a text without that place. */
  motivo?: EngineError
  /** It is about something that the person did beside the agent, and says nothing of its turn. */
  isAside?: true
}

/**
 * What stands in a project's conversation: plain data, which the device keeps. Entries are changed in place, field by field,
 * and each object is drawn in its own place.
 */
export type CodeMessage = Asked | Notice | Speech | ToolLine | PermissionCard | QuestionCard

export const isCard = (message: CodeMessage) => 'pedido' in message

/** Whether the agent still waits for an answer to it. */
export const isOpen = (message: CodeMessage): message is (PermissionCard | QuestionCard) & { respondida?: undefined } =>
  isCard(message) && message.respondida === undefined && !message.expirou
