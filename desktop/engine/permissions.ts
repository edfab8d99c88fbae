import { isDeepStrictEqual } from 'node:util'
import type { AccessMode, EngineEvent, EnginePermissionRequest, TranslatableText } from '../../common/coding'
import { untilAborted } from '../../common/delay'
import { beginning, fillPlaces } from '../../common/text'
import { newId } from './id'
import { forwardEvent, type Session, sendEvent, turnOf } from './session'

/** The access mode in a request of the page. Anything unknown counts as "workspace". */
export const accessFrom = (mode: unknown) => (mode === 'readonly' || mode === 'full' ? mode : 'workspace')

/** What the agent reads if the person doesn't answer its question. */
export const NO_ANSWER = 'A pessoa preferiu não responder. Prossiga com a sua melhor avaliação.'

/** What the person reads before they allow something. */
export type PermissionCard = { words: TranslatableText; target: string; always?: TranslatableText } & Pick<
  EnginePermissionRequest,
  'given' | 'change'
>

/** Something that an agent wants to do, for which it may have to ask the person. */
export interface Step extends Pick<EnginePermissionRequest, 'action' | 'pattern' | 'source'> {
  /** True if the person is asked even after they said "always". */
  asksAnyway?: boolean
  newCard(): PermissionCard | Promise<PermissionCard>
}

/** The context in which the person is asked something. */
export interface TurnContext {
  session: Session
  /** The current access mode, which may change while the person decides. */
  settings: { acesso: AccessMode }
  /** Aborted when the person stops the agent. */
  signal: AbortSignal
}

/** Asks the person something, and waits as long as it takes, or until the turn is stopped. */
export const askPerson = async (
  { session, signal }: Omit<TurnContext, 'settings'>,
  event: EngineEvent & { data: { id: string } },
  step?: Step,
) => {
  signal.throwIfAborted()
  const { openQuestions } = session
  const { id } = event.data
  const answered = new Promise<unknown>(answer => openQuestions.set(id, { event, answer, step }))
  forwardEvent(session, event)
  return untilAborted(answered, signal).finally(() => openQuestions.delete(id))
}

/** Rejects the open questions about actions that the agent may no longer do at all, not even after a yes. */
export const withdrawQuestions = (session: Session, isStillAllowed: (action: string) => boolean) => {
  for (const [id, { answer, step }] of session.openQuestions) {
    if (!step || isStillAllowed(step.action)) continue
    answer('reject')
    sendEvent(session, 'session.next.permission.withdrawn', { id })
  }
}

/** Tells the page what the agent may do from now on without asking. */
const sendAllowed = (session: Session) =>
  sendEvent(session, 'session.next.permission.kept', { always: [...session.allowed.values()] })

/** An "always" also answers the open questions about the same pattern. */
const answerSamePattern = (session: Session, pattern: string) => {
  for (const [id, { answer, step }] of session.openQuestions) {
    if (step?.pattern !== pattern || step.asksAnyway) continue
    answer('once')
    sendEvent(session, 'session.next.permission.covered', { id })
  }
}

/** Revokes every "always" of the session. */
export const revokeAllowed = (session: Session) => {
  if (!session.allowed.size) return
  session.allowed.clear()
  sendAllowed(session)
}

/**
 * Whether the agent may take a step. Asks the person unless the access mode or an "always" allows it. Files may change while the
 * person decides, so a "once" only counts for what was `shown`; otherwise the person is asked again.
 */
export const isAllowed = async (step: Step, context: TurnContext, shown?: PermissionCard): Promise<boolean> => {
  const { session, settings } = context
  const { asksAnyway, newCard, ...fields } = step
  const isAlwaysAllowed = session.allowed.has(step.pattern)
  if (settings.acesso === 'full' || (isAlwaysAllowed && !asksAnyway)) return true
  const card = await newCard()
  if (isDeepStrictEqual(card, shown)) return true
  const { words, target, always, ...details } = card
  const data = {
    ...fields,
    ...details,
    id: newId('perm'),
    ...turnOf(session),
    words,
    always: isAlwaysAllowed ? undefined : always,
    title: fillPlaces(words.text, words.values),
    resources: target ? [beginning(target, 200)] : [],
  }
  const reply = await askPerson(context, { type: 'session.next.permission.asked', data }, step)
  if (reply === 'always' && always) {
    session.allowed.set(step.pattern, step.source === 'mcp' ? { ...always, pattern: step.pattern } : always)
    sendAllowed(session)
    answerSamePattern(session, step.pattern)
  }
  return reply === 'always' || (reply === 'once' && isAllowed(step, context, card))
}
