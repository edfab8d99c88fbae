import * as v from 'valibot'
import { ApiRecord, type ModelProvider } from '../../common/models'

const ENDINGS = { 'openai-chat': '/chat/completions', 'openai-image': '/images/generations', 'wan-dashscope': '' }

const WAN = '/api/v1/services/aigc/image-generation/generation'

/** Where the API of a host begins, unless it is at /v1. */
const BASES: [host: RegExp, path: string][] = [
  [/\.aliyuncs\.com$/, '/compatible-mode/v1'],
  [/^api\.groq\.com$/, '/openai/v1'],
  [/^openrouter\.ai$/, '/api/v1'],
]

/** People paste an API's host or base address as often as its full one: the rest is filled in. */
const endpoint = (url: URL, protocol: ModelProvider['protocol']) => {
  const path = url.pathname.replace(/\/+$/, '')
  const [, base = '/v1'] = BASES.find(([host]) => host.test(url.hostname)) ?? []
  if (protocol === 'wan-dashscope') {
    if (path === '' || path === '/api/v1') url.pathname = WAN
  } else if (path === '') url.pathname = base + ENDINGS[protocol]
  else if (/\/(v\d\w*|openai|inference|compat)$/.test(path)) url.pathname = path + ENDINGS[protocol]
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

/** The same with the protocol of its kind and its full address. */
export const completed = <T extends Pick<v.InferOutput<typeof ApiRecord>, 'baseUrl' | 'kind' | 'protocol'>>(api: T) => {
  const protocol =
    api.kind === 'image' ? (api.protocol === 'wan-dashscope' ? api.protocol : 'openai-image') : 'openai-chat'
  return { ...api, protocol, baseUrl: endpoint(new URL(api.baseUrl), protocol) } as T & Pick<ModelProvider, 'protocol'>
}

/** An API as its owner wrote it down, with what they left to us. */
export const completeEntry = (written: v.InferOutput<typeof ApiRecord>) => {
  const api = completed(written)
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
}
export type ApiEntry = ReturnType<typeof completeEntry>

/** As the environment has it: a name that nobody knows is a mistyped one. */
export const ApiEntry = v.pipe(v.strictObject(ApiRecord.entries), v.transform(completeEntry))
