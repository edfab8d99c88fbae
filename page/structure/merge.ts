import { MAX_VERSIONS } from '../chat/versions'
import { type ChatMessage, hasFailed } from '../threads/message'
import { planFields, planOf, type StructurePlan, textsOf, withTexts } from './plan'

/** A plan with the texts that were changed later in another copy of it. */
const withLaterTexts = (plan: StructurePlan, copy: StructurePlan): StructurePlan => {
  const { editTimes = {} } = plan
  const later = Object.entries(copy.editTimes ?? {}).filter(([place, time]) => time > (editTimes[place] ?? 0))
  const [texts, others] = [textsOf(plan), textsOf(copy)]
  // With other items, one of them is a new plan, which somebody else has made in a room.
  if (!later.length || Object.keys(texts).join() !== Object.keys(others).join()) return plan
  const times = Object.fromEntries(later)
  const merged = withTexts(plan, (text, place) => (place in times ? others[place] : text))
  return { ...merged, editTimes: { ...editTimes, ...times } }
}

const versionsOf = ({ earlier = [], ...message }: ChatMessage) => [message as ChatMessage, ...earlier]

/**
 * Merges the `other` version of a message with a plan into the `latest` one, since people also edit a plan on a device that has no
 * connection. Each text stays as it was changed last, and a plan that only `other` has can be brought back. Returns `latest` itself
 * if it has all of that.
 */
export const mergePlanVersions = (latest: ChatMessage, other: ChatMessage): ChatMessage => {
  if (!latest.estrutura || !other.estrutura) return latest
  const [versions, others] = [latest, other].map(versionsOf)
  const isSamePlan = (one: ChatMessage, two: ChatMessage) => planOf(one).refeitoTs === planOf(two).refeitoTs
  const unmatched = new Set(others)
  const merged = versions.map(version => {
    // What a room has stays apart from what this person alone has written.
    const copies = [...unmatched].filter(one => isSamePlan(one, version) && one.coopRoom === version.coopRoom)
    const copy = copies.find(({ content }) => content === version.content) ?? copies[0]
    unmatched.delete(copy)
    const plan = planOf(version)
    const joined = copy ? withLaterTexts(plan, planOf(copy)) : plan
    return joined === plan ? version : { ...version, ...planFields(joined) }
  })
  const missing = others
    .filter(one => planOf(one).resumo && !hasFailed(one) && !versions.some(version => isSamePlan(one, version)))
    .slice(0, Math.max(0, MAX_VERSIONS + 1 - versions.length))
  if (!missing.length && merged.every((one, at) => one === versions[at])) return latest
  const [message, ...earlier] = [...merged, ...missing]
  return { ...message, ...(earlier.length && { earlier }) }
}
