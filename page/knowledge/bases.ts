import { type KnowledgeBase, type KnowledgeStatus, knowledgeStatus } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { providerFor } from '../threads/kind'
import { isVault, type Thread } from '../threads/thread'
import { deviceStatus } from './device-graph'

/** Where knowledge is stored: in a base of the service, or in a thread's graph on this device. */
export type Base = KnowledgeBase | { scope: 'device'; threadId: number }

/** What this page knows of a base. */
interface KnownBase {
  status?: KnowledgeStatus
  /** The keys of its documents. */
  keys?: Set<string>
  /** Why the last request failed. */
  failure?: string
  /** The latest request while it runs. Responses to earlier ones are ignored. */
  request?: Promise<KnowledgeStatus>
}

const moduleState = ownState('knownBases', () => ({ all: {} as Record<string, KnownBase> }))

/** The id of a thread's knowledge, the same on every device: the one that the thread was created with. */
export const knowledgeId = ({ bornId, id }: Thread) => bornId ?? id

/**
 * Whether a thread's knowledge stays on this device: always for a Vault thread, and where the person's own model server answers
 * because the account has no other API. Without a thread, whether this is so for new ones.
 */
export const isKnowledgeLocal = (thread?: Thread) =>
  isVault(thread) || (state.providersRegistroCarregado && providerFor(thread)?.provider === 'local')

/** The base of the thread alone. */
export const ownBase = (thread: Thread): Base => ({
  scope: isKnowledgeLocal(thread) ? 'device' : 'thread',
  threadId: knowledgeId(thread),
})

const baseKey = (base: Base) => (base.scope === 'project' ? base.projectId : `${base.scope} ${base.threadId}`)

/** Loads what a base holds, and resolves to whether that worked. What was loaded before stays in sight meanwhile. */
export const loadBase = async (base: Base) => {
  const entry = (moduleState.all[baseKey(base)] ??= {})
  const request = base.scope === 'device' ? deviceStatus(base.threadId) : callService(knowledgeStatus, base)
  entry.request = request
  redraw()
  const result = await request.then(
    status => ({ status, keys: new Set(status.meta?.docs.map(({ key }) => key)), failure: undefined }),
    ({ message }: Error) => ({ failure: message }),
  )
  if (entry.request !== request) return false
  Object.assign(entry, result, { request: undefined })
  redraw()
  return !result.failure
}

/** Loads a base again while documents are being analysed, since its list otherwise changes only after the last of them. */
export const loadIfAnalysing = async (base: Base) => {
  if (state.analyses.length) await loadBase(base)
}

/** Notes that a base has a new document, so that `nameInBase` finds it before the base is loaded again. */
export const noteDocument = (base: Base, key: string) => moduleState.all[baseKey(base)]?.keys?.add(key)

/** For views: what is known of a base. The first call loads it. */
export const knownBase = (base: Base): KnownBase => {
  const entry = moduleState.all[baseKey(base)]
  if (!entry) queueMicrotask(() => moduleState.all[baseKey(base)] ?? loadBase(base))
  return entry ?? {}
}
