import * as v from 'valibot'
import { ApiRecord, type ModelProvider } from '../../common/models'

const ENDINGS = { 'openai-chat': '/chat/completions', 'openai-image': '/images/generations', 'wan-dashscope': '' }

const WAN = '/api/v1/services/aigc/image-generation/generation'

/** The base paths of vendors whose API isn't at /v1. */
const BASES: [host: RegExp, path: string][] = [
  [/\.aliyuncs\.com$/, '/compatible-mode/v1'],
  [/^api\.groq\.com$/, '/openai/v1'],
  [/^openrouter\.ai$/, '/api/v1'],
]

/** Completes the address of an API: people often paste only its host or base address. */
const endpoint = (url: URL, protocol: ModelProvider['protocol']) => {
  const path = url.pathname.replace(/\/+$/, '')
  const [, base = '/v1'] = BASES.find(([host]) => host.test(url.hostname)) ?? []
  if (protocol === 'wan-dashscope') {
    if (path === '' || path === '/api/v1') url.pathname = WAN
  } else if (path === '') url.pathname = base + ENDINGS[protocol]
  else if (/\/(v\d\w*|openai|inference|compat)$/.test(path)) url.pathname = path + ENDINGS[protocol]
  return url.href
}

/** The address of an API's model list; null if its protocol has none, or its own address gives no clue. */
export const modelListAddress = ({ baseUrl, protocol }: Pick<ModelProvider, 'baseUrl' | 'protocol'>): string | null => {
  const ending = ENDINGS[protocol]
  if (!ending) return null
  const url = new URL(baseUrl)
  if (!url.pathname.endsWith(ending)) return null
  url.pathname = `${url.pathname.slice(0, -ending.length)}/models`
  return url.href
}

/** Fills in the full address, and a protocol that fits the kind of API. */
export const completed = <T extends Pick<v.InferOutput<typeof ApiRecord>, 'baseUrl' | 'kind' | 'protocol'>>(api: T) => {
  const protocol =
    api.kind === 'image' ? (api.protocol === 'wan-dashscope' ? api.protocol : 'openai-image') : 'openai-chat'
  return { ...api, protocol, baseUrl: endpoint(new URL(api.baseUrl), protocol) } as T & Pick<ModelProvider, 'protocol'>
}

/** Fills in what the owner of an API left out. */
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

/** An API in the environment. Unknown fields are refused, since they are probably mistyped. */
export const ApiEntry = v.pipe(v.strictObject(ApiRecord.entries), v.transform(completeEntry))
