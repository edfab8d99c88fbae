/** A model API as the service registered it: a person's own, their organisation's, or the platform's. */
export interface ModelProvider {
  /** Short, lower case, unique for everybody who sees it. "local" is never one. */
  id: string
  label?: string
  /** Chat when absent. "code" serves the coding screen alone. */
  kind?: 'chat' | 'image' | 'code'
  /** The full address that requests go to. */
  baseUrl?: string
  protocol?: 'openai-chat' | 'openai-image' | 'wan-dashscope'
  models?: (string | { id?: string })[]
  defaultModel?: string
  isDefault?: boolean
  /** False when the service could not learn every model that the API has. */
  modelsComplete?: boolean
  /** False switches it off everywhere. */
  active?: boolean
  /** A platform API that every organisation may use. */
  shared?: boolean
  hasKey?: boolean
  thinking?: 'none' | 'deepseek' | 'qwen'
  /** It searches the web itself. */
  nativeSearch?: boolean
  /** It takes pictures, by `visionModel` when that is set. */
  vision?: boolean
  visionModel?: string
  modelsCheckedAt?: string | number
  modelsRefreshedAt?: string | number
  modelsRefreshError?: string
  modelUpdate?: ModelUpdate | null
}

/** The last change that the service found in an API's list of models. */
export interface ModelUpdate {
  /** Until the owner has seen it. */
  unread?: boolean
  added?: string[]
  removed?: string[]
  at?: string | number
}

/** What the signed-in account may use. */
export interface AccountFeatures {
  /** Switches by integration; an absent one is on. */
  features: Record<string, boolean>
  llmProviders: ModelProvider[]
  /** What the organisation adds to every system prompt. */
  promptExtra?: string
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isProvider = (one: unknown): one is ModelProvider =>
  isRecord(one) &&
  typeof one.id === 'string' &&
  one.id !== '' &&
  one.id !== 'local' &&
  (one.models === undefined || Array.isArray(one.models))

/** The service's answer, or null when it is none. One spoilt registry record costs that record only. */
export const readFeatures = (answer: unknown): AccountFeatures | null => {
  if (!isRecord(answer) || !isRecord(answer.features) || !Array.isArray(answer.llmProviders)) return null
  return { ...(answer as unknown as AccountFeatures), llmProviders: answer.llmProviders.filter(isProvider) }
}

/** The ids of a list of models, each once. */
export const catalogoModelIds = (models: unknown): string[] => {
  if (!Array.isArray(models)) return []
  const ids = models.map(one => (typeof one === 'string' ? one : one?.id))
  return [...new Set(ids.filter(id => typeof id === 'string' && id))]
}
