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
  /** A registry never replaces it when the person chose it. */
  private?: boolean
  modelsComplete?: boolean
  defaultModel?: string
  modelUpdate?: { unread?: boolean; added?: string[]; removed?: string[]; at?: number } | null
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

declare module '../kernel/state' {
  interface State {
    localSettings: { providers: Provider[]; imageProviders: Provider[]; [setting: string]: unknown }
    /** Address of this device's own model server; empty for none. The backend never hears of it. */
    LOCAL_LLM_URL: string
  }
}
accountState(() => ({ localSettings: { providers: [localChannel()], imageProviders: [] }, LOCAL_LLM_URL: '' }))

/** Takes up the stored settings. A stored provider list is an old copy of the registry, so it starts again. */
export const restoreSettings = (stored?: object) => {
  const { llm, imageGen, vision, upscale, transcribe, ...kept } = { ...state.localSettings, ...stored } as Record<
    string,
    unknown
  >
  state.localSettings = { ...kept, providers: [localChannel()], imageProviders: state.localSettings.imageProviders }
  try {
    state.LOCAL_LLM_URL = localStorage.getItem('velmora-local-llm-url') ?? ''
  } catch {
    state.LOCAL_LLM_URL = ''
  }
}
