import type { AlwaysPermission } from '../../common/coding'
import type { ChangedFile } from '../../common/desktop'
import type { MessageList } from '../chat/message-lists'
import type { IconName } from '../kernel/icon'
import { accountState, state } from '../kernel/state'
import { type CodeMessage, isOpen, type Prompt } from './message'

/**
 * Where a project's turn stands: `preparing` until the engine has accepted the prompt, `stopping` from Stop until the engine is
 * free. The next turn begins only from `idle`.
 */
type Phase = 'idle' | 'preparing' | 'running' | 'stopping'

/** A tab of the viewer, the column beside the conversation. */
export interface CodeViewerTab {
  /** Unique in its project. */
  id: string
  icon: IconName
  /** Already translated. */
  label: string
  title?: string
  /** Drawn after the label, such as a count. */
  badge?(): unknown
  /** The bar above the view, with the tab's name and its buttons. */
  head(): unknown
  view(): unknown
  /** Returns whether the tab may close, after asking the person if need be. A tab without this always stays. */
  close?(): boolean | Promise<boolean>
}

/** Everything about an open folder: its session with an agent, the conversation, and what the person has yet to send. */
export interface CodeProjectState {
  /** The folder's absolute path. No two open projects share one. */
  pasta: string
  /** The engine's id for the session. Null before the session begins and after the engine has ended; the conversation stays. */
  sessionId: string | null
  /** What the person is typing. */
  texto: string
  /** Unsent texts that were put aside because the prompt box held another one. */
  rascunhos: string[]
  status: CodeStatus
  mensagens: CodeMessage[]
  /** The view of the messages; absent until the first drawing. */
  lista?: MessageList<CodeMessage>
  phase: Phase
  /** The engine's number for the latest turn, and for the latest turn that has ended. */
  turno: number
  ended: number
  /** The number of the next event that the page expects from the session. */
  heard: number
  /** Prompts that wait for the end of the turn, the next one first. */
  fila: Prompt[]
  /** What the agent may do without asking in this session, because the person answered "always". */
  sempre: AlwaysPermission[]
  /** How often the model's API has refused in this turn. */
  retentativas: number
  /** When the latest turn began (`Date.now()`); 0 before the first. */
  turnoInicio: number
  /** When the engine last showed progress (`Date.now()`). */
  ultimoEvento: number
  modeloId: string | null
  /** A model that the engine refused during a turn: it is requested again when the turn ends. */
  modeloPedido: string | null
  /**
   * The opened tabs of the viewer, and the id of the selected tab: empty if there has been none, and null while the person keeps
   * the viewer closed.
   */
  abas: CodeViewerTab[]
  abaAtiva: string | null
  /** The files changed since the last commit; null without git or a repository. */
  gitArquivos: ChangedFile[] | null
  /** Only on a colleague's project that is watched here: suggests a prompt, which the colleague may send to their agent. */
  suggestToHost?: (text: string) => unknown
}

/** What a project's status line shows. */
export interface CodeStatus {
  /** Translates when it is called, so that the text follows a change of language. */
  text: () => string
  tone?: 'ok' | 'espera' | 'erro' | 'aviso' | 'carregando'
  /** The project's folder was moved, renamed or deleted: the person has to choose it again. */
  isFolderGone?: boolean
}

declare module '../kernel/state' {
  interface State {
    /** The open projects by their folder, in the order in which they were opened. */
    codeProjetos: Map<string, CodeProjectState>
    /** The folder of the selected project; empty for none. */
    codePasta: string
    /** A colleague's project that is watched in place of the selected one. */
    codeAssistido: CodeProjectState | null
  }
}
accountState(() => ({ codeProjetos: new Map(), codePasta: '', codeAssistido: null }))

export const newProject = (pasta: string): CodeProjectState => ({
  pasta,
  sessionId: null,
  texto: '',
  rascunhos: [],
  status: { text: () => '' },
  mensagens: [],
  phase: 'idle',
  turno: 0,
  ended: 0,
  heard: 0,
  fila: [],
  sempre: [],
  retentativas: 0,
  turnoInicio: 0,
  ultimoEvento: 0,
  modeloId: null,
  modeloPedido: null,
  abas: [],
  abaAtiva: '',
  gitArquivos: null,
})

/** The project on the coding screen, which may be a colleague's. */
export const activeProject = () => state.codeAssistido ?? state.codeProjetos.get(state.codePasta)

export const projectOf = (sessionId?: string) =>
  [...state.codeProjetos.values()].find(project => project.sessionId === sessionId)

/** Returns an unsent text to the prompt box, or keeps it as a draft if the box holds another one. */
export const returnToPrompt = (project: CodeProjectState, text = '') => {
  if (!text.trim()) return
  if (project.texto.trim()) project.rascunhos.push(text)
  else project.texto = text
}

export const isBusy = ({ phase }: CodeProjectState) => phase !== 'idle'

/** Whether any agent works. While one does, nothing may restart the engine: that would end its work. */
export const codeHaTrabalhoEmVoo = () => [...state.codeProjetos.values()].some(isBusy)

/** Whether the agent waits for a permission or an answer. */
export const waitsForPerson = ({ mensagens }: CodeProjectState) => mensagens.some(isOpen)
