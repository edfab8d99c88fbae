import { type KnowledgeBase, type KnowledgeStatus, knowledgeStatus } from '../../common/knowledge'
import { ask } from '../account/ask'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { providerFor } from '../threads/kind'
import { isVault, type Thread } from '../threads/thread'
import { deviceStatus } from './device-graph'

/** Where knowledge is stored: in a base of the service, or in a thread's graph on this device. */
export type Base = KnowledgeBase | { scope: 'device'; threadId: number }

/** What this page knows of a base. */
interface Known {
  status?: KnowledgeStatus
  /** The keys of its documents. */
  keys?: Set<string>
  /** Why the last request failed. */
  failure?: string
  /** The latest request while it runs. Responses to earlier ones are ignored. */
  asked?: Promise<KnowledgeStatus>
}

const own = ownState('knownBases', () => ({ all: {} as Record<string, Known> }))

/** The id of a thread's knowledge, the same on every device: the one that the thread was created with. */
export const knowledgeId = ({ bornId, id }: Thread) => bornId ?? id

/**
 * Whether a thread's knowledge stays on this device: always for a Vault thread, and where the person's own model server answers
 * because the account has no other API. Without a thread, whether this is so for new ones.
 */
export const staysHere = (thread?: Thread) =>
  isVault(thread) || (state.providersRegistroCarregado && providerFor(thread)?.provider === 'local')

/** The base of the thread alone. */
export const ownBase = (thread: Thread): Base => ({
  scope: staysHere(thread) ? 'device' : 'thread',
  threadId: knowledgeId(thread),
})

const nameOf = (base: Base) => (base.scope === 'project' ? base.projectId : `${base.scope} ${base.threadId}`)

/** Loads what a base holds, and resolves to whether that worked. What was loaded before stays in sight meanwhile. */
export const loadBase = async (base: Base) => {
  const known = (own.all[nameOf(base)] ??= {})
  const asked = base.scope === 'device' ? deviceStatus(base.threadId) : ask(knowledgeStatus, base)
  known.asked = asked
  redraw()
  const answer = await asked.then(
    status => ({ status, keys: new Set(status.meta?.docs.map(({ key }) => key)), failure: undefined }),
    ({ message }: Error) => ({ failure: message }),
  )
  if (known.asked !== asked) return false
  Object.assign(known, answer, { asked: undefined })
  redraw()
  return !answer.failure
}

/** Notes that a base has a new document, so that `inBase` finds it before the base is loaded again. */
export const noteDocument = (base: Base, key: string) => own.all[nameOf(base)]?.keys?.add(key)

/** For views: what is known of a base. The first call loads it. */
export const knownBase = (base: Base): Known => {
  const known = own.all[nameOf(base)]
  if (!known) queueMicrotask(() => own.all[nameOf(base)] ?? loadBase(base))
  return known ?? {}
}
