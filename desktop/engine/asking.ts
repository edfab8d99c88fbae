import { isDeepStrictEqual } from 'node:util'
import type { AccessMode, EngineEvent, EnginePermissionRequest, Words } from '../../common/coding'
import { orStopped } from '../../common/pause'
import { beginning, filled } from '../../common/text'
import { newId } from './id'
import { pass, type Session, tell, turnOf } from './session'

/** The access that a page asks for. */
export const accessFrom = (mode: unknown) => (mode === 'readonly' || mode === 'full' ? mode : 'workspace')

/** What an agent hears whose question the person has left to it. */
export const LEFT_TO_IT = 'A pessoa preferiu não responder. Prossiga com a sua melhor avaliação.'

/** What a person decides about, as `EnginePermissionRequest` has it. */
export type Asking = { words: Words; target: string; always?: Words } & Pick<
  EnginePermissionRequest,
  'given' | 'change'
>

/** Something that an agent wants to do, and asks for first. */
export interface Step extends Pick<EnginePermissionRequest, 'action' | 'pattern' | 'source'> {
  /** It goes further than what "always" was said to. */
  isBeyond?: boolean
  ask(): Asking | Promise<Asking>
}

/** What a question belongs to. */
export interface Moment {
  session: Session
  /** The access that holds now: it may change while the person thinks. */
  settings: { acesso: AccessMode }
  /** Aborted when the person stops the agent. */
  signal: AbortSignal
}

/** Asks the person something, and waits as long as it takes, or until the turn is stopped. */
export const waitForPerson = async (
  { session, signal }: Omit<Moment, 'settings'>,
  event: EngineEvent & { data: { id: string } },
  step?: Step,
) => {
  signal.throwIfAborted()
  const { waiting } = session
  const { id } = event.data
  const answered = new Promise<unknown>(answer => waiting.set(id, { event, answer, step }))
  pass(session, event)
  return orStopped(answered, signal).finally(() => waiting.delete(id))
}

/** Takes back the questions about what the agent may no longer do at all: nobody can allow that now. */
export const withdraw = (session: Session, isLeft: (action: string) => boolean) => {
  for (const [id, { answer, step }] of session.waiting) {
    if (!step || isLeft(step.action)) continue
    answer('reject')
    tell(session, 'session.next.permission.withdrawn', { id })
  }
}

/** Tells the page what the agent does unasked from now on. */
const tellAllowed = (session: Session) =>
  tell(session, 'session.next.permission.kept', { always: [...session.allowed.values()] })

/** What an agent asks for side by side, one "always" answers. */
const answerCovered = (session: Session, pattern: string) => {
  for (const [id, { answer, step }] of session.waiting) {
    if (step?.pattern !== pattern || step.isBeyond) continue
    answer('once')
    tell(session, 'session.next.permission.covered', { id })
  }
}

/** Takes back every "always". */
export const askAgain = (session: Session) => {
  if (!session.allowed.size) return
  session.allowed.clear()
  tellAllowed(session)
}

/**
 * Asks the person where they want to be asked. Files may change while they think: what they allowed is what they were `shown`,
 * and anything else is a question of its own.
 */
export const isAllowed = async (step: Step, moment: Moment, shown?: Asking): Promise<boolean> => {
  const { session, settings } = moment
  const { isBeyond, ask, ...told } = step
  const isKept = session.allowed.has(step.pattern)
  if (settings.acesso === 'full' || (isKept && !isBeyond)) return true
  const asking = await ask()
  if (isDeepStrictEqual(asking, shown)) return true
  const { words, target, always, ...rest } = asking
  const data = {
    ...told,
    ...rest,
    id: newId('perm'),
    ...turnOf(session),
    words,
    always: isKept ? undefined : always,
    title: filled(words.text, words.values),
    resources: target ? [beginning(target, 200)] : [],
  }
  const reply = await waitForPerson(moment, { type: 'session.next.permission.asked', data }, step)
  if (reply === 'always' && always) {
    session.allowed.set(step.pattern, step.source === 'mcp' ? { ...always, pattern: step.pattern } : always)
    tellAllowed(session)
    answerCovered(session, step.pattern)
  }
  return reply === 'always' || (reply === 'once' && isAllowed(step, moment, asking))
}
