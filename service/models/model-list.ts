import { MOST_MODELS, type ModelProvider, type ModelUpdate } from '../../common/models'

/** An API as it is stored: what its owner entered, and what the API's own model list said. */
export type Kept = Omit<ModelProvider, 'id' | 'hasKey' | 'isDefault' | 'modelsComplete'> & {
  /** The API's own list, as last read. `models` may be a selection from it. */
  listed?: string[]
}

/** The fields for a new list of models. The default model changes only if it is gone. */
export const withModels = ({ defaultModel }: Kept, models: string[]) => ({
  models,
  defaultModel: models.includes(defaultModel) ? defaultModel : (models[0] ?? ''),
})

const without = (list: string[], others: string[]) => {
  const known = new Set(others)
  return list.filter(id => !known.has(id))
}

/** Takes a newly read model list in: the owner's selection loses models that are gone, and gets the new ones. */
export const compareLists = (record: Kept, found: string[], now: number): Kept => {
  const before = record.listed ?? (record.models.length ? null : [])
  const added = before?.length ? without(found, before) : []
  const removed = without(before ?? [], found)
  const kept = without(record.models, removed)
  const models = kept.length ? [...new Set([...kept, ...added])] : found
  const unseen: ModelUpdate | undefined = record.modelUpdate?.unread ? record.modelUpdate : undefined
  const changed = added.length > 0 || removed.length > 0
  return {
    ...record,
    ...withModels(record, models),
    listed: found,
    modelsRefreshedAt: now,
    modelsRefreshError: undefined,
    modelsRefreshValues: undefined,
    modelUpdate: changed
      ? {
          unread: true,
          // Leaves out earlier ones that are gone again.
          added: [...new Set([...without(unseen?.added ?? [], removed), ...added])],
          // Leaves out earlier ones that are back. The limit is for APIs whose list differs each time.
          removed: [...new Set([...without(unseen?.removed ?? [], found), ...removed])].slice(-MOST_MODELS),
          at: now,
        }
      : record.modelUpdate,
  }
}
