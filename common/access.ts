import * as v from 'valibot'
import { exactText } from './field'

/**
 * What can be switched off besides model APIs: the web search of a reply, making tasks in project tools, and coding agents.
 * The labels are Portuguese, as people know them.
 */
export const INTEGRATIONS = [
  { id: 'busca', label: 'Modo Busca (web)' },
  { id: 'task', label: 'Comando /task (criar tarefas)' },
  { id: 'code', label: 'Agentes de código' },
] as const
export type IntegrationId = (typeof INTEGRATIONS)[number]['id']

/** Switches by integration. An absent one is left to the layer below; where there is none, it is on. */
export const Switches = v.partial(v.object({ busca: v.boolean(), task: v.boolean(), code: v.boolean() }))
export type Switches = v.InferOutput<typeof Switches>

/** A daily budget; 0 has no end. */
const Budget = v.optional(v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(1e12)), 0)

/** How much of one API somebody may use in a day. Under `image`, `dailyImages` counts the pictures of all image APIs. */
const Grant = v.object({
  enabled: v.optional(v.boolean(), true),
  dailyMessages: Budget,
  dailyTokens: Budget,
  dailyImages: Budget,
})
export type Grant = v.InferOutput<typeof Grant>

/** More APIs than anybody has. */
const MOST = 500

/** Quotas by the id of an API, and under `image` for all pictures. An absent API is allowed without limit. */
export const Grants = v.pipe(
  v.record(exactText(60), Grant),
  v.check(grants => Object.keys(grants).length <= MOST),
)
export type Grants = v.InferOutput<typeof Grants>

/** Quotas with newer ones among them. Those of APIs that are long gone make way. */
export const withNewer = (grants: Grants = {}, newer: Grants): Grants => {
  const others = Object.entries(grants).filter(([api]) => !Object.hasOwn(newer, api))
  return Object.fromEntries([...others, ...Object.entries(newer)].slice(-MOST))
}
