import { isDeepStrictEqual } from 'node:util'
import type { AccessMode, EngineEvent, EnginePermissionRequest, Words } from '../../common/coding'
import { orStopped } from '../../common/pause'
import { beginning, filled } from '../../common/text'
import { newId } from './id'
import { pass, type Session, tell, turnOf } from './session'

/** The access mode in a request of the page. Anything unknown counts as "workspace". */
export const accessFrom = (mode: unknown) => (mode === 'readonly' || mode === 'full' ? mode : 'workspace')

/** What the agent reads if the person doesn't answer its question. */
export const LEFT_TO_IT = 'A pessoa preferiu não responder. Prossiga com a sua melhor avaliação.'

/** What the person reads before they allow something. */
export type Asking = { words: Words; target: string; always?: Words } & Pick<
  EnginePermissionRequest,
  'given' | 'change'
>

/** Something that an agent wants to do, for which it may have to ask the person. */
export interface Step extends Pick<EnginePermissionRequest, 'action' | 'pattern' | 'source'> {
  /** True if the person is asked even after they said "always". */
  isBeyond?: boolean
  ask(): Asking | Promise<Asking>
}

/** The context in which the person is asked something. */
export interface Moment {
  session: Session
  /** The current access mode, which may change while the person decides. */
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

/** Rejects the open questions about actions for which `isLeft` returns false: the agent may no longer do these at all. */
export const withdraw = (session: Session, isLeft: (action: string) => boolean) => {
  for (const [id, { answer, step }] of session.waiting) {
    if (!step || isLeft(step.action)) continue
    answer('reject')
    tell(session, 'session.next.permission.withdrawn', { id })
  }
}

/** Tells the page what the agent may do from now on without asking. */
const tellAllowed = (session: Session) =>
  tell(session, 'session.next.permission.kept', { always: [...session.allowed.values()] })

/** An "always" also answers the open questions about the same pattern. */
const answerCovered = (session: Session, pattern: string) => {
  for (const [id, { answer, step }] of session.waiting) {
    if (step?.pattern !== pattern || step.isBeyond) continue
    answer('once')
    tell(session, 'session.next.permission.covered', { id })
  }
}

/** Revokes every "always" of the session. */
export const askAgain = (session: Session) => {
  if (!session.allowed.size) return
  session.allowed.clear()
  tellAllowed(session)
}

/**
 * Whether the agent may take a step. Asks the person unless the access mode or an "always" allows it. Files may change while the
 * person decides, so a yes only counts for what was `shown`; otherwise the person is asked again.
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
