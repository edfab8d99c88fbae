import {
  type TaskBoard,
  type TaskMeta,
  type TaskPerson,
  type TaskProvider,
  taskMembers,
  taskMeta,
} from '../../common/tasks'
import { ask } from '../account/ask'
import { announce } from '../kernel/announce'
import { keep, kept } from '../kernel/kept'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { ownState } from '../kernel/state'
import { folderById } from '../threads/folder'
import type { Thread } from '../threads/thread'
import { taskAppById } from './apps'
import type { TaskDraft } from './draft'
import { type Motivo, personNamed, taskPickBoard } from './matching'

/** The one task that is being made ready. Its card shows it, in whatever thread it stands. */
export interface TaskFlow extends TaskDraft {
  thread: Thread
  /** The card's message, by its `mid`: a newer copy of the thread may come meanwhile. */
  mid: string
  app: TaskProvider
  /** The tools that the person can choose. */
  connected: TaskProvider[]
  meta: TaskMeta
  board: TaskBoard
  /** Why this board; nothing once the person chose. */
  motivo?: Motivo
  listId: string
  /** Nothing until the board's people are there. */
  members?: TaskPerson[]
  /** Ends when they are, and the one who is meant is chosen. */
  finding?: Promise<void>
  memberId: string
  isEditing?: boolean
  busy?: 'create' | 'app'
  /** What went wrong, or what is being done. */
  said?: string
  /** Its creation was asked for, and nobody knows what became of that. */
  mayExist?: boolean
}

/** The one that is being made ready now. */
export const making = ownState('task', () => ({ flow: null as TaskFlow | null }))

/* What was used last, on this device. */
export const LAST_APP = 'velmora-task-lastapp'
const LAST_BOARD = 'velmora-task-lastboard'
const lastList = ({ id }: TaskBoard) => `velmora-task-lastlist-${id}`

export const rememberChoices = ({ app, board, listId }: TaskFlow) => {
  keep(LAST_APP, app)
  keep(LAST_BOARD, board.id)
  keep(lastList(board), listId)
}

const choose = (flow: TaskFlow, board: TaskBoard) => {
  const last = kept(lastList(board))
  flow.board = board
  flow.listId = (board.lists.find(({ id }) => id === last) ?? board.lists[0])?.id ?? ''
  flow.finding = loadMembers(flow)
}

/** Finds out who works on the chosen board, and who of them is meant. */
const loadMembers = async (flow: TaskFlow) => {
  const { app, board, meta, wantedName } = flow
  flow.members = undefined
  flow.memberId = ''
  // Without them, the task is made for nobody.
  const members = await ask(taskMembers, { provider: app, boardId: board.id }).then(
    found => found.members,
    () => [],
  )
  if (flow.board !== board) return
  flow.members = members
  // Whoever is meant but isn't there has nobody else in their place.
  const person = wantedName ? personNamed(members, wantedName) : members.find(({ id }) => id === meta.me.id)
  flow.memberId = person?.id ?? ''
  redraw()
}

type Beginning = Pick<TaskFlow, 'thread' | 'mid' | 'app' | 'connected' | 'meta' | 'isEditing'> & TaskDraft

/** Begins with everything chosen. A task that was being made ready before can't be made any more. */
export const beginFlow = (beginning: Beginning) => {
  const { thread, meta } = beginning
  const found = taskPickBoard(meta, { folder: folderById(thread.folder)?.name, last: kept(LAST_BOARD) })
  const flow: TaskFlow = { ...beginning, ...found, listId: '', memberId: '' }
  making.flow = flow
  choose(flow, flow.board)
}

export const taskBoardChanged = (flow: TaskFlow, id: string) => {
  flow.motivo = undefined
  choose(flow, flow.meta.boards.find(board => board.id === id)!)
  redraw()
}

/** Takes the task to another tool. What the person has written stays. */
export const taskAppSwitch = async (flow: TaskFlow, app: TaskProvider) => {
  flow.busy = 'app'
  flow.said = t('Carregando {app}...', { app: taskAppById(app).name })
  redraw()
  try {
    const meta = await ask(taskMeta, { provider: app })
    if (!meta.boards.length) throw failure('Essa conta não tem quadros/projetos abertos.')
    if (making.flow !== flow) return
    const { thread, mid, connected, title, desc, due, wantedName } = flow
    beginFlow({ thread, mid, app, connected, meta, title, desc, due, wantedName, isEditing: true })
  } catch (error) {
    flow.busy = undefined
    flow.said = (error as Error).message
    announce(flow.said)
  }
  redraw()
}
