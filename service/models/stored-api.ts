import { MAX_MODELS, type ModelProvider, type ModelUpdate } from '../../common/models'

/** An API as it is stored: what its owner entered, and what the API's own model list said. */
export type StoredApi = Omit<ModelProvider, 'id' | 'hasKey' | 'isDefault' | 'modelsComplete'> & {
  /** The API's own list, as last read. `models` may be a selection from it. */
  listed?: string[]
}

/** The fields for a new list of models. The default model changes only if it is gone. */
export const withModels = ({ defaultModel }: StoredApi, models: string[]) => ({
  models,
  defaultModel: models.includes(defaultModel) ? defaultModel : (models[0] ?? ''),
})

const without = (list: string[], others: string[]) => {
  const excluded = new Set(others)
  return list.filter(id => !excluded.has(id))
}

/** Takes a newly read model list in: the owner's selection loses models that are gone, and gets the new ones. */
export const updateModelList = (record: StoredApi, found: string[], now: number): StoredApi => {
  const listedBefore = record.listed ?? (record.models.length ? null : [])
  const added = listedBefore?.length ? without(found, listedBefore) : []
  const removed = without(listedBefore ?? [], found)
  const kept = without(record.models, removed)
  const models = kept.length ? [...new Set([...kept, ...added])] : found
  const unreadUpdate: ModelUpdate | undefined = record.modelUpdate?.unread ? record.modelUpdate : undefined
  const changed = added.length > 0 || removed.length > 0
  return {
    ...record,
    ...withModels(record, models),
    listed: found,
    modelsRefreshedAt: now,
    modelUpdate: changed
      ? {
          unread: true,
          // Leaves out earlier ones that are gone again.
          added: [...new Set([...without(unreadUpdate?.added ?? [], removed), ...added])],
          // Leaves out earlier ones that are back. The limit is for APIs whose list differs each time.
          removed: [...new Set([...without(unreadUpdate?.removed ?? [], found), ...removed])].slice(-MAX_MODELS),
          at: now,
        }
      : record.modelUpdate,
  }
}
