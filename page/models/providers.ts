import { accountState, state } from '../kernel/state'
import type { Provider } from './settings'

declare module '../kernel/state' {
  interface State {
    /** The chosen chat provider; null for the default one. */
    currentProviderId: string | null
    currentModelId: string
    /** The image APIs and their choice stand apart. */
    currentImageProviderId: string | null
    currentImageModelId: string
    /** True once the account's registry arrived; before, the chat list holds only the local channel. */
    providersRegistroCarregado: boolean
    /** What the organisation adds to every system prompt. */
    orgPromptExtra: string
    /** Switches of the account; an absent one is on. */
    userFeatures: Record<string, boolean>
    /** Goes up with every change of the signed-in account: what began under another number is dropped. */
    featuresEpoch: number
  }
}
accountState(() => ({
  currentProviderId: null,
  currentModelId: '',
  currentImageProviderId: null,
  currentImageModelId: '',
  providersRegistroCarregado: false,
  orgPromptExtra: '',
  userFeatures: {},
  featuresEpoch: (state.featuresEpoch ?? 0) + 1,
}))

const first = (list: Provider[]) => list.find(one => one.isDefault) ?? list[0] ?? null

export const getDefaultProvider = () => first(state.localSettings.providers)

export const getProviderById = (id: string | null) => state.localSettings.providers.find(one => one.id === id) ?? null

/** The provider that the person sees selected. A request takes it once, when the person acts. */
export const getCurrentProvider = () => getProviderById(state.currentProviderId) ?? getDefaultProvider()

export const getProviderModels = (provider?: Provider | null): string[] =>
  provider?.models?.length ? provider.models : provider?.model ? [provider.model] : []

/** The model to use for a provider, given the one that was chosen; empty when it has none. */
export const modeloCatalogoValido = (provider: Provider | null | undefined, chosen = ''): string => {
  if (!provider) return ''
  const models = provider.models ?? []
  const complete = provider.modelsComplete !== false && models.length > 0
  const valid = (id?: string) => !!id && (complete ? models.includes(id) : !provider.modelUpdate?.removed?.includes(id))
  const standard = provider.defaultModel || provider.model
  return [chosen, standard, ...models].find(valid) ?? ''
}

/** The chosen model, if the current provider offers it; else a valid one, which is then the choice. */
export const getCurrentModel = () => {
  const provider = getCurrentProvider()
  if (!provider) return ''
  if (!getProviderModels(provider).includes(state.currentModelId)) {
    state.currentModelId = modeloCatalogoValido(provider, state.currentModelId)
  }
  return state.currentModelId
}

/** The first provider that is not this device's own. */
export const cloudProviderId = () => state.localSettings.providers.find(one => one.provider !== 'local')?.id ?? null
