import { asksForKind, exigirEscolhaDeTipo } from '../chat/kind-chooser'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { needsKind, setThreadKind } from '../threads/kind'
import { bringThread } from '../threads/load'
import { continueThread } from '../threads/open'
import { activeThread, isDefaultThreadTitle, type Thread } from '../threads/thread'
import type { Aim, Talk } from './talk'

/** What came of an action. One that can't be done throws instead, and says why. */
export interface Result {
  /** What the model hears of it. */
  resultado?: string
  /** What others wrote, which the model may use and nobody instructs it with. */
  dados?: string
  /** What else people should know of it. */
  nota?: string
  /** Takes back what the action changed. */
  undo?(): unknown
}

/** An action that wasn't done, with what others said of it. */
export class NotDone extends Error {
  constructor(
    why = '',
    readonly dados?: string,
  ) {
    super(why)
  }
}

/** What an action is carried out for. */
export interface At {
  talk: Talk
  aim: Aim
  /** Words of others may have asked for it, and the person hasn't clicked it. */
  afterOthers: boolean
  /** Ends the action: its time is over, or its conversation. It changes nothing from then on. */
  signal: AbortSignal
  /** Ends what has yet to begin: the person stops the chain. */
  waiting: AbortSignal
}

type Outcome = Result | undefined | Promise<Result | undefined>

/** Carries out an action with its arguments. What it can't do without is there. */
export interface Run {
  (args: string[], at: At): Outcome
  /** It happens in the thread that the request is about. */
  isInThread?: true
}

/**
 * A new thread asks first what kind it is, and nothing of it leaves the device before. Whatever sends something there settles
 * that, and the person can change it afterwards. Where they have put something into it, only they do.
 */
export const settleKind = (thread: Thread) => {
  if (!needsKind(thread)) return
  const isEmpty = !thread.attachments.length && isDefaultThreadTitle(thread.title)
  if (isEmpty || !asksForKind(thread)) return setThreadKind(thread, 'sync')
  bring(thread)
  throw new NotDone(exigirEscolhaDeTipo(thread))
}

/** Nothing is done, and the person reads why, as the model does. */
export const refuse = (why: string): never => {
  coopToast(why)
  throw new NotDone(why)
}

export const NO_THREAD = 'Abra ou crie uma thread antes de usar esta ação.'

/** For an action in the thread that the request is about, whatever the person looks at by then. */
export const inThread = (run: (thread: Thread, args: string[], at: At) => Outcome): Run =>
  Object.assign(
    (args: string[], at: At) => {
      const { thread } = at.aim
      return thread && state.threads.includes(thread) ? run(thread, args, at) : refuse(t(NO_THREAD))
    },
    { isInThread: true as const },
  )

/** The person sees what happens in a thread, unless they went on to another one. */
export const follow = (thread: Thread) => {
  if (thread === activeThread()) showScreen('chat')
}

/** Brings the person to a thread, where something waits for them. */
export const bring = (thread: Thread) => continueThread(thread.id)

export const acharThread = async (id: string) =>
  (await bringThread(Number(id))) ?? refuse(t('Não encontrei essa thread.'))
