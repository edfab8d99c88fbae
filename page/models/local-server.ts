import { parsed } from '../../common/json'
import { keep, kept } from '../kernel/kept'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { getCurrentProvider, modeloCatalogoValido } from './providers'
import { catalogoModelIds } from './registry'

const ADDRESS = 'velmora-local-llm-url'
const MODELS = 'velmora-local-models'
/** How long an automatically loaded list counts as new, in ms. */
const FRESH = 300_000

/** An address with a scheme and without slashes at its end; empty for none. */
export const normalizarLocalUrl = (url: string) => withScheme(url).replace(/\/+$/, '')

const withScheme = (url: string) => {
  // People copy the address from other programs, which want it with the "/v1" of the API.
  const text = url.trim().replace(/\/v1\/*$/, '')
  return text && !/^https?:\/\//i.test(text) ? `http://${text}` : text
}

export const saveLocalLlmUrl = (url: string) => {
  state.LOCAL_LLM_URL = withScheme(url)
  keep(ADDRESS, state.LOCAL_LLM_URL)
}

/**
 * The error for a server that the browser blocks. Pages that came over https can't reach one without https, unless it is on the
 * same computer, and in Safari not even then.
 */
export const keptFrom = (url: string) => {
  if (location.protocol !== 'https:') return
  const refused = navigator.vendor.startsWith('Apple') ? /^http:/i : /^http:\/\/(?!localhost\b|127\.)/i
  if (!refused.test(normalizarLocalUrl(url))) return
  return failure(
    'Uma página https só alcança um servidor http neste computador (localhost), e só no Chrome, no Edge e no Firefox. O programa de desktop do Velmora alcança qualquer um; os navegadores, um servidor com https.',
  )
}

/** Gives the local channel the models of the local server. */
export const aplicarCatalogoLocal = (url: string, models: string[]) => {
  const local = state.localSettings.providers.find(one => one.provider === 'local')
  if (!local || !models.length) return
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
  const { url, models } = parsed<{ url?: string; models?: unknown }>(kept(MODELS)) ?? {}
  if (url && url === normalizarLocalUrl(state.LOCAL_LLM_URL)) aplicarCatalogoLocal(url, catalogoModelIds(models))
}

interface Discovery {
  url: string
  abort: AbortController
  models: Promise<string[]>
}
let running: Discovery | null = null
let lastTry = { url: '', at: 0 }

const listAt = async (address: string, signal: AbortSignal) => {
  const answer = await fetch(address, { signal })
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
  const { models, data } = (await answer.json()) ?? {}
  const list = models ?? data
  if (!Array.isArray(list)) throw new Error('Catálogo local inválido.')
  // Requests need the id; a model that has one may have a display name, too.
  return catalogoModelIds(list.map(one => one?.id || one?.name || one?.model))
}

/** The models of a local server. Ollama lists them in a form of its own, most other servers in OpenAI's. */
export const listLocalModels = (url: string, signal: AbortSignal) => {
  // Both at the same time: if the computer is off, each request takes seconds to fail.
  const others = listAt(`${url}/v1/models`, signal)
  others.catch(() => {})
  return listAt(`${url}/api/tags`, signal).catch(() => others)
}

export const stopLocalDiscovery = () => {
  running?.abort.abort()
  running = null
}

/**
 * Asks the local server for its models, and gives them to the local channel. Without `wanted`, it only does so while that channel
 * is selected, at most every five minutes, and never rejects. With `wanted`, the person asked for it: it rejects on failure, and
 * stores the address if `wanted` still returns true. Resolves to null if the response no longer counts.
 */
export const refreshLocalLlmCatalog = async (
  address = state.LOCAL_LLM_URL,
  wanted?: () => boolean,
): Promise<string[] | null> => {
  const url = normalizarLocalUrl(address)
  if (!url) return null
  if (!wanted) {
    if (!state.currentUser || document.hidden || getCurrentProvider()?.provider !== 'local') return null
    if (running?.url !== url && lastTry.url === url && Date.now() - lastTry.at < FRESH) return null
  }
  if (running?.url !== url) {
    running?.abort.abort()
    const abort = new AbortController()
    const late = setTimeout(() => abort.abort(), 5000)
    const mine: Discovery = { url, abort, models: listLocalModels(url, abort.signal) }
    running = mine
    lastTry = { url, at: Date.now() }
    mine.models
      .catch(() => {})
      .finally(() => {
        clearTimeout(late)
        if (running === mine) running = null
      })
  }
  const asked = running!.models
  const { currentUser: user, featuresEpoch: epoch } = state
  const stillCounts = () =>
    state.currentUser === user &&
    state.featuresEpoch === epoch &&
    (wanted ? wanted() : normalizarLocalUrl(state.LOCAL_LLM_URL) === url)
  try {
    const models = await asked
    if (!stillCounts()) return null
    if (wanted) saveLocalLlmUrl(url)
    if (models.length) {
      aplicarCatalogoLocal(url, models)
      keep(MODELS, JSON.stringify({ url, models }))
    }
    return models
  } catch (error) {
    if (wanted && stillCounts()) throw error
    return null
  }
}
