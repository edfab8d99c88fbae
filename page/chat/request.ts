import type { AiMode } from '../../common/models'
import { state } from '../kernel/state'
import { normalizarLocalUrl } from '../models/local-server'
import { aiModo } from '../models/modes'
import { getCurrentModel, getCurrentProvider, modeloCatalogoValido } from '../models/providers'
import { providerFor } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { effortWebSalvo } from './effort'
import { modeConfig } from './instructions'

/**
 * Where a request to a model goes and whom it is for, fixed when the person acts. It is never looked up again from the
 * screen, which may show another thread by then.
 */
export interface ModelRequest {
  /** The thread that asks. The answer is written into it. */
  thread: Thread | null
  /** "local" goes straight to the person's own model server. A Vault thread has no other channel. */
  channel: 'cloud' | 'local'
  /** The registry id that the backend knows; "local" for the local channel. */
  provider: string
  model: string
  mode: 'texto' | 'codigo' | 'imagem'
  temperature?: number
  effort: 'low' | 'medium' | 'high'
  tracker: boolean
  search: boolean
  /** Address of the local model server at that moment. */
  localUrl: string
  /** `featuresEpoch` at that moment. Once `state` has another one, another account may be signed in. */
  epoch: number
}

/** The request settings of a thread, as selected now. `work` is for a kind of work that may have its own AI in the account. */
export const requestFor = (thread: Thread | null, work?: AiMode): ModelRequest => {
  const provider = providerFor(thread)
  const channel = provider?.provider === 'local' ? 'local' : 'cloud'
  const mode = (thread ? thread.mode : state.currentMode) ?? 'texto'
  const request: ModelRequest = {
    thread,
    channel,
    provider: provider?.provider ?? '',
    model: provider === getCurrentProvider() ? getCurrentModel() : modeloCatalogoValido(provider),
    mode,
    temperature: modeConfig(mode).temperature,
    effort: effortWebSalvo(),
    tracker: thread ? thread.tracker === true : state.trackerEnabled,
    search: channel === 'cloud' && state.userFeatures.busca !== false,
    localUrl: normalizarLocalUrl(state.LOCAL_LLM_URL),
    epoch: state.featuresEpoch,
  }
  // The account may have a separate AI for code, too. It never replaces the person's own server.
  const kind = work ?? (mode === 'codigo' ? mode : undefined)
  const modeAi = kind && channel === 'cloud' ? aiModo(kind) : null
  if (!modeAi?.p) return request
  const chosen = state.localSettings.providers.find(one => one.provider === modeAi.p)
  return { ...request, provider: modeAi.p, model: modeAi.m || modeloCatalogoValido(chosen), temperature: undefined }
}
