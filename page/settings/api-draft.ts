import { applyChanges } from '../../common/concurrent-edits'
import type { ModelProvider, ownApiRoutes } from '../../common/models'
import type { callService } from '../account/call-service'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { newTaskRunner } from '../kernel/work'
import { LLM_PRESETS } from '../models/presets'
import { catalogoModelIds } from '../models/registry'

/** Whose model APIs a list manages: a person's, an organisation's or the platform's. */
export interface ApiOwner {
  /** All APIs that are known here. The id of a new one has to differ from theirs. */
  apis(): ModelProvider[]
  refresh(): Promise<unknown>
  /** Requests the owner's own APIs, as they are stored now. */
  stored(): Promise<ModelProvider[]>
  ask: typeof callService
  routes: typeof ownApiRoutes
  /** Whether the form has every field of an API, as it does for admins. */
  hasAllFields?: boolean
  /** Whether these APIs can be given to all organisations. */
  canShare?: () => boolean
  /** Whether an API comes from the service's environment variables, and can't be changed here. */
  isFixed?: (record: ModelProvider) => boolean
  /** The question before an API is removed. */
  removal(id: string): string
  /** The notice after saving. Portuguese; translated when shown. */
  savedNotice: string
  /** What else a row shows: chips after the name, and a state or buttons at its end. */
  chips?: (record: ModelProvider) => unknown
  rowEnd?: (record: ModelProvider) => unknown
}

/** The form's fields for an API. `models` is one text with commas. `apiKey` is empty, since the service never returns a key. */
const fieldsOf = (record: Partial<ModelProvider>) => ({
  id: '',
  label: '',
  kind: 'chat' as const,
  baseUrl: '',
  defaultModel: '',
  vision: false,
  visionModel: '',
  nativeSearch: false,
  active: true,
  shared: false,
  ...record,
  protocol: record.protocol === 'wan-dashscope' ? record.protocol : ('openai-image' as const),
  models: catalogoModelIds(record.models).join(', '),
  apiKey: '',
})

/** The state of an open form. Updates to the list of APIs don't change it. */
export const draftOf = (record?: ModelProvider) => ({
  /** The id of the API that is being edited; empty for a new one. */
  editedId: record?.id ?? '',
  hasKey: !!record?.hasKey,
  /** The id of the chosen preset; "outro" for any other API, and empty until something is chosen. */
  preset: '',
  advanced: !!record,
  /** The fields with which the form was opened. */
  before: fieldsOf(record ?? {}),
  fields: fieldsOf(record ?? {}),
  /**
   * By each id that was typed for a new API, the one under which it may have been saved, though the response was lost. A second
   * try keeps that one. After a refusal it doesn't: another window may have taken the id since.
   */
  sentAs: {} as Record<string, string>,
  /** Replaced when the key or the address changes, so that a late result of the old test doesn't show. */
  test: newTaskRunner(),
  save: newTaskRunner(),
})
export type ApiDraft = ReturnType<typeof draftOf>

/**
 * The fields to save. Of an API that exists, only those that the person has changed: another window may have switched it off, or
 * its list of models may have been read again, since the form was opened. A new key goes with the address that it was typed for.
 */
export const fieldsToSave = ({ editedId, before, fields }: ApiDraft, stored: ModelProvider[]) => {
  if (!editedId) return fields
  const record = stored.find(({ id }) => id === editedId)
  if (!record) throw new Error(t('Esta API já não existe.'))
  const { apiKey, baseUrl } = fields
  return { ...applyChanges(fieldsOf(record), before, fields), ...(apiKey && { baseUrl }) }
}

/** Adds a number to an id that one of `apis` has already. The service may have extended that one, as in `openai-3fa91c`. */
export const freeId = (wanted: string, apis: ModelProvider[]) => {
  const isTaken = (id: string) => apis.some(one => one.id === id || one.id.startsWith(`${id}-`))
  let id = wanted
  for (let next = 2; isTaken(id); next++) id = `${wanted}-${next}`
  return id
}

export const applyPreset = (form: ApiDraft, apis: ModelProvider[]) => {
  const preset = LLM_PRESETS.find(one => one.id === form.preset)
  form.advanced = !preset
  form.test = newTaskRunner()
  redraw()
  if (!preset) return
  const { apiKey, models, defaultModel, active, shared } = form.fields
  form.fields = {
    ...fieldsOf({ ...preset, id: freeId(preset.id, apis), label: t(preset.name) }),
    apiKey,
    models,
    defaultModel,
    active,
    shared,
  }
}

export const listedModels = ({ fields }: Pick<ApiDraft, 'fields'>) =>
  catalogoModelIds(fields.models.split(/[,，、]/).map(one => one.trim()))

export const defaultModelOf = (form: Pick<ApiDraft, 'fields'>) => {
  const models = listedModels(form)
  return models.includes(form.fields.defaultModel) ? form.fields.defaultModel : models[0]
}
