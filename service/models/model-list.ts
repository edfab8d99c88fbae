import { MOST_MODELS, type ModelProvider, type ModelUpdate } from '../../common/models'

/** The stored part of a record: what its owner wrote, and what its own list said. */
export type Kept = Omit<ModelProvider, 'id' | 'hasKey' | 'isDefault' | 'modelsComplete'> & {
  /** The list as the API gave it last. `models` may be a choice from it. */
  listed?: string[]
}

/** The same with other models, and a standard one among them. */
export const withModels = ({ defaultModel }: Kept, models: string[]) => ({
  models,
  defaultModel: models.includes(defaultModel) ? defaultModel : (models[0] ?? ''),
})

/** Those that aren't in another list. */
const without = (list: string[], others: string[]) => {
  const known = new Set(others)
  return list.filter(id => !known.has(id))
}

/** What a new look at an API's list changes: the owner's choice of models stays, without the ones that are gone. */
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
          // What came and went again, or went and came, is no news.
          added: [...new Set([...without(unseen?.added ?? [], removed), ...added])],
          // Some lists are never the same.
          removed: [...new Set([...without(unseen?.removed ?? [], found), ...removed])].slice(-MOST_MODELS),
          at: now,
        }
      : record.modelUpdate,
  }
}
