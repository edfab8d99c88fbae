import * as v from 'valibot'
import { exactText, trimmedText } from './field'
import { type ErrorBody, route } from './route'

/** A model API as people see it: its record without the key. */
export interface ModelProvider extends Required<Omit<v.InferOutput<typeof ApiRecord>, 'apiKey'>> {
  /** Whether it is the account's standard API: the one chosen for texts, or else the first one for chats. */
  isDefault: boolean
  /** Whether `models` is the API's own list: a model that is missing there no longer exists. */
  modelsComplete: boolean
  hasKey: boolean
  modelsCheckedAt?: number
  modelsRefreshedAt?: number
  /** The error, and its values, of the last attempt to read the API's list of models. */
  modelsRefreshError?: string
  modelsRefreshValues?: ErrorBody['values']
  modelUpdate?: ModelUpdate
}

/** What changed when the API's list of models was last read. `unread` until the API's owner has seen it. */
export interface ModelUpdate {
  unread: boolean
  added: string[]
  removed: string[]
  at: number
}

/** The integrations, APIs and instructions of an account. */
export interface AccountFeatures {
  /** Switches by integration; an absent one is on. */
  features: Record<string, boolean>
  llmProviders: ModelProvider[]
  /** What the organisation, or else the platform, adds to every system prompt. */
  promptExtra: string
  /** The platform's instructions, which replace `promptExtra` where people outside the organisation read the answer. */
  promptForOthers: string
}

export const features = route('/me/features').answers<AccountFeatures>()

/** An API by its id, `p`, and its model, `m`. An empty `p` means no choice, an empty `m` the API's default model. */
const AiModeChoice = v.object({
  p: v.optional(exactText(60), ''),
  m: v.optional(exactText(200), ''),
})
export type AiModeChoice = v.InferOutput<typeof AiModeChoice>

/** The choices by kind of work. When saving, absent ones stay as they are. */
export const ChoicesBody = v.partial(
  v.object({
    texto: AiModeChoice,
    codigo: AiModeChoice,
    analise: AiModeChoice,
    estrutura: AiModeChoice,
    concierge: AiModeChoice,
  }),
)
export type Choices = v.InferOutput<typeof ChoicesBody>
export type AiMode = keyof Choices

/** The choices at three levels. The first that names an API counts, from top to bottom. */
export interface ChoiceLevels {
  user: Choices
  org: Choices
  platform: Choices
}

export const choices = route('/me/aimodos-get').answers<ChoiceLevels>()
export const saveChoices = route('/me/aimodos-save', ChoicesBody).answers()

const ApiId = v.pipe(
  v.string(),
  v.trim(),
  v.toLowerCase(),
  v.nonEmpty('Dê um ID à API.'),
  v.regex(/^[a-z0-9_-]{1,40}$/, 'Um ID tem só letras sem acento, números, - e _.'),
  v.notValue('local', '"local" é reservado para o servidor deste aparelho; escolha outro ID.'),
)

/** The most models of one API, whether its owner lists them or the API itself. */
export const MAX_MODELS = 3000
export const ModelId = trimmedText(200)

const NO_CHAT = /(^|[-_/:.])(embed\w*|whisper|tts|dall-e|image|moderation|rerank\w*|transcribe|realtime|sora)\b/i

/** Whether a model sounds by its id as if it could hold a conversation. Most APIs also list others. */
export const mayChat = (id: string) => !NO_CHAT.test(id)

const Model = v.union([
  ModelId,
  v.pipe(
    v.object({ id: ModelId }),
    v.transform(model => model.id),
  ),
])

/** An API's address, with the key that is only ever sent there. */
export const ApiAddress = {
  /** The complete URL that requests go to. Empty in what people see of an API that others share with them. */
  baseUrl: v.pipe(
    v.string(),
    v.trim(),
    v.nonEmpty('Escolha um fornecedor primeiro (ou preencha o endpoint em Opções avançadas).'),
    v.check(value => {
      const url = URL.canParse(value) ? new URL(value) : null
      return !!url && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password
    }, 'O endpoint é um endereço completo, começando com https://.'),
  ),
  apiKey: v.optional(
    v.pipe(
      v.string(),
      v.trim(),
      v.regex(/^[\x21-\x7e]{0,4000}$/, 'A chave tem espaços ou letras que uma chave não tem.'),
    ),
    '',
  ),
  /** An API of the kind "code" is only for the coding screen. */
  kind: v.optional(v.picklist(['chat', 'image', 'code']), 'chat'),
  protocol: v.optional(v.picklist(['openai-chat', 'openai-image', 'wan-dashscope'])),
}

/** An API as its owner enters it. */
export const ApiRecord = v.object({
  ...ApiAddress,
  /** Unique across the platform, since requests name the API by it. */
  id: ApiId,
  label: v.optional(trimmedText(80), ''),
  models: v.optional(v.pipe(v.array(Model), v.maxLength(MAX_MODELS, 'Esta API tem modelos demais.')), []),
  defaultModel: v.optional(trimmedText(200), ''),
  active: v.optional(v.boolean(), true),
  /** For an API of the platform: whether everybody may use it, and not only SuperAdmins. */
  shared: v.optional(v.boolean(), false),
  /** Which vendor's fields switch reasoning on and off: see `thinkingFields`. */
  thinking: v.optional(v.picklist(['none', 'deepseek', 'qwen'])),
  /** Whether the API can search the web itself. */
  nativeSearch: v.optional(v.boolean(), false),
  /** Whether the API takes pictures. If `visionModel` is set, that model gets them. */
  vision: v.optional(v.boolean(), false),
  visionModel: v.optional(trimmedText(200), ''),
})

export const listApis = route('/me/llm-list').answers<{ providers: ModelProvider[] }>()

/** The result of testing an API. `aviso` tells what the person still has to do by hand. */
export type ProbeResult = { ok: true; models?: string[]; aviso?: string } | ({ ok: false } & ErrorBody)

const ApiRef = { id: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.maxLength(60)) }

/** The routes that change a person's own APIs ('me'), or those of the platform or an organisation ('admin'). */
export const apiRoutes = (owner: 'me' | 'admin') => ({
  /** Tests an API. Without a key, the stored key of the API with this id is used. */
  probe: route(`/${owner}/llm-probe`, { ...ApiAddress, id: v.optional(trimmedText(40), '') }).answers<ProbeResult>(),
  /** Adds an API, or replaces the owner's API with the same id. */
  save: route(`/${owner}/llm-save`, ApiRecord).answers(),
  remove: route(`/${owner}/llm-delete`, ApiRef).answers(),
  /** Marks the changes in the API's list of models as seen. */
  acknowledge: route(`/${owner}/llm-ack`, ApiRef).answers(),
})
export const ownApiRoutes = apiRoutes('me')
