import type { ModelProvider, ownApis } from '../../common/models'
import type { ask } from '../account/ask'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { newWork } from '../kernel/work'
import { LLM_PRESETS } from '../models/presets'
import { catalogoModelIds } from '../models/registry'

/** Somebody who keeps model APIs in the service: a person, an organisation or the platform. */
export interface ApiOwner {
  /** As the service last told them. */
  apis(): ModelProvider[]
  refresh(): Promise<unknown>
  ask: typeof ask
  routes: typeof ownApis
  /** Their form has every field of the record, for those who know what an API can do. */
  every?: boolean
  /** Whether these APIs can be given to all organisations. */
  shares?: () => boolean
  /** Those that are set up elsewhere, and can only be looked at. */
  isFixed?: (record: ModelProvider) => boolean
  /** Asks before one is removed. */
  removal(id: string): string
  /** Portuguese; translated when shown. */
  saved: string
  /** What their rows show besides: chips after the name, a state and buttons at the end. */
  chips?: (record: ModelProvider) => unknown
  end?: (record: ModelProvider) => unknown
}

/** The fields of an API: its models between commas, as typed, and a key that the service never tells again. What isn't there is left to the service. */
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

/** What stands in an open form. Only the person changes it: news of the registry don't touch it. */
export const draftOf = (record?: ModelProvider) => ({
  /** The id of the API that is being edited; empty for a new one. */
  edits: record?.id ?? '',
  hasKey: !!record?.hasKey,
  /** Key of the chosen preset, or "outro". */
  preset: '',
  advanced: !!record,
  fields: fieldsOf(record ?? {}),
  /** Another key or address gets another test: what is heard late of the one before would mislead. */
  test: newWork(),
  save: newWork(),
})
export type ApiDraft = ReturnType<typeof draftOf>

/** Two APIs of one vendor need two ids. The service lengthens one that somebody else has. */
export const freeId = (wanted: string, apis: ModelProvider[]) => {
  const taken = (id: string) => apis.some(one => one.id === id || one.id.startsWith(`${id}-`))
  let id = wanted
  for (let next = 2; taken(id); next++) id = `${wanted}-${next}`
  return id
}

export const applyPreset = (form: ApiDraft, apis: ModelProvider[]) => {
  const preset = LLM_PRESETS.find(one => one.id === form.preset)
  form.advanced = !preset
  form.test = newWork()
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

export const listedModels = ({ fields }: ApiDraft) => catalogoModelIds(fields.models.split(',').map(one => one.trim()))

export const standardModel = (form: ApiDraft) => {
  const models = listedModels(form)
  return models.includes(form.fields.defaultModel) ? form.fields.defaultModel : models[0]
}
