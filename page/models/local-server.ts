import { parseJson } from '../../common/json'
import { mayChat } from '../../common/models'
import { t, translatedError } from '../kernel/language'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { getCurrentProvider, getProviderById, modeloCatalogoValido } from './providers'
import { catalogoModelIds } from './registry'

const ADDRESS = 'velmora-local-llm-url'
const MODELS = 'velmora-local-models'
/** How long an automatically loaded list counts as new, in ms. */
const FRESH_MS = 300_000

/** The address of a local server with a scheme, and without "/v1" or slashes at its end; empty for none. */
export const normalizarLocalUrl = (url: string) => withScheme(url).replace(/\/+$/, '')

const withScheme = (url: string) => {
  // People copy the address from other programs, which want it with the "/v1" of the API.
  const text = url.trim().replace(/\/v1\/*$/, '')
  return text && !/^https?:\/\//i.test(text) ? `http://${text}` : text
}

const useAddress = (url: string) => {
  const hasMoved = normalizarLocalUrl(url) !== normalizarLocalUrl(state.LOCAL_LLM_URL)
  state.LOCAL_LLM_URL = url
  if (hasMoved) services.code?.codeServidorMudou()
}

export const saveLocalLlmUrl = (url: string) => {
  writeLocal(ADDRESS, withScheme(url))
  useAddress(withScheme(url))
}

/**
 * The error for a server that the browser blocks. Pages that came over https can't reach one without https, unless it is on the
 * same computer, and in Safari not even then.
 */
export const blockedServerError = (url: string) => {
  if (location.protocol !== 'https:') return
  const refused = navigator.vendor.startsWith('Apple') ? /^http:/i : /^http:\/\/(?!localhost\b|127\.)/i
  if (!refused.test(normalizarLocalUrl(url))) return
  return translatedError(
    'Uma página https só alcança um servidor http neste computador (localhost), e só no Chrome, no Edge e no Firefox. O programa de desktop do Velmora alcança qualquer um; os navegadores, um servidor com https.',
  )
}

/** Gives the local channel the models of the local server. */
export const aplicarCatalogoLocal = (url: string, listed: string[]) => {
  const local = state.localSettings.providers.find(one => one.provider === 'local')
  if (!local || !listed.length) return
  // The first model is the default. Those whose names don't sound like chats come last, but stay on offer: people name their own.
  const models = [...listed.filter(mayChat), ...listed.filter(id => !mayChat(id))]
  const selected = getCurrentProvider() === local
  // Until a server has listed its models, the selected one is a placeholder that nobody chose.
  const isFirst = !local.catalogUrl
  const { currentModelId: before } = state
  Object.assign(local, {
    models,
    modelsComplete: true,
    model: models.includes(local.model) ? local.model : models[0],
    catalogUrl: url,
  })
  if (selected) {
    state.currentModelId = modeloCatalogoValido(local, before)
    if (!isFirst && before && before !== state.currentModelId) coopToast(t('Modelo indisponível; seleção atualizada.'))
  }
  redraw()
}

/** Restores the last known models of the local server, until it is asked again. */
export const restoreLocalLlmCatalog = () => {
  const { url, models } = parseJson<{ url?: string; models?: unknown }>(readLocal(MODELS)) ?? {}
  if (url && url === normalizarLocalUrl(state.LOCAL_LLM_URL)) aplicarCatalogoLocal(url, catalogoModelIds(models))
}

// When the address changes in another window, the old server must not get any more prompts from this one either.
globalThis.addEventListener?.('storage', ({ key }) => {
  if (!state.currentUser || (key !== ADDRESS && key !== MODELS)) return
  if (key === ADDRESS) useAddress(readLocal(ADDRESS) ?? '')
  restoreLocalLlmCatalog()
  redraw()
})

interface Discovery {
  url: string
  abort: AbortController
  models: Promise<string[]>
}
let running: Discovery | null = null
let lastTry = { url: '', at: 0 }

/**
 * Whether the server says that a model only compares texts, and can't answer. Ollama names what each model can do, or in older
 * versions only its family: those named after BERT can't answer.
 */
const isForEmbeddings = (one?: { capabilities?: unknown; details?: { family?: string } }) => {
  const abilities = Array.isArray(one?.capabilities) ? one.capabilities : []
  return abilities.includes('embedding') ? !abilities.includes('completion') : /bert/.test(one?.details?.family ?? '')
}

const listAt = async (address: string, signal: AbortSignal) => {
  const response = await fetch(address, { signal })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const { models, data } = (await response.json()) ?? {}
  const list = models ?? data
  if (!Array.isArray(list)) throw new Error('Catálogo local inválido.')
  // Requests need the id; a model that has one may have a display name, too.
  return catalogoModelIds(list.filter(one => !isForEmbeddings(one)).map(one => one?.id || one?.name || one?.model))
}

/** The models of a local server. Ollama lists them in a form of its own, most other servers in OpenAI's. */
export const listLocalModels = (url: string, signal: AbortSignal) => {
  // Both at the same time: if the computer is off, each request takes seconds to fail.
  const openAiList = listAt(`${url}/v1/models`, signal)
  openAiList.catch(() => {})
  return listAt(`${url}/api/tags`, signal).catch(() => openAiList)
}

/** Gives the local channel the models that its server has listed, now and after the next start. */
const keepModels = (url: string, models: string[]) => {
  if (!models.length || normalizarLocalUrl(state.LOCAL_LLM_URL) !== url) return
  aplicarCatalogoLocal(url, models)
  writeLocal(MODELS, JSON.stringify({ url, models }))
}

export const stopLocalDiscovery = () => {
  running?.abort.abort()
  running = null
}

/**
 * Asks the local server for its models, and gives them to the local channel. Without `isStillWanted`, it only does so while that
 * channel is selected, at most every five minutes, and never rejects. With it, the person asked for the models: it rejects on
 * failure, and stores the address if `isStillWanted()` is true by then. Resolves to null if the response no longer counts.
 */
export const refreshLocalLlmCatalog = async (
  address = state.LOCAL_LLM_URL,
  isStillWanted?: () => boolean,
): Promise<string[] | null> => {
  const url = normalizarLocalUrl(address)
  if (!url) return null
  if (!isStillWanted) {
    if (!state.currentUser || document.hidden || getCurrentProvider()?.provider !== 'local') return null
    if (running?.url !== url && lastTry.url === url && Date.now() - lastTry.at < FRESH_MS) return null
  }
  if (running?.url !== url) {
    running?.abort.abort()
    const abort = new AbortController()
    const timeout = setTimeout(() => abort.abort(), 5000)
    const discovery: Discovery = { url, abort, models: listLocalModels(url, abort.signal) }
    running = discovery
    lastTry = { url, at: Date.now() }
    discovery.models
      .catch(() => {})
      .finally(() => {
        clearTimeout(timeout)
        if (running === discovery) running = null
      })
  }
  const listing = running!.models
  const { currentUser: user, featuresEpoch: epoch } = state
  const stillCounts = () =>
    state.currentUser === user &&
    state.featuresEpoch === epoch &&
    (isStillWanted ? isStillWanted() : normalizarLocalUrl(state.LOCAL_LLM_URL) === url)
  try {
    const models = await listing
    if (!stillCounts()) return null
    if (isStillWanted) saveLocalLlmUrl(url)
    keepModels(url, models)
    return models
  } catch (error) {
    if (isStillWanted && stillCounts()) throw error
    return null
  }
}

/**
 * The model to ask at a local server. Until that server has listed its models, the `chosen` one is a placeholder, or belongs to
 * the server from before. With `hasChanged`, the server is asked for its models again.
 */
export const findLocalModel = async (url: string, chosen: string, signal: AbortSignal, hasChanged = false) => {
  const local = getProviderById('prov_local')
  if (!local || !url) return chosen
  if (hasChanged || local.catalogUrl !== url) {
    const signalOrTimeout = AbortSignal.any([signal, AbortSignal.timeout(5000)])
    keepModels(url, await listLocalModels(url, signalOrTimeout).catch(() => []))
  }
  return local.catalogUrl === url ? modeloCatalogoValido(local, chosen) : chosen
}
