import type { Kept } from '../../common/coding'
import type { ChangedFile } from '../../common/desktop'
import type { List } from '../chat/shown'
import type { IconName } from '../kernel/icon'
import { accountState, state } from '../kernel/state'
import { type CodeMessage, isOpen, type Prompt } from './message'

/**
 * Where a project's turn stands. A prompt is being prepared until the engine has taken it, and a stopped turn goes on until
 * the engine is free: only then may the next one begin.
 */
type Phase = 'idle' | 'preparing' | 'running' | 'stopping'

/** One thing of a project to look at, beside its conversation. */
export interface CodeViewerTab {
  /** Unique in its project. */
  id: string
  icon: IconName
  /** Already translated. */
  label: string
  title?: string
  /** Stands behind the label: a number. */
  badge?(): unknown
  /** What stands above the view: whose it is, and what can be done with it. */
  head(): unknown
  view(): unknown
  /** Whether it may go: the person may be asked. One without this always stays. */
  close?(): boolean | Promise<boolean>
}

/** One open folder, with its session and its conversation. Nothing of it stands anywhere else. */
export interface CodeProjectState {
  /** Absolute, and unique among the open ones. */
  pasta: string
  /** Null until the engine is ready for a prompt, and after it has ended. The conversation stays. */
  sessionId: string | null
  /** What the person is typing. */
  texto: string
  /** Texts of theirs that another one took the place of, or that nobody waits for any more. Each stands by itself. */
  rascunhos: string[]
  status: CodeStatus
  mensagens: CodeMessage[]
  /** Where they are shown. */
  lista?: List<CodeMessage>
  phase: Phase
  /** The number that the engine gave to the latest turn, and that of the latest one which has ended. */
  turno: number
  ended: number
  /** The number of the next event of its session. */
  heard: number
  /** What waits for the end of the turn, in its order. */
  fila: Prompt[]
  /** What its agent does unasked in this session, since the person said "always". */
  sempre: Kept[]
  /** How often the model's API has refused in this turn. */
  retentativas: number
  /** In ms; 0 before the first turn. */
  turnoInicio: number
  /** The engine's latest sign of progress, in ms. */
  ultimoEvento: number
  modeloId: string | null
  /** The one that the engine gets as soon as the turn has ended: it refused it before. */
  modeloPedido: string | null
  /**
   * What is open in the viewer, and the id of the tab that shows there: empty before there was any, and null while the person
   * keeps the viewer closed.
   */
  abas: CodeViewerTab[]
  abaAtiva: string | null
  /** Null where the folder has no changes to tell of: no git, or no repository. */
  gitArquivos: ChangedFile[] | null
  /** Only on a colleague's project, which is watched from here: takes what is typed, for them to decide on. */
  suggest?: (text: string) => unknown
}

/** The latest word about a project: each one takes the place of the one before. */
export interface CodeStatus {
  /** In the language that the person reads now. */
  text: () => string
  tone?: 'ok' | 'espera' | 'erro' | 'aviso' | 'carregando'
  /** Nothing can begin there: the folder has another name or place by now, or none. */
  isGone?: boolean
}

declare module '../kernel/state' {
  interface State {
    /** The open projects by their folder, in the order in which they were opened. */
    codeProjetos: Map<string, CodeProjectState>
    /** The folder of the one that shows; empty for none. */
    codePasta: string
    /** A colleague's project, which shows in the place of the own ones. */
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

/** The project that shows. */
export const activeProject = () => state.codeAssistido ?? state.codeProjetos.get(state.codePasta)

export const projectOf = (sessionId?: string) =>
  [...state.codeProjetos.values()].find(project => project.sessionId === sessionId)

/** Gives the person back what they wrote: where they write, or beside what they are writing there. */
export const giveBack = (project: CodeProjectState, text = '') => {
  if (!text.trim()) return
  if (project.texto.trim()) project.rascunhos.push(text)
  else project.texto = text
}

export const isBusy = ({ phase }: CodeProjectState) => phase !== 'idle'

/** Whether any project works. What would restart the engine waits for it, since only the person ends work. */
export const codeHaTrabalhoEmVoo = () => [...state.codeProjetos.values()].some(isBusy)

/** Whether the agent waits for the person. */
export const waitsForPerson = ({ mensagens }: CodeProjectState) => mensagens.some(isOpen)
