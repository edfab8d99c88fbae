import * as v from 'valibot'
import { Switches } from '../access'
import { trimmedText } from '../field'
import { ROLES, type Role } from '../invites'
import { DistributedServer } from '../mcp/servers'
import {
  type AiModeChoice,
  ApiAddress,
  ApiRecord,
  apiRoutes,
  type Choices,
  ChoicesBody,
  type ModelProvider,
} from '../models'
import { route } from '../route'
import { Id, Scope } from './scope'

/** What the caller can limit for their people: a SuperAdmin for everybody, an organisation's admin for its members. */
export interface LimitOptions {
  features: { id: string; label: string }[]
  provedores: Pick<ModelProvider, 'id' | 'label' | 'kind'>[]
}
export const listFeatures = route('/admin/features-list').answers<LimitOptions>()

/** In statistics, the id for all APIs that people added themselves. No API can have it. */
export const OWN_APIS = '*'

/** Statistics of all people whom the caller administers. Days end at midnight UTC. */
export interface Metrics {
  totalUsers: number
  totalThreads: number
  /** Devices that were used in the last 30 days. */
  activeDevices: number
  /** Tokens by API, in the last 7 days and today. */
  tokens7: Record<string, number>
  tokensHoje: Record<string, number>
  msgs7: { image: number }
  porPapel: Record<Role, number>
  topUsuarios: { uid: string; name: string; role: Role; threads: number; tokens7: number }[]
  /** The names of these APIs. */
  nomes: Record<string, string>
}
export const readMetrics = route('/admin/metrics', Scope).answers<Metrics>()

/** Returns an HTML page. */
export const readDocumentation = route('/admin/documentation', { lang: v.optional(v.string(), 'pt') }).answers<never>()

/** The daily limit of messages for each person, to all APIs together. */
export const readSettings = route('/admin/settings').answers<{ dailyMessages: number }>()
export const saveSettings = route('/admin/settings-save', {
  dailyMessages: v.pipe(
    v.number(),
    v.integer(),
    v.minValue(1),
    v.maxValue(100_000, 'O limite vai até 100.000 mensagens.'),
  ),
}).answers()

/** The integrations that each role may use, unless an organisation or a person has settings of their own. */
export const readRoleFeatures = route('/admin/role-features-get').answers<
  Pick<LimitOptions, 'features'> & { roleFeatures: Partial<Record<Role, Switches>> }
>()
export const saveRoleFeatures = route('/admin/role-features-save', {
  role: v.picklist(ROLES),
  features: Switches,
}).answers()

/** By the id of each API that an environment variable defines: whether it has a key. */
export const keyStatus = route('/admin/key-status').answers<Record<string, boolean>>()

export const SEARCH_KINDS = ['tavily', 'keenable'] as const

/** A web search service for models without a search of their own. */
export interface SearchProvider {
  id: string
  kind: (typeof SEARCH_KINDS)[number]
  label: string
  /** The service with the lowest number is asked first. */
  order: number
  active: boolean
  hasKey: boolean
}
export const listSearch = route('/admin/search-list').answers<{ providers: SearchProvider[] }>()
export const saveSearch = route('/admin/search-save', {
  id: ApiRecord.entries.id,
  kind: v.picklist(SEARCH_KINDS),
  label: v.optional(trimmedText(80), ''),
  order: v.optional(v.pipe(v.number(), v.integer(), v.minValue(-1e6), v.maxValue(1e6)), 0),
  active: v.optional(v.boolean(), true),
  apiKey: ApiAddress.apiKey,
}).answers()
export const deleteSearch = route('/admin/search-delete', { id: Id }).answers()

/** The APIs of the platform or of an organisation, which gets the platform's shared ones too, as `inherited`. */
export const listPlatformApis = route('/admin/llm-list', Scope).answers<{
  scope: 'platform' | 'org'
  providers: ModelProvider[]
  inherited: ModelProvider[]
}>()
export const platformApiRoutes = apiRoutes('admin')

export const readPlatformChoices = route('/admin/aimodos-get', Scope).answers<Record<keyof Choices, AiModeChoice>>()
export const savePlatformChoices = route('/admin/aimodos-save', ChoicesBody).answers()

/** The tool servers that people get automatically: `global` for everybody, `org` for one organisation. */
export const readDistribution = route('/admin/mcp-get', Scope).answers<{
  global: DistributedServer[]
  org: DistributedServer[]
  orgId: string | null
}>()
export const saveDistribution = route('/admin/mcp-set', {
  ...Scope,
  scope: v.picklist(['global', 'org']),
  servers: v.pipe(v.array(DistributedServer), v.maxLength(50, 'São servidores demais: o limite é 50.')),
}).answers<{ servers: DistributedServer[] }>()

/** The size of a project's knowledge base, and how often it helped: `hits` and `misses` count answers. */
export interface KnowledgeSummary {
  projectId: string
  name: string
  orgId?: string
  nodes: number
  edges: number
  docs: number
  hits: number
  misses: number
  /** ISO 8601. */
  lastHitAt?: string
  updatedAt?: string
}
export const knowledgeSummary = route('/admin/knowledge-summary').answers<{
  projects: KnowledgeSummary[]
}>()
