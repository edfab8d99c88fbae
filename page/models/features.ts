import { type AccountFeatures, choices, features } from '../../common/models'
import { callService } from '../account/call-service'
import { currentIdentity, fbAuthAvailable, initFirebase } from '../account/firebase'
import type { User } from '../account/user'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { refreshLocalLlmCatalog, stopLocalDiscovery } from './local-server'
import { aiModo } from './modes'
import {
  aplicarLlmProviders,
  catalogoEmCofre,
  clearCatalogo,
  getCurrentModel,
  getCurrentProvider,
  modeloCatalogoValido,
} from './providers'
import { readFeatures } from './registry'

declare module '../kernel/state' {
  interface State {
    /** What the organisation, or else the platform, adds to every system prompt. */
    orgPromptExtra: string
    /** The platform's instructions, which replace `orgPromptExtra` where people outside the organisation read the answer. */
    promptForOthers: string
    /** Switches of the account; an absent one is on. */
    userFeatures: Record<string, boolean>
    /** Goes up whenever the signed-in account changes. Responses to requests from before are dropped. */
    featuresEpoch: number
    /** True once the account's preferred model for text was considered, or the person selected one: the selection then stays. */
    aiModoTextoAplicado: boolean
  }
}
accountState(() => ({
  orgPromptExtra: '',
  promptForOthers: '',
  userFeatures: {},
  featuresEpoch: (state.featuresEpoch ?? 0) + 1,
  aiModoTextoAplicado: false,
}))

const USER_FEATURES_TTL = 300_000
/** After a failed request, or without any API: the person may be waiting for the network, or for an API to be added. */
const WAITING_TTL = 15_000
const REQUEST_TIMEOUT_MS = 20_000

/** The account that the responses belong to. Without one, nothing is loaded. */
let session: User['userId'] | null = null
/** The last valid response of the session. */
let cache: AccountFeatures | null = null
/** The running request, which all callers share. */
let flight: { abort: AbortController; answer: Promise<AccountFeatures | null> } | null = null
/** Goes up when the service's data has changed. A response from before is dropped. */
let revision = 0
let lastStart = 0
/** How long after `lastStart` the next request is due, in ms. */
let interval = WAITING_TTL
let timer = 0

/** Whether the person is also signed in at the hosted identity service, without which the backend refuses requests. */
const userFeaturesAuthenticated = () =>
  session != null && state.currentUser?.userId === session && fbAuthAvailable() && currentIdentity()?.uid === session

export const isFeaturesSession = ({ userId }: User) => session === userId

/** Ends the last session, whose running requests are dropped, and begins one for `user` if there is one. */
export const userFeaturesSessionChanged = (user?: User) => {
  const hadSession = session != null
  session = user?.userId ?? null
  state.featuresEpoch++
  cache = null
  lastStart = 0
  clearTimeout(timer)
  flight?.abort.abort()
  flight = null
  stopLocalDiscovery()
  state.aiModosRaw = {}
  state.aiModoTextoAplicado = false
  if (hadSession || !user) {
    state.orgPromptExtra = ''
    state.promptForOthers = ''
    state.userFeatures = {}
  }
  clearCatalogo(hadSession || !user)
}

/** Selects the model that the account prefers for text, unless the local channel or a Vault thread is in use. */
export const applyPreferredModel = () => {
  const { p, m } = aiModo('texto')
  const provider = state.localSettings.providers.find(one => one.provider === p)
  if (!provider || provider.private || catalogoEmCofre() || getCurrentProvider()?.private) return
  state.currentProviderId = provider.id
  state.currentModelId = modeloCatalogoValido(provider, m)
}

const MODEL_KEY = 'velmora-model-'

/** The model that was selected at the last start on this device, to show until the account's APIs have loaded. */
export const modelOfLastStart = () => readLocal(MODEL_KEY + state.currentUser?.userId) ?? ''

const load = async (abort: AbortController): Promise<AccountFeatures | null> => {
  const start = { epoch: state.featuresEpoch, revision }
  const isUpToDate = () =>
    start.epoch === state.featuresEpoch && start.revision === revision && userFeaturesAuthenticated()
  const hasNoSelection = !state.currentProviderId
  const { signal } = abort
  try {
    // Together, or people would see the API's default model before the one that they chose.
    const [answer, chosen] = await Promise.all([
      callService(features, {}, { signal }),
      callService(choices, {}, { signal }).catch(() => null),
    ])
    const account = readFeatures(answer)
    if (!isUpToDate() || !account) return cache
    cache = account
    if (account.llmProviders.length) interval = USER_FEATURES_TTL
    state.userFeatures = account.features
    state.orgPromptExtra = account.promptExtra || ''
    state.promptForOthers = account.promptForOthers || ''
    aplicarLlmProviders(account.llmProviders)

    if (typeof chosen !== 'object' || !chosen || Array.isArray(chosen)) return cache
    state.aiModosRaw = chosen
    if (hasNoSelection && !state.aiModoTextoAplicado) {
      applyPreferredModel()
      if (!getCurrentProvider()?.private) writeLocal(MODEL_KEY + session, getCurrentModel())
    }
    state.aiModoTextoAplicado = true
    redraw()
  } catch (error) {
    // The last valid response stays in use, and the timer tries again.
    if (!signal.aborted) console.warn('[Velmora] Recursos da conta indisponíveis:', error)
  }
  return start.epoch === state.featuresEpoch ? cache : null
}

/** When the last response is out of date. */
const nextStart = () => lastStart + interval

const scheduleUserFeaturesRefresh = () => {
  clearTimeout(timer)
  if (document.hidden || !userFeaturesAuthenticated()) return
  timer = window.setTimeout(loadUserFeatures, Math.max(1000, nextStart() - Date.now()))
}

/**
 * What the account may use. Sends a request if there is no response yet, or if the last one is out of date, but not while the
 * page is hidden. Never rejects.
 */
export const loadUserFeatures = async (): Promise<AccountFeatures | null> => {
  installUserFeaturesRefresh()
  // Right after the start, it isn't known yet whether the person is still signed in.
  if (session != null && !currentIdentity()) await (await initFirebase())?.auth.authStateReady()
  if (!userFeaturesAuthenticated()) return null
  if (flight) return flight.answer
  if (document.hidden || (cache && Date.now() < nextStart())) {
    scheduleUserFeaturesRefresh()
    return cache
  }
  lastStart = Date.now()
  interval = WAITING_TTL
  const abort = new AbortController()
  const timeout = setTimeout(() => abort.abort(), REQUEST_TIMEOUT_MS)
  const newFlight = { abort, answer: load(abort) }
  flight = newFlight
  void newFlight.answer.finally(() => {
    clearTimeout(timeout)
    if (flight !== newFlight) return
    flight = null
    scheduleUserFeaturesRefresh()
  })
  return newFlight.answer
}

/** Call it after a change of the registry or of the choices: sends a new request, and drops a response that is on its way. */
export const invalidateUserFeatures = async (): Promise<AccountFeatures | null> => {
  const epoch = state.featuresEpoch
  revision++
  lastStart = 0
  await flight?.answer
  return epoch === state.featuresEpoch ? loadUserFeatures() : null
}

/** Controls for choosing a model. Opening one refreshes the models. */
const SELECTORS =
  '.ai-config, #providerSelector, #modelSelector, #codeModelo, [id^=openChat], [id^=saiModo], [id^=aaiModo]'

let installed = false

const installUserFeaturesRefresh = () => {
  if (installed) return
  installed = true
  const refreshIfVisible = () => {
    if (document.hidden) clearTimeout(timer)
    else void loadUserFeatures()
  }
  addEventListener('focus', refreshIfVisible)
  addEventListener('online', refreshIfVisible)
  document.addEventListener('visibilitychange', refreshIfVisible)

  const refreshOnOpen = (event: Event) => {
    if (event instanceof KeyboardEvent && !['Enter', ' ', 'ArrowDown'].includes(event.key)) return
    if (!(event.target instanceof Element && event.target.closest(SELECTORS))) return
    void loadUserFeatures()
    void refreshLocalLlmCatalog()
  }
  for (const type of ['pointerdown', 'focusin', 'click', 'keydown'])
    document.addEventListener(type, refreshOnOpen, true)

  // Ends the session when another window signs out, or signs somebody else in.
  void initFirebase().then(client =>
    client?.identity.onAuthStateChanged(client.auth, identity => {
      if (session != null && identity?.uid !== session) userFeaturesSessionChanged()
    }),
  )
}
