import type { AiMode, ChoiceLevels, Choices, ModelProvider } from '../../common/models'
import type { Access } from '../access'
import { type Member, payerOf } from '../api/members'
import type { Caller } from '../api/route'
import type { Settings } from '../settings'
import type { Store } from '../store'
import { listModels } from './catalogue'
import { openChoices } from './choices'
import { demonstration } from './demonstration'
import { openKeyBox } from './keys'
import { ONLY_PUBLIC, type Outside, openOutside, toOne } from './outside'
import { type Owner, openRegistry, type UsableApi } from './registry'

/** What the service offers by itself, as records of the registry. */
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

/** Stands in while there is no API at all, so that the first start ends in a conversation. */
const DEMONSTRATION: ModelProvider = {
  ...BUILT_IN,
  id: 'demonstration',
  label: 'Demo',
  models: ['velmora-demo'],
  defaultModel: 'velmora-demo',
  vision: true,
  // What the web says is lost on it.
  nativeSearch: true,
}
const PAINTER: ModelProvider = { ...DEMONSTRATION, id: 'demonstration-image', kind: 'image', vision: false }

/** Only the console registers an API for coding agents. Without one they use the standard API, which is then offered twice. */
const STANDARD_CODER = 'standard-code'

/** What people call the APIs that nobody registered. */
export const UNREGISTERED = { ollama: 'Ollama', [DEMONSTRATION.id]: DEMONSTRATION.label }

/** Where an Ollama answers. */
export const ollamaAt = (host: string) => {
  // The same variable tells Ollama itself where to listen; 0.0.0.0 then means every address of this machine.
  const given = host.includes('://') ? host : `http://${host}`
  const written = URL.canParse(given) ? given : 'http://127.0.0.1'
  const url = new URL(written)
  if (url.hostname === '0.0.0.0') url.hostname = '127.0.0.1'
  // A parsed address has no port where the protocol's own one was written.
  if (url.protocol === 'http:' && !/:\d+(\/|$)/.test(written)) url.port = '11434'
  return url.origin
}

/** An Ollama on this machine, asked again when somebody looks at the models, at most every 15 seconds. */
const watchOllama = (outside: Outside, host: string) => {
  const baseUrl = `${ollamaAt(host)}/v1/chat/completions`
  let asked = Number.NEGATIVE_INFINITY
  let found: Promise<UsableApi | null> = Promise.resolve(null)
  const ask = async (): Promise<UsableApi | null> => {
    const place = { baseUrl, kind: 'chat', protocol: 'openai-chat' } as const
    // No Ollama is nothing wrong; most machines have none.
    const models = await listModels(outside, place).catch(() => null)
    if (!models?.length) return null
    return {
      provider: { ...BUILT_IN, id: 'ollama', label: UNREGISTERED.ollama, baseUrl, models, defaultModel: models[0] },
      outside,
    }
  }
  return () => {
    if (performance.now() - asked > 15_000) {
      asked = performance.now()
      found = ask()
    }
    return found
  }
}

/** Everything that people can talk with, and how. */
export const openModels = async (settings: Settings, store: Store, access: Access) => {
  const silence = settings.MODEL_SILENCE_SECONDS * 1000
  const operator = openOutside(true, silence)
  const strict = openOutside(false, silence)
  const pages = openOutside(false, silence, ONLY_PUBLIC)
  // Whether private addresses are allowed can end while the service runs.
  const people: Outside = (address, request) => (settings.privateModels ? operator : strict)(address, request)
  const registry = await openRegistry({
    store,
    keys: openKeyBox(settings.data, 'model-keys'),
    ways: { people, operator },
    every: settings.MODEL_LIST_SECONDS * 1000,
    lease: settings.DATABASE_URL ? 300_000 : 0,
  })
  await registry.setUp(settings.modelApis)
  const choices = await openChoices(store)
  // Beside another copy of the service there may be another one, or none.
  const ollama = settings.DATABASE_URL ? async () => null : watchOllama(operator, settings.OLLAMA_HOST)
  const chats = (list: ModelProvider[]) => list.some(({ kind }) => kind === 'chat')

  /** Everything that there is for somebody, whether they may use it or not. */
  const listFor = async (caller: Caller) => {
    const list = await registry.offered(caller)
    if (!caller.member) return list
    const platform = await registry.owned('platform')
    const local = chats(platform.filter(({ active }) => active)) ? null : await ollama()
    if (local) list.push({ ...local.provider, baseUrl: '' })
    return chats(list) ? list : [...list, DEMONSTRATION, PAINTER]
  }

  const allowed = async (caller: Caller) => {
    const list = await listFor(caller)
    if (!caller.member) return { list, mayCode: false }
    const { mayUse } = await access.rightsOf(caller.member)
    return { list: list.filter(mayUse), mayCode: mayUse({ id: STANDARD_CODER, kind: 'code' }) }
  }

  const chosen = async ({ uid, member }: Caller, list: ModelProvider[]): Promise<ChoiceLevels> => {
    const at = async (owner: Owner) =>
      Object.fromEntries(
        Object.entries(await choices.of(owner)).filter(([, { p }]) => list.some(({ id }) => id === p)),
      ) as Choices
    const orgId = member && payerOf(member).orgId
    return {
      user: await at(`person:${uid}`),
      org: orgId ? await at(`org:${orgId}`) : {},
      platform: await at('platform'),
    }
  }

  /** What somebody may use now, the one to begin with marked; empty only for who may use nothing. */
  const offered = async (caller: Caller): Promise<ModelProvider[]> => {
    const { list, mayCode } = await allowed(caller)
    const { user, org, platform } = await chosen(caller, list)
    const { p } = user.texto ?? org.texto ?? platform.texto ?? {}
    const standard = list.find(({ id }) => id === p) ?? list.find(({ kind }) => kind === 'chat')
    const marked = list.map(one => ({ ...one, isDefault: one === standard }))
    if (!standard || !mayCode || list.some(({ kind }) => kind === 'code')) return marked
    return [...marked, { ...standard, id: STANDARD_CODER, kind: 'code' as const, isDefault: false }]
  }

  /** Null: removed, switched off, or not this person's to use. */
  const find = async (caller: Caller, id: string): Promise<UsableApi | null> => {
    if ([DEMONSTRATION.id, PAINTER.id, 'ollama'].includes(id)) {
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
    /** The way to addresses that people type. */
    outside: people,
    /** The way to the vendors of tools, chats, searches and pictures. */
    vendors: settings.TASK_TOOLS_URL ? toOne(settings.TASK_TOOLS_URL, people) : people,
    /** The way to the pages that people name, which are public, whatever model servers may be added. */
    pages,
    offered,
    /** What there is for the people of an organisation, or with none for the platform's, whether they may use it or not. */
    async stock(orgId: string | null) {
      const anybody: Member = { uid: '', role: orgId ? 'member' : 'superadmin', orgId }
      const list = await listFor({ uid: '', token: {}, member: anybody })
      return list.map(({ id, label, kind }) => ({ id, label, kind }))
    },
    /** Only choices of something that is offered: a removed API makes way for the next level's. */
    chosen: async (caller: Caller) => chosen(caller, (await allowed(caller)).list),
    find,
    /** The API that serves a kind of work, with the choice that named it; null where there is none. */
    async serving(caller: Caller, mode: AiMode) {
      const list = await offered(caller)
      const { user, org, platform } = await chosen(caller, list)
      const choice = user[mode] ?? org[mode] ?? platform[mode]
      const standard = list.find(({ isDefault }) => isDefault)
      return { choice, api: await find(caller, choice?.p || standard?.id || '') }
    },
    /** The API of somebody's coding agents; null where there is none, or where agents are switched off. */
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
