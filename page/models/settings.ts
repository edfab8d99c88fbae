import type { ModelUpdate } from '../../common/models'
import { kept } from '../kernel/kept'
import { accountState, state } from '../kernel/state'

/** An entry of the chat or image list: made from a registry record, or the local channel. */
export interface Provider {
  /** "prov_" and the registry id. It never leaves the page; `provider` does. */
  id: string
  /** The registry id that requests name; "local" for the local channel. */
  provider: string
  name: string
  model: string
  models: string[]
  isDefault: boolean
  vision?: boolean
  visionModel?: string
  /** It searches the web itself. */
  nativeSearch?: boolean
  /** A registry never replaces it when the person chose it. */
  private?: boolean
  modelsComplete?: boolean
  defaultModel?: string
  modelUpdate?: ModelUpdate | null
  /** The local server that the models were listed by. */
  catalogUrl?: string
}

/** The channel to the model server on the person's own network. It goes there directly, never through the backend. */
export const localChannel = (): Provider => ({
  id: 'prov_local',
  name: 'Qwen Local',
  provider: 'local',
  model: 'qwen3.6:27b',
  models: ['qwen3.6:27b'],
  isDefault: false,
  private: true,
})

export const isLocal = (one?: Provider | null) => one?.provider === 'local'

declare module '../kernel/state' {
  interface State {
    localSettings: { providers: Provider[]; imageProviders: Provider[]; [setting: string]: unknown }
    /** Address of this device's own model server; empty for none. The backend never hears of it. */
    LOCAL_LLM_URL: string
  }
}
accountState(() => ({ localSettings: { providers: [localChannel()], imageProviders: [] }, LOCAL_LLM_URL: '' }))

/** Takes up the stored settings. Their provider lists are old copies of the registry: those in memory stand. */
export const restoreSettings = (stored?: object) => {
  const { llm, imageGen, vision, upscale, transcribe, ...rest } = { ...state.localSettings, ...stored } as Record<
    string,
    unknown
  >
  const { providers, imageProviders } = state.localSettings
  state.localSettings = { ...rest, providers, imageProviders }
  state.LOCAL_LLM_URL = kept('velmora-local-llm-url') ?? ''
}
