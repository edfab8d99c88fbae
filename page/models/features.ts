import { type AccountFeatures, choices, features } from '../../common/models'
import { ask } from '../account/ask'
import { currentIdentity, fbAuthAvailable, initFirebase } from '../account/hosted'
import type { User } from '../account/user'
import { keep, kept } from '../kernel/kept'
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
    /** What the organisation adds to every system prompt. */
    orgPromptExtra: string
    /** The same where others than its people read the answer. */
    promptForOthers: string
    /** Switches of the account; an absent one is on. */
    userFeatures: Record<string, boolean>
    /** Goes up with every change of the signed-in account: what began under another number is dropped. */
    featuresEpoch: number
    /** The account's choice for text had its one chance, or the person chose in a selector: it stays as it is. */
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
/** Whoever has no AI, or no answer to the last question, waits for somebody to switch one on, or for the network. */
const WAITING_TTL = 15_000
const PATIENCE = 20_000

/** The account that the answers belong to. Without one nothing is loaded. */
let session: User['userId'] | null = null
/** The last good answer of the session. */
let cache: AccountFeatures | null = null
/** The load that runs: every caller shares it. */
let flight: { abort: AbortController; answer: Promise<AccountFeatures | null> } | null = null
/** Goes up when the service's data changed: an answer from before is dropped. */
let revision = 0
let lastStart = 0
/** How long after it the next load may wait. */
let rest = WAITING_TTL
let timer = 0

/** Whether the signed-in person is the one whom the hosted identity vouches for, so that the backend may be asked. */
const userFeaturesAuthenticated = () =>
  session != null && state.currentUser?.userId === session && fbAuthAvailable() && currentIdentity()?.uid === session

export const isFeaturesSession = ({ userId }: User) => session === userId

/** Begins a session for this person, or ends it. What is under way for the last one is dropped. */
export const userFeaturesSessionChanged = (user?: User) => {
  const another = session != null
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
  if (another || !user) {
    state.orgPromptExtra = ''
    state.promptForOthers = ''
    state.userFeatures = {}
  }
  clearCatalogo(another || !user)
}

/** The account's choice for text becomes the selection, unless the person was faster or works in private. */
export const applyTextChoice = () => {
  const { p, m } = aiModo('texto')
  const provider = state.localSettings.providers.find(one => one.provider === p)
  if (!provider || provider.private || catalogoEmCofre() || getCurrentProvider()?.private) return
  state.currentProviderId = provider.id
  state.currentModelId = modeloCatalogoValido(provider, m)
}

const MODEL = 'velmora-model-'

/** What the last start on this device led to, for as long as the account's APIs have not come. */
export const modelOfLastStart = () => kept(MODEL + state.currentUser?.userId) ?? ''

const load = async (abort: AbortController): Promise<AccountFeatures | null> => {
  const begun = { epoch: state.featuresEpoch, revision }
  const current = () =>
    begun.epoch === state.featuresEpoch && begun.revision === revision && userFeaturesAuthenticated()
  const initial = !state.currentProviderId
  const { signal } = abort
  try {
    // Together, or people would see the API's standard model before the one that they chose.
    const [answer, chosen] = await Promise.all([
      ask(features, {}, { signal }),
      ask(choices, {}, { signal }).catch(() => null),
    ])
    const found = readFeatures(answer)
    if (!current() || !found) return cache
    cache = found
    if (found.llmProviders.length) rest = USER_FEATURES_TTL
    state.userFeatures = found.features
    state.orgPromptExtra = found.promptExtra || ''
    state.promptForOthers = found.promptForOthers || ''
    aplicarLlmProviders(found.llmProviders)

    if (typeof chosen !== 'object' || !chosen || Array.isArray(chosen)) return cache
    state.aiModosRaw = chosen
    if (initial && !state.aiModoTextoAplicado) {
      applyTextChoice()
      if (!getCurrentProvider()?.private) keep(MODEL + session, getCurrentModel())
    }
    state.aiModoTextoAplicado = true
    redraw()
  } catch (error) {
    // The last good answer stands, and the timer tries again.
    if (!signal.aborted) console.warn('[Velmora] Recursos da conta indisponíveis:', error)
  }
  return begun.epoch === state.featuresEpoch ? cache : null
}

/** When the last answer is old. */
const nextStart = () => lastStart + rest

const scheduleUserFeaturesRefresh = () => {
  clearTimeout(timer)
  if (document.hidden || !userFeaturesAuthenticated()) return
  timer = window.setTimeout(loadUserFeatures, Math.max(1000, nextStart() - Date.now()))
}

/** What the account may use: asked anew when there is no answer yet, or the last one is five minutes old. Never rejects. */
export const loadUserFeatures = async (): Promise<AccountFeatures | null> => {
  installUserFeaturesRefresh()
  // Right after the page's start nobody knows yet whether they are still signed in.
  if (session != null && !currentIdentity()) await (await initFirebase())?.auth.authStateReady()
  if (!userFeaturesAuthenticated()) return null
  if (flight) return flight.answer
  if (document.hidden || (cache && Date.now() < nextStart())) {
    scheduleUserFeaturesRefresh()
    return cache
  }
  lastStart = Date.now()
  rest = WAITING_TTL
  const abort = new AbortController()
  const late = setTimeout(() => abort.abort(), PATIENCE)
  const mine = { abort, answer: load(abort) }
  flight = mine
  void mine.answer.finally(() => {
    clearTimeout(late)
    if (flight !== mine) return
    flight = null
    scheduleUserFeaturesRefresh()
  })
  return mine.answer
}

/** Follows every change of the registry or of the choices: asks anew, and drops an answer that is on its way. */
export const invalidateUserFeatures = async (): Promise<AccountFeatures | null> => {
  const epoch = state.featuresEpoch
  revision++
  lastStart = 0
  await flight?.answer
  return epoch === state.featuresEpoch ? loadUserFeatures() : null
}

/** Where an AI is chosen: whoever opens one of these sees the catalogue of now. */
const SELECTORS =
  '.ai-config, #providerSelector, #modelSelector, #codeModelo, [id^=openChat], [id^=saiModo], [id^=aaiModo]'

let installed = false

const installUserFeaturesRefresh = () => {
  if (installed) return
  installed = true
  const seen = () => {
    if (document.hidden) clearTimeout(timer)
    else void loadUserFeatures()
  }
  addEventListener('focus', seen)
  addEventListener('online', seen)
  document.addEventListener('visibilitychange', seen)

  const opened = (event: Event) => {
    if (event instanceof KeyboardEvent && !['Enter', ' ', 'ArrowDown'].includes(event.key)) return
    if (!(event.target instanceof Element && event.target.closest(SELECTORS))) return
    void loadUserFeatures()
    void refreshLocalLlmCatalog()
  }
  for (const type of ['pointerdown', 'focusin', 'click', 'keydown']) document.addEventListener(type, opened, true)

  // Another window signed out, or signed somebody else in.
  void initFirebase().then(client =>
    client?.identity.onAuthStateChanged(client.auth, identity => {
      if (session != null && identity?.uid !== session) userFeaturesSessionChanged()
    }),
  )
}
