import * as v from 'valibot'
import { exactText } from './field'

/** What an admin can switch off for people, besides model APIs. The labels are the names that people know, in Portuguese. */
export const INTEGRATIONS = [
  { id: 'busca', label: 'Modo Busca (web)' },
  { id: 'task', label: 'Comando /task (criar tarefas)' },
  { id: 'code', label: 'Agentes de código' },
] as const
export type IntegrationId = (typeof INTEGRATIONS)[number]['id']

/** On or off by integration. Where one is absent, the next setting counts: person, role, platform. Without any, it is on. */
export const Switches = v.partial(v.object({ busca: v.boolean(), task: v.boolean(), code: v.boolean() }))
export type Switches = v.InferOutput<typeof Switches>

/** A limit for one day; 0 means unlimited. */
const Budget = v.optional(v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(1e12)), 0)

/** What a person may use of one API in a day. The entry `image` limits the pictures of all image APIs by `dailyImages`. */
const Grant = v.object({
  enabled: v.optional(v.boolean(), true),
  dailyMessages: Budget,
  dailyTokens: Budget,
  dailyImages: Budget,
})
export type Grant = v.InferOutput<typeof Grant>

/** More APIs than anybody has. */
const MAX_APIS = 500

/** Quotas by API id, and `image` for all pictures. An API without an entry has no limit, or for a person that of their role. */
export const Grants = v.pipe(
  v.record(exactText(60), Grant),
  v.check(grants => Object.keys(grants).length <= MAX_APIS),
)
export type Grants = v.InferOutput<typeof Grants>

/** Merges newer quotas into existing ones. Beyond `MAX_APIS`, the oldest entries are dropped: their APIs are long gone. */
export const mergeGrants = (grants: Grants = {}, newer: Grants): Grants => {
  const others = Object.entries(grants).filter(([api]) => !Object.hasOwn(newer, api))
  return Object.fromEntries([...others, ...Object.entries(newer)].slice(-MAX_APIS))
}
