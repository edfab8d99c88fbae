import {
  type TaskBoard,
  type TaskMeta,
  type TaskPerson,
  type TaskProvider,
  taskMembers,
  taskMeta,
} from '../../common/tasks'
import { callService } from '../account/call-service'
import { announce } from '../kernel/announce'
import { t, translatedError } from '../kernel/language'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { folderById } from '../threads/folder'
import type { Thread } from '../threads/thread'
import { taskAppById } from './apps'
import type { TaskDraft } from './draft'
import { type Motivo, personNamed, taskPickBoard } from './matching'

/** The task that the person is reviewing. There is one at a time, which shows as a card in its thread. */
export interface TaskFlow extends TaskDraft {
  thread: Thread
  /** The `mid` of the card's message. Sync may replace the message itself. */
  mid: string
  app: TaskProvider
  /** The tools that the person can choose. */
  connected: TaskProvider[]
  meta: TaskMeta
  board: TaskBoard
  /** Why this board was suggested. Absent once the person has chosen one. */
  motivo?: Motivo
  listId: string
  /** The people on the board. Absent until they are loaded. */
  members?: TaskPerson[]
  /** Resolves when the members are loaded and the assignee is chosen. */
  assigneeSearch?: Promise<void>
  memberId: string
  isEditing?: boolean
  busy?: 'create' | 'app'
  /** The line below the task: an error, or what is going on. */
  statusText?: string
  /** Set after an attempt to create the task that may have worked without a response. */
  mayExist?: boolean
}

/** The task under review, if there is one. */
export const currentTask = ownState('task', () => ({ flow: null as TaskFlow | null }))

/** The task under review, if the person still has its card. */
export const taskUnderReview = () => {
  const { flow } = currentTask
  const hasCard = flow?.thread.messages.some(({ mid, inactive }) => mid === flow.mid && !inactive)
  return hasCard && state.threads.includes(flow!.thread) ? flow : null
}

/* The keys in local storage for what was used last on this device. */
export const LAST_APP_KEY = 'velmora-task-lastapp'
const LAST_BOARD_KEY = 'velmora-task-lastboard'
const lastListKey = ({ id }: TaskBoard) => `velmora-task-lastlist-${id}`

export const rememberChoices = ({ app, board, listId }: TaskFlow) => {
  writeLocal(LAST_APP_KEY, app)
  writeLocal(LAST_BOARD_KEY, board.id)
  writeLocal(lastListKey(board), listId)
}

const chooseBoard = (flow: TaskFlow, board: TaskBoard) => {
  const last = readLocal(lastListKey(board))
  flow.board = board
  flow.listId = (board.lists.find(({ id }) => id === last) ?? board.lists[0])?.id ?? ''
  flow.assigneeSearch = loadMembers(flow)
}

/** Loads the people on the chosen board, and chooses the assignee among them. */
const loadMembers = async (flow: TaskFlow) => {
  const { app, board, meta, wantedName } = flow
  flow.members = undefined
  flow.memberId = ''
  // If they can't be loaded, the task gets no assignee.
  const members = await callService(taskMembers, { provider: app, source: meta.source, boardId: board.id }).then(
    found => found.members,
    () => [],
  )
  if (flow.board !== board) return
  flow.members = members
  // If the wanted person isn't on the board, nobody else is chosen.
  const person = wantedName ? personNamed(members, wantedName) : members.find(({ id }) => id === meta.me.id)
  flow.memberId = person?.id ?? ''
  redraw()
}

type Beginning = Pick<TaskFlow, 'thread' | 'mid' | 'app' | 'connected' | 'meta' | 'isEditing'> & TaskDraft

/** Begins the review of a task, with a board chosen for it. A task that was under review before can't be created any more. */
export const beginFlow = (beginning: Beginning) => {
  const { thread, meta } = beginning
  const suggestion = taskPickBoard(meta, { folder: folderById(thread.folder)?.name, last: readLocal(LAST_BOARD_KEY) })
  const flow: TaskFlow = { ...beginning, ...suggestion, listId: '', memberId: '' }
  currentTask.flow = flow
  chooseBoard(flow, flow.board)
}

export const taskBoardChanged = (flow: TaskFlow, id: string) => {
  flow.motivo = undefined
  chooseBoard(flow, flow.meta.boards.find(board => board.id === id)!)
  redraw()
}

/** Changes the tool for the task. The texts stay. */
export const taskAppSwitch = async (flow: TaskFlow, app: TaskProvider) => {
  flow.busy = 'app'
  flow.statusText = t('Carregando {app}...', { app: taskAppById(app).name })
  redraw()
  try {
    const meta = await callService(taskMeta, { provider: app })
    if (!meta.boards.length) throw translatedError('Essa conta não tem quadros/projetos abertos.')
    if (currentTask.flow !== flow) return
    const { thread, mid, connected, title, desc, due, wantedName } = flow
    beginFlow({ thread, mid, app, connected, meta, title, desc, due, wantedName, isEditing: true })
  } catch (error) {
    flow.busy = undefined
    flow.statusText = (error as Error).message
    announce(flow.statusText)
  }
  redraw()
}
