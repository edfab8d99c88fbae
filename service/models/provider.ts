import * as v from 'valibot'

/** One registered model API, as its owner and the page see it. Its key is never part of it. */
export interface ModelProvider {
  /** Unique among all APIs of the platform: requests name it. */
  id: string
  label: string
  kind: 'chat' | 'image' | 'code'
  /** The full address that requests go to; empty for whom the API is only lent to. */
  baseUrl: string
  protocol: 'openai-chat' | 'openai-image' | 'wan-dashscope'
  models: string[]
  defaultModel: string
  /** What a person uses who chose nothing. */
  isDefault: boolean
  /** The API listed its models itself, so that one which isn't among `models` is gone. */
  modelsComplete: boolean
  active: boolean
  /** An API of the platform that everybody may use; without it, only who runs the platform. */
  shared: boolean
  hasKey: boolean
  /** How the API is told to reason. */
  thinking: 'none' | 'deepseek' | 'qwen'
  nativeSearch: boolean
  vision: boolean
  visionModel: string
  modelsCheckedAt?: number
  modelsRefreshedAt?: number
  modelsRefreshError?: string
  modelUpdate?: ModelUpdate
}

/** What the last look at the API's own list changed, until its owner has seen it. */
export interface ModelUpdate {
  unread: boolean
  added: string[]
  removed: string[]
  at: number
}

const ENDINGS = { 'openai-chat': '/chat/completions', 'openai-image': '/images/generations', 'wan-dashscope': '' }

/** People paste an API's base address as often as its full one: the rest is filled in. */
const endpoint = (url: URL, protocol: ModelProvider['protocol']) => {
  const path = url.pathname.replace(/\/+$/, '')
  if (path === '') url.pathname = `/v1${ENDINGS[protocol]}`
  else if (/\/(v\d\w*|openai)$/.test(path)) url.pathname = path + ENDINGS[protocol]
  return url.href
}

/** Where an API lists its models; null for a protocol without such a list. */
export const listAddress = ({ baseUrl, protocol }: Pick<ModelProvider, 'baseUrl' | 'protocol'>): string | null => {
  const ending = ENDINGS[protocol]
  if (!ending) return null
  const url = new URL(baseUrl)
  if (!url.pathname.endsWith(ending)) return null
  url.pathname = `${url.pathname.slice(0, -ending.length)}/models`
  return url.href
}

const text = (longest: number) => v.pipe(v.string(), v.trim(), v.maxLength(longest, `no máximo ${longest} letras`))

export const ApiId = v.pipe(
  v.string(),
  v.trim(),
  v.toLowerCase(),
  v.regex(/^[a-z0-9_-]{1,40}$/, 'um ID tem só letras sem acento, números, - e _'),
  v.notValue('local', '"local" é reservado para o servidor deste aparelho; escolha outro ID'),
)

const Model = v.union([
  text(200),
  v.pipe(
    v.object({ id: text(200) }),
    v.transform(model => model.id),
  ),
])

/** Where a key goes. Messages about a key never repeat it. */
const address = {
  baseUrl: v.pipe(
    v.string(),
    v.trim(),
    v.check(value => {
      const url = URL.canParse(value) ? new URL(value) : null
      return !!url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password
    }, 'o endpoint é um endereço completo, começando com https://'),
  ),
  apiKey: v.optional(
    v.pipe(
      v.string('a chave é um texto'),
      v.trim(),
      v.check(key => /^[\x21-\x7e]{0,4000}$/.test(key), 'a chave tem espaços ou letras que uma chave não tem'),
    ),
    '',
  ),
  kind: v.optional(v.picklist(['chat', 'image', 'code']), 'chat'),
  protocol: v.optional(v.picklist(['openai-chat', 'openai-image', 'wan-dashscope'])),
}

const completed = <T extends v.InferOutput<v.ObjectSchema<typeof address, undefined>>>(api: T) => {
  const protocol =
    api.kind === 'image' ? (api.protocol === 'wan-dashscope' ? api.protocol : 'openai-image') : 'openai-chat'
  return { ...api, protocol, baseUrl: endpoint(new URL(api.baseUrl), protocol) } as T & Pick<ModelProvider, 'protocol'>
}

/** An API that is only tried out. */
export const Probe = v.pipe(v.object({ ...address, id: v.optional(text(40), '') }), v.transform(completed))

/** An API as its owner writes it down. */
export const ApiEntry = v.pipe(
  v.object({
    ...address,
    id: ApiId,
    label: v.optional(text(80), ''),
    models: v.optional(v.pipe(v.array(Model), v.maxLength(3000, 'modelos demais')), []),
    defaultModel: v.optional(text(200), ''),
    active: v.optional(v.boolean(), true),
    shared: v.optional(v.boolean(), false),
    thinking: v.optional(v.picklist(['none', 'deepseek', 'qwen'])),
    nativeSearch: v.optional(v.boolean(), false),
    vision: v.optional(v.boolean(), false),
    visionModel: v.optional(text(200), ''),
  }),
  v.transform(completed),
  v.transform(api => {
    const models = [...new Set(api.models.filter(Boolean))]
    const host = new URL(api.baseUrl).hostname
    return {
      ...api,
      models,
      label: api.label || api.id,
      defaultModel: models.includes(api.defaultModel) ? api.defaultModel : (models[0] ?? api.defaultModel),
      thinking:
        api.thinking ??
        (/\bdeepseek\b/.test(host) ? 'deepseek' : /\b(dashscope|aliyuncs)\b/.test(host) ? 'qwen' : 'none'),
    }
  }),
)
export type ApiEntry = v.InferOutput<typeof ApiEntry>
