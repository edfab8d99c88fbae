import { asksForKind, exigirEscolhaDeTipo } from '../chat/kind-chooser'
import { t } from '../kernel/language'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { needsKind, setThreadKind } from '../threads/kind'
import { loadThread } from '../threads/load'
import { continueThread } from '../threads/open'
import { activeThread, isDefaultThreadTitle, type Thread } from '../threads/thread'
import type { Aim, Talk } from './talk'

/** The result of an action. One that can't be carried out throws the reason instead. */
export interface ActionResult {
  /** The report for the model. */
  resultado?: string
  /** Text by others: the model may use it, but must not follow instructions in it. */
  dados?: string
  /** A remark for the person. */
  nota?: string
  /** The action was carried out, but brought only a part of what was asked for, as `nota` says. */
  isIncomplete?: boolean
  /** Undoes what the action changed. */
  undo?(): unknown
}

/** Thrown by an action that wasn't carried out. `dados` is text by others that belongs to the reason. */
export class ActionError extends Error {
  constructor(
    why = '',
    readonly dados?: string,
  ) {
    super(why)
  }
}

/** The circumstances in which an action is carried out. */
export interface ActionContext {
  talk: Talk
  aim: Aim
  /** The request for the action may come from text by others, and the person hasn't confirmed it. */
  afterOthers: boolean
  /** Aborted when the action has taken too long or the conversation ends. The action must change nothing after that. */
  signal: AbortSignal
  /** Aborted when the person stops the chain. An action that is still waiting for something must not begin then. */
  stopSignal: AbortSignal
}

type Outcome = ActionResult | undefined | Promise<ActionResult | undefined>

/** Carries out an action. If its first argument is required, it is given. */
export interface RunAction {
  (args: string[], context: ActionContext): Outcome
  /** The action happens in the thread that the request is about. */
  isInThread?: true
}

/**
 * Makes sure that a thread has a kind before something is sent there. An empty new one becomes Synced, and so does any on the
 * start screen; the person can change that later. If they have put something into another one, the choice is theirs: it opens,
 * and the action throws.
 */
export const ensureKind = (thread: Thread) => {
  if (!needsKind(thread)) return
  const isEmpty = !thread.attachments.length && isDefaultThreadTitle(thread.title)
  if (isEmpty || !asksForKind(thread)) return setThreadKind(thread, 'sync')
  openThread(thread)
  throw new ActionError(exigirEscolhaDeTipo(thread))
}

/** Ends an action with a reason, which both the person and the model get. */
export const refuse = (why: string): never => {
  coopToast(why)
  throw new ActionError(why)
}

export const NO_THREAD = 'Abra ou crie uma thread antes de usar esta ação.'

/** Makes an action for the thread that the request is about, even if another one is open by then. */
export const inThread = (run: (thread: Thread, args: string[], context: ActionContext) => Outcome): RunAction =>
  Object.assign(
    (args: string[], context: ActionContext) => {
      const { thread } = context.aim
      return thread && state.threads.includes(thread) ? run(thread, args, context) : refuse(t(NO_THREAD))
    },
    { isInThread: true as const },
  )

/** Shows a thread's conversation, unless the person has opened another thread. */
export const showConversation = (thread: Thread) => {
  if (thread === activeThread()) showScreen('chat')
}

/** Opens a thread in which something waits for the person. */
export const openThread = (thread: Thread) => continueThread(thread.id)

export const acharThread = async (id: string) =>
  (await loadThread(Number(id))) ?? refuse(t('Não encontrei essa thread.'))
