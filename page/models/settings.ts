import type { ModelUpdate } from '../../common/models'
import { readLocal } from '../kernel/local-storage'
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
  /** Whether the API searches the web itself. */
  nativeSearch?: boolean
  /** True for the local channel. While it is selected, the account's preferred model doesn't replace it. */
  private?: boolean
  modelsComplete?: boolean
  defaultModel?: string
  modelUpdate?: ModelUpdate | null
  /** The address of the local server that listed the models. */
  catalogUrl?: string
}

/** The channel to the model server on the person's own network. Requests go there directly, never through the backend. */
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
    /** Address of this device's own model server; empty for none. It is never sent to the backend. */
    LOCAL_LLM_URL: string
  }
}
accountState(() => ({ localSettings: { providers: [localChannel()], imageProviders: [] }, LOCAL_LLM_URL: '' }))

/** Restores the stored settings without obsolete fields, and without the provider lists, which are old copies of the registry. */
export const restoreSettings = (stored?: object) => {
  const { llm, imageGen, vision, upscale, transcribe, ...rest } = { ...state.localSettings, ...stored } as Record<
    string,
    unknown
  >
  const { providers, imageProviders } = state.localSettings
  state.localSettings = { ...rest, providers, imageProviders }
  state.LOCAL_LLM_URL = readLocal('velmora-local-llm-url') ?? ''
}
