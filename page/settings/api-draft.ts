import type { InferInput } from 'valibot'
import type { ApiRecord, acknowledgeApi, ModelProvider, probeApi, removeApi, saveApi } from '../../common/models'
import type { ask } from '../account/ask'
import { t } from '../kernel/language'
import { LLM_PRESETS } from '../models/presets'
import { catalogoModelIds } from '../models/registry'

/** Somebody who keeps model APIs in the service: a person, an organisation or the platform. */
export interface ApiOwner {
  /** As the service last told them. */
  apis(): ModelProvider[]
  refresh(): Promise<unknown>
  ask: typeof ask
  routes: { probe: typeof probeApi; save: typeof saveApi; remove: typeof removeApi; acknowledge: typeof acknowledgeApi }
  /** Their form has every field of the record, for those who know what an API can do. */
  every?: boolean
  /** Whether these APIs can be given to all organisations. */
  shares?: () => boolean
  /** Those that are set up elsewhere, and can only be looked at. */
  isFixed?: (record: ModelProvider) => boolean
  /** Asks before one is removed. */
  removal(id: string): string
  saved?: () => void
  /** What their rows show besides: chips after the name, a state and buttons at the end. */
  chips?: (record: ModelProvider) => unknown
  end?: (record: ModelProvider) => unknown
}

/** What stands in an open form. Only the person changes it: news of the registry don't touch it. */
export interface ApiDraft {
  /** The id of the API that is being edited; empty for a new one. */
  edits: string
  hasKey: boolean
  /** Key of the chosen preset, or "outro". */
  preset: string
  id: string
  label: string
  kind: ModelProvider['kind']
  protocol: 'openai-image' | 'wan-dashscope'
  baseUrl: string
  /** Separated by commas, as typed. */
  models: string
  defaultModel: string
  vision: boolean
  visionModel: string
  /** Typed now, and never read back from the service. */
  apiKey: string
  /** Left to the service until somebody chooses. */
  thinking?: ModelProvider['thinking']
  nativeSearch: boolean
  active: boolean
  shared: boolean
  advanced: boolean
  /** What the last test of the key said. */
  said: { text: string; look: '' | 'says-good' | 'says-bad' | 'says-warn' }
  busy: '' | 'test' | 'save'
}

export const silent: ApiDraft['said'] = { text: '', look: '' }

export const draftOf = (record?: ModelProvider): ApiDraft => ({
  edits: record?.id ?? '',
  hasKey: !!record?.hasKey,
  preset: '',
  id: record?.id ?? '',
  label: record?.label ?? '',
  kind: record?.kind || 'chat',
  protocol: record?.protocol === 'wan-dashscope' ? 'wan-dashscope' : 'openai-image',
  baseUrl: record?.baseUrl ?? '',
  models: catalogoModelIds(record?.models).join(', '),
  defaultModel: record?.defaultModel ?? '',
  vision: !!record?.vision,
  visionModel: record?.visionModel ?? '',
  apiKey: '',
  thinking: record?.thinking,
  nativeSearch: !!record?.nativeSearch,
  active: record?.active !== false,
  shared: !!record?.shared,
  advanced: !!record,
  said: silent,
  busy: '',
})

/** Two APIs of one vendor need two ids. The service lengthens one that somebody else has. */
const freeId = (wanted: string, apis: ModelProvider[]) => {
  const taken = (id: string) => apis.some(one => one.id === id || one.id.startsWith(`${id}-`))
  let id = wanted
  for (let next = 2; taken(id); next++) id = `${wanted}-${next}`
  return id
}

export const applyPreset = (form: ApiDraft, key: string, apis: ModelProvider[]) => {
  const preset = LLM_PRESETS.find(one => one.id === key)
  form.preset = key
  form.advanced = !preset
  form.said = silent
  if (!preset) return
  Object.assign(form, {
    id: freeId(preset.id, apis),
    label: t(preset.name),
    baseUrl: preset.baseUrl,
    kind: preset.kind ?? 'chat',
    protocol: preset.protocol ?? 'openai-image',
    vision: !!preset.vision,
    visionModel: preset.visionModel ?? '',
    thinking: preset.thinking,
    nativeSearch: !!preset.nativeSearch,
  })
}

export const listedModels = (form: ApiDraft) => catalogoModelIds(form.models.split(',').map(one => one.trim()))

export const standardModel = (form: ApiDraft) => {
  const models = listedModels(form)
  return models.includes(form.defaultModel) ? form.defaultModel : models[0]
}

/** What says who is asked: the test and the save must mean the same API. */
export const address = (form: ApiDraft) => ({
  id: form.id.trim().toLowerCase(),
  kind: form.kind,
  baseUrl: form.baseUrl.trim(),
  apiKey: form.apiKey.trim(),
})

/** The record to save. Without a typed key the stored one stays. */
export const recordOf = (form: ApiDraft, shares: boolean): InferInput<typeof ApiRecord> => ({
  ...address(form),
  apiKey: form.apiKey.trim() || undefined,
  label: form.label.trim(),
  models: listedModels(form),
  defaultModel: standardModel(form),
  protocol: form.kind === 'image' ? form.protocol : undefined,
  thinking: form.thinking,
  nativeSearch: form.nativeSearch,
  vision: form.vision,
  visionModel: form.visionModel.trim(),
  active: form.active,
  ...(shares && { shared: form.shared }),
})
