import type { AiMode, ChoiceLevels, Choices, ModelProvider } from '../../common/models'
import type { Access } from '../access'
import { type Member, payerOf } from '../api/members'
import type { Caller } from '../api/route'
import type { Settings } from '../settings'
import type { Store } from '../store'
import { openChoices } from './choices'
import { demonstration } from './demonstration'
import { openKeyBox } from './keys'
import { listModels } from './list-models'
import { INTERNAL_ADDRESS_TEXT, type OutsideFetch, openOutsideFetch, sendAllTo } from './outside-fetch'
import { type Owner, openRegistry, type UsableApi } from './registry'

/** The fields that all built-in APIs share. */
const BUILT_IN = {
  kind: 'chat',
  baseUrl: '',
  protocol: 'openai-chat',
  isDefault: false,
  modelsComplete: true,
  active: true,
  shared: true,
  hasKey: false,
  thinking: 'none',
  nativeSearch: false,
  vision: false,
  visionModel: '',
} as const

/** Answers while there is no API for chats, so that people can have a conversation right after the first start. */
const DEMONSTRATION: ModelProvider = {
  ...BUILT_IN,
  id: 'demonstration',
  label: 'Demo',
  models: ['velmora-demo'],
  defaultModel: 'velmora-demo',
  vision: true,
  // The demonstration can't use web results. With this field, none are searched for.
  nativeSearch: true,
}
const IMAGE_DEMONSTRATION: ModelProvider = { ...DEMONSTRATION, id: 'demonstration-image', kind: 'image', vision: false }

/** The id under which the standard API is offered again, for coding agents, as long as no API was added for them. */
const STANDARD_CODER = 'standard-code'

/** The names of the built-in APIs, by id. */
export const BUILT_IN_NAMES = { ollama: 'Ollama', [DEMONSTRATION.id]: DEMONSTRATION.label }

/** The address of the Ollama that `OLLAMA_HOST` names. */
export const ollamaAt = (host: string) => {
  const withProtocol = (host.includes('://') ? host : `http://${host}`).replace('://:', '://0.0.0.0:')
  const address = URL.canParse(withProtocol) ? withProtocol : 'http://127.0.0.1'
  const url = new URL(address)
  // OLLAMA_HOST also tells Ollama itself where to listen; 0.0.0.0, [::] or no host then means every address of this machine.
  if (['0.0.0.0', '[::]'].includes(url.hostname)) url.hostname = '127.0.0.1'
  // `URL` drops the default port of the protocol, so only the text shows that port 80 was given.
  if (url.protocol === 'http:' && !/:\d+(\/|$)/.test(address)) url.port = '11434'
  return url.origin
}

/** Returns a function that finds the Ollama at `host`, if there is one. It asks at most every 15 seconds. */
const watchOllama = (outside: OutsideFetch, host: string) => {
  const baseUrl = `${ollamaAt(host)}/v1/chat/completions`
  let askedAt = Number.NEGATIVE_INFINITY
  let found: Promise<UsableApi | null> = Promise.resolve(null)
  const ask = async (): Promise<UsableApi | null> => {
    const endpoint = { baseUrl, kind: 'chat', protocol: 'openai-chat' } as const
    // Most machines have no Ollama: a failure is nothing to report.
    const models = await listModels(outside, endpoint).catch(() => null)
    if (!models?.length) return null
    return {
      provider: { ...BUILT_IN, id: 'ollama', label: BUILT_IN_NAMES.ollama, baseUrl, models, defaultModel: models[0] },
      outside,
    }
  }
  return () => {
    if (performance.now() - askedAt > 15_000) {
      askedAt = performance.now()
      found = ask()
    }
    return found
  }
}

/** The model APIs: which there are, who may use which, and how they are reached. */
export const openModels = async (settings: Settings, store: Store, access: Access) => {
  const silence = settings.MODEL_SILENCE_SECONDS * 1000
  const operator = openOutsideFetch(true, silence)
  const strict = openOutsideFetch(false, silence)
  const pages = openOutsideFetch(false, silence, INTERNAL_ADDRESS_TEXT)
  // Read each time, since `privateModels` turns false at the first sign of a proxy that the settings don't name.
  const people: OutsideFetch = (address, request) => (settings.privateModels ? operator : strict)(address, request)
  const registry = await openRegistry({
    store,
    keys: openKeyBox(settings.data, 'model-keys'),
    ways: { people, operator },
    every: settings.MODEL_LIST_SECONDS * 1000,
    lease: settings.DATABASE_URL ? 300_000 : 0,
  })
  await registry.setUp(settings.modelApis)
  const choices = await openChoices(store)
  // The machines of other copies of the service may have another Ollama, or none.
  const ollama = settings.DATABASE_URL ? async () => null : watchOllama(operator, settings.OLLAMA_HOST)
  const hasChat = (list: ModelProvider[]) => list.some(({ kind }) => kind === 'chat')

  /** All APIs that there are for the caller, including those that the caller's rights exclude. */
  const listFor = async (caller: Caller) => {
    const list = await registry.offered(caller)
    if (!caller.member) return list
    const platform = await registry.owned('platform')
    const local = hasChat(platform.filter(({ active }) => active)) ? null : await ollama()
    if (local) list.push({ ...local.provider, baseUrl: '' })
    return hasChat(list) ? list : [...list, DEMONSTRATION, IMAGE_DEMONSTRATION]
  }

  const allowed = async (caller: Caller) => {
    const list = await listFor(caller)
    if (!caller.member) return { list, mayCode: false }
    const { mayUse } = await access.rightsOf(caller.member)
    return { list: list.filter(mayUse), mayCode: mayUse({ id: STANDARD_CODER, kind: 'code' }) }
  }

  const chosen = async ({ uid, member }: Caller, list: ModelProvider[]): Promise<ChoiceLevels> => {
    const choicesOf = async (owner: Owner) =>
      Object.fromEntries(
        Object.entries(await choices.of(owner)).filter(([, { p }]) => list.some(({ id }) => id === p)),
      ) as Choices
    const orgId = member && payerOf(member).orgId
    return {
      user: await choicesOf(`person:${uid}`),
      org: orgId ? await choicesOf(`org:${orgId}`) : {},
      platform: await choicesOf('platform'),
    }
  }

  /** The APIs that the caller may use, with the standard one marked. Empty only if the caller may use none. */
  const offered = async (caller: Caller): Promise<ModelProvider[]> => {
    const { list, mayCode } = await allowed(caller)
    const { user, org, platform } = await chosen(caller, list)
    const { p } = user.texto ?? org.texto ?? platform.texto ?? {}
    const standard = list.find(({ id }) => id === p) ?? list.find(({ kind }) => kind === 'chat')
    const marked = list.map(one => ({ ...one, isDefault: one === standard }))
    if (!standard || !mayCode || list.some(({ kind }) => kind === 'code')) return marked
    return [...marked, { ...standard, id: STANDARD_CODER, kind: 'code' as const, isDefault: false }]
  }

  /** Null if the API is removed, switched off or not for this caller. */
  const find = async (caller: Caller, id: string): Promise<UsableApi | null> => {
    if ([DEMONSTRATION.id, IMAGE_DEMONSTRATION.id, 'ollama'].includes(id)) {
      const provider = (await allowed(caller)).list.find(one => one.id === id)
      if (!provider) return null
      return id === 'ollama' ? ollama() : { provider, outside: demonstration, demonstration: true }
    }
    const api = await registry.usable(caller, id)
    return api && (await access.rightsOf(caller.member!)).mayUse(api.provider) ? api : null
  }

  return {
    registry,
    choices,
    /** Reaches addresses that people type. */
    outside: people,
    /** Reaches the vendors of project tools, team chats, web searches and image banks. */
    vendors: settings.TASK_TOOLS_URL ? sendAllTo(settings.TASK_TOOLS_URL, people) : people,
    /** Reaches web pages: public ones only, even where people may add private model servers. */
    pages,
    offered,
    /** All APIs that there are for an organisation's members, or with null for a SuperAdmin, whatever their rights are. */
    async allApisFor(orgId: string | null) {
      const anybody: Member = { uid: '', role: orgId ? 'member' : 'superadmin', orgId }
      const list = await listFor({ uid: '', token: {}, member: anybody })
      return list.map(({ id, label, kind }) => ({ id, label, kind }))
    },
    /** The choices at each level. A choice of an API that the caller can't use is left out, so that the next level's counts. */
    chosen: async (caller: Caller) => chosen(caller, (await allowed(caller)).list),
    find,
    /** The API for a kind of work, null if there is none, and the choice that led to it, if anybody made one. */
    async serving(caller: Caller, mode: AiMode) {
      const list = await offered(caller)
      const { user, org, platform } = await chosen(caller, list)
      const choice = user[mode] ?? org[mode] ?? platform[mode]
      const standard = list.find(({ isDefault }) => isDefault)
      return { choice, api: await find(caller, choice?.p || standard?.id || '') }
    },
    /** The API for the caller's coding agents; null if there is none, or if the caller may not use agents. */
    async coder(caller: Caller) {
      const list = await offered(caller)
      const coder = list.find(({ kind }) => kind === 'code')
      const api = coder?.id === STANDARD_CODER ? list.find(({ isDefault }) => isDefault) : coder
      return api ? find(caller, api.id) : null
    },
    async close() {
      strict.close()
      pages.close()
      operator.close()
      await registry.close()
    },
  }
}

export type Models = Awaited<ReturnType<typeof openModels>>
