import type { AccountFeatures, ModelProvider } from '../../common/models'
import { isRecord } from '../../common/record'

const isProvider = (one: unknown): one is ModelProvider =>
  isRecord(one) &&
  typeof one.id === 'string' &&
  one.id !== '' &&
  one.id !== 'local' &&
  (one.models === undefined || Array.isArray(one.models))

/** Checks the service's response: null if it is invalid. Single invalid records of the registry are left out. */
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
