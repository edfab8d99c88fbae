import { newEvent } from '../../common/event'
import type { ModelProvider } from '../../common/models'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { catalogoModelIds } from './registry'
import { isLocal, type Provider } from './settings'

declare module '../kernel/state' {
  interface State {
    /** The chosen chat provider; null for the default one. */
    currentProviderId: string | null
    currentModelId: string
    /** Image APIs have a selection of their own. */
    currentImageProviderId: string | null
    currentImageModelId: string
    /** Whether the person has selected an image API or its model since the page was opened. Until then, the default is selected. */
    hasChosenImageAi: boolean
    /** The account's registry of APIs, from which the lists are made; null until it has loaded. */
    llmProviders: ModelProvider[] | null
    /** True once the account's registry has loaded. Before, the chat list holds only the local channel. */
    providersRegistroCarregado: boolean
    /** The local channel is selected because nothing else was on offer: the first cloud API replaces it. */
    catalogoLocalAutomatico: boolean
  }
}
accountState(() => ({
  currentProviderId: null,
  currentModelId: '',
  currentImageProviderId: null,
  currentImageModelId: '',
  hasChosenImageAi: false,
  llmProviders: null,
  providersRegistroCarregado: false,
  catalogoLocalAutomatico: false,
}))

const pick = (list: Provider[], id?: string | null) =>
  list.find(one => one.id === id) ?? list.find(one => one.isDefault) ?? list[0] ?? null

export const getProviderById = (id: string | null) => state.localSettings.providers.find(one => one.id === id) ?? null

/** The fields of the two selections, one for conversations and one for images. */
const CHAT = { list: 'providers', id: 'currentProviderId', model: 'currentModelId' } as const
const IMAGE = { list: 'imageProviders', id: 'currentImageProviderId', model: 'currentImageModelId' } as const
type Selection = typeof CHAT | typeof IMAGE

const chosen = ({ list, id }: Selection) => pick(state.localSettings[list], state[id])

/** The selected chat provider. A request reads it once, when the person acts: the selection may change while it runs. */
export const getCurrentProvider = () => chosen(CHAT)
export const getCurrentImageProvider = () => chosen(IMAGE)

export const getProviderModels = (provider?: Provider | null) => provider?.models ?? []

/** The model to use for a provider, given the one that was chosen; empty when it has none. */
export const modeloCatalogoValido = (
  provider: Pick<ModelProvider, 'models' | 'modelsComplete' | 'defaultModel' | 'modelUpdate'> | Provider | null = null,
  chosen = '',
): string => {
  if (!provider) return ''
  const models = catalogoModelIds(provider.models)
  const isComplete = provider.modelsComplete !== false && models.length > 0
  const isValid = (id?: string) =>
    !!id && (isComplete ? models.includes(id) : !provider.modelUpdate?.removed?.includes(id))
  const defaultModel = provider.defaultModel || ('model' in provider ? provider.model : '')
  return [chosen, defaultModel, ...models].find(isValid) ?? ''
}

/** The selected model, if the current provider offers it; or else a valid one, which is then selected. */
const chosenModel = (choice: Selection) => {
  const provider = chosen(choice)
  if (!provider) return ''
  const { model } = choice
  if (!getProviderModels(provider).includes(state[model])) state[model] = modeloCatalogoValido(provider, state[model])
  return state[model]
}
export const getCurrentModel = () => chosenModel(CHAT)
export const getCurrentImageModel = () => chosenModel(IMAGE)

/** In the Image mode the selectors offer the image APIs. */
export const isImageMode = () => state.currentMode === 'imagem'

/** Applies the person's own selection, in the current mode. From then on, the account's preferred model doesn't replace it. */
const applySelection = (change: (choice: Selection) => void) => {
  state.aiModoTextoAplicado = true
  state.catalogoLocalAutomatico = false
  state.hasChosenImageAi ||= isImageMode()
  change(isImageMode() ? IMAGE : CHAT)
  redraw()
}

/** Selects a provider, with its default model. */
export const chooseProvider = (provider: string) =>
  applySelection(({ id, model }) => Object.assign(state, { [id]: provider, [model]: '' }))

export const chooseModel = (name: string) =>
  applySelection(({ model }) => {
    state[model] = name
  })

/** The id of the first provider that isn't the local channel. */
export const cloudProviderId = () => state.localSettings.providers.find(one => !isLocal(one))?.id ?? null

/** Whether the open thread is a Vault one: then only the local channel may be selected. */
export const catalogoEmCofre = () => state.threads?.find(thread => thread.id === state.activeThreadId)?.kind === 'cofre'

/** The entries of one kind of API, in the registry's order. */
const entries = (registry: ModelProvider[], kind: 'chat' | 'image'): Provider[] => {
  const active = registry.filter(record => record.active !== false && (record.kind || 'chat') === kind)
  const hasDefault = active.some(record => record.isDefault === true)
  return active.map((record, at) => {
    const models = catalogoModelIds(record.models)
    const modelsComplete = models.length > 0 && record.modelsComplete !== false
    const defaultModel = record.defaultModel ?? ''
    const model = (modelsComplete && !models.includes(defaultModel) ? '' : defaultModel) || models[0] || ''
    return {
      id: `prov_${record.id}`,
      provider: record.id,
      name: record.label || record.id,
      model,
      models: models.length ? models : model ? [model] : [],
      modelsComplete,
      isDefault: hasDefault ? record.isDefault === true : at === 0,
      nativeSearch: record.nativeSearch === true,
      vision: record.vision === true,
      visionModel: record.visionModel ?? '',
      modelUpdate: record.modelUpdate,
    }
  })
}

const changes = newEvent<[registry: ModelProvider[] | null]>()

/** Adds a listener for changes of the account's registry. It gets null when the session has ended. */
export const onCatalogo = changes.on

/** Selects a provider, and keeps the model if it still exists. Returns whether the person's selection was lost. */
const select = ({ id, model }: Selection, provider: Provider | null) => {
  const { [id]: before, [model]: modelBefore } = state
  state[id] = provider?.id ?? null
  state[model] = modeloCatalogoValido(provider, state[id] === before ? modelBefore : '')
  return !!before && (before !== state[id] || (!!modelBefore && modelBefore !== state[model]))
}

/** Rebuilds the chat and image lists from the account's registry. The selection stays if it still exists. */
export const aplicarLlmProviders = (registry: ModelProvider[]) => {
  const { localSettings: settings, llmProviders: before, currentProviderId } = state
  const local = settings.providers.filter(isLocal)
  const isAutomatic = state.catalogoLocalAutomatico && isLocal(getProviderById(currentProviderId))
  settings.providers = [...entries(registry, 'chat'), ...local]
  settings.imageProviders = entries(registry, 'image')
  state.llmProviders = registry

  const isVault = catalogoEmCofre()
  const chat = isVault ? (local[0] ?? null) : pick(settings.providers, isAutomatic ? null : currentProviderId)
  state.catalogoLocalAutomatico = isLocal(chat) && !isVault && (isAutomatic || chat?.id !== currentProviderId)
  const isChatGone = select(CHAT, chat) && !isAutomatic && !isVault
  const isImageGone = select(IMAGE, chosen(IMAGE))
  state.providersRegistroCarregado = true
  redraw()
  if (isChatGone || isImageGone) coopToast(t('Modelo indisponível; seleção atualizada.'))
  if (JSON.stringify(registry) !== JSON.stringify(before)) changes.tell(registry)
}

/** Forgets the registry when the account's session has ended or changed; with `withLists`, also what was made from it. */
export const clearCatalogo = (withLists: boolean) => {
  state.llmProviders = null
  state.providersRegistroCarregado = false
  state.catalogoLocalAutomatico = false
  if (withLists) {
    state.localSettings.providers = state.localSettings.providers.filter(isLocal)
    state.localSettings.imageProviders = []
    state.currentProviderId = state.currentImageProviderId = null
    state.currentModelId = state.currentImageModelId = ''
  }
  changes.tell(null)
}
