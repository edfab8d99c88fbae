import * as v from 'valibot'
import { exactText, trimmedText } from './field'
import { type Refused, route } from './route'

/** One registered model API, as its owner and the page see it: what that wrote down, but for the key. */
export interface ModelProvider extends Required<Omit<v.InferOutput<typeof ApiRecord>, 'apiKey'>> {
  /** What a person uses who chose nothing. */
  isDefault: boolean
  /** The API listed its models itself, so that one which isn't among `models` is gone. */
  modelsComplete: boolean
  hasKey: boolean
  modelsCheckedAt?: number
  modelsRefreshedAt?: number
  /** Why the last look at the API's list failed, as a refusal says it. */
  modelsRefreshError?: string
  modelsRefreshValues?: Refused['values']
  modelUpdate?: ModelUpdate
}

/** What the last look at the API's own list changed, until its owner has seen it. */
export interface ModelUpdate {
  unread: boolean
  added: string[]
  removed: string[]
  at: number
}

/** What an account may use. */
export interface AccountFeatures {
  /** Switches by integration; an absent one is on. */
  features: Record<string, boolean>
  llmProviders: ModelProvider[]
  /** What the organisation adds to every system prompt. */
  promptExtra: string
  /** What stands in its place where others than the organisation's people read the answer: the platform's own text. */
  promptForOthers: string
}

export const features = route('/me/features').answers<AccountFeatures>()

/** The AI chosen for a kind of work: a registry id, empty for no choice, and a model, empty for the API's standard one. */
const AiModeChoice = v.object({
  p: v.optional(exactText(60), ''),
  m: v.optional(exactText(200), ''),
})
export type AiModeChoice = v.InferOutput<typeof AiModeChoice>

/** Kinds of work that a choice can be made for; absent ones stay as they are. */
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

/** The choices at the three levels; the first that names an API counts. */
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

/** What an API may have of them, whether its owner writes them down or it lists them itself. */
export const MOST_MODELS = 3000
export const ModelId = trimmedText(200)

const Model = v.union([
  ModelId,
  v.pipe(
    v.object({ id: ModelId }),
    v.transform(model => model.id),
  ),
])

/** Where a key goes. */
export const ApiAddress = {
  /** The full address that requests go to; empty for whom the API is only lent to. */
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
  /** "code" serves the coding screen alone. */
  kind: v.optional(v.picklist(['chat', 'image', 'code']), 'chat'),
  protocol: v.optional(v.picklist(['openai-chat', 'openai-image', 'wan-dashscope'])),
}

/** An API as its owner writes it down. */
export const ApiRecord = v.object({
  ...ApiAddress,
  /** Unique among all APIs of the platform: requests name it. "local" is never one. */
  id: ApiId,
  label: v.optional(trimmedText(80), ''),
  models: v.optional(v.pipe(v.array(Model), v.maxLength(MOST_MODELS, 'Esta API tem modelos demais.')), []),
  defaultModel: v.optional(trimmedText(200), ''),
  /** False switches it off everywhere. */
  active: v.optional(v.boolean(), true),
  /** An API of the platform that everybody may use; without it, only who runs the platform. */
  shared: v.optional(v.boolean(), false),
  /** How the API is told to reason. */
  thinking: v.optional(v.picklist(['none', 'deepseek', 'qwen'])),
  /** It searches the web itself. */
  nativeSearch: v.optional(v.boolean(), false),
  /** It takes pictures, by `visionModel` when that is set. */
  vision: v.optional(v.boolean(), false),
  visionModel: v.optional(trimmedText(200), ''),
})

export const listApis = route('/me/llm-list').answers<{ providers: ModelProvider[] }>()

/** What an API says that was tried out. `aviso` says what still has to be done by hand. */
export type Probed = { ok: true; models?: string[]; aviso?: string } | ({ ok: false } & Refused)

const Named = { id: v.pipe(v.string(), v.trim(), v.toLowerCase(), v.maxLength(60)) }

/** What changes the APIs that somebody keeps: a person, or whoever runs the platform or an organisation. */
export const apisOf = (owner: 'me' | 'admin') => ({
  /** Tries an API out. Without a key the stored one of that id is used. */
  probe: route(`/${owner}/llm-probe`, { ...ApiAddress, id: v.optional(trimmedText(40), '') }).answers<Probed>(),
  /** Adds an API, or replaces the one that its owner calls by the same id. */
  save: route(`/${owner}/llm-save`, ApiRecord).answers(),
  remove: route(`/${owner}/llm-delete`, Named).answers(),
  /** The owner has seen what changed in the API's list of models. */
  acknowledge: route(`/${owner}/llm-ack`, Named).answers(),
})
export const ownApis = apisOf('me')
