import type { FirebaseApp } from 'firebase/app'
import type { Auth, User as Identity } from 'firebase/auth'
import type { Database } from 'firebase/database'
import { t } from '../kernel/language'
import { readLocal, removeLocal } from '../kernel/local-storage'
import { edition, settings } from './settings'

/** The vendor's client for accounts and the live database, which loads after the first paint. */
export interface FirebaseClient {
  app: FirebaseApp
  auth: Auth
  db: Database
  /** The vendor's modules, whose functions take the objects above: `client.identity.signOut(client.auth)`. */
  identity: typeof import('firebase/auth')
  live: typeof import('firebase/database')
}

let started: FirebaseClient | null = null
let starting: Promise<FirebaseClient | null> | null = null

/** Whether this deployment has the hosted services at all. Without them everything stays on the device. */
export const firebaseReady = () => !!(settings.hosted?.apiKey && settings.hosted.databaseURL)

/**
 * The client splits long messages by length, sometimes between the two halves of a character such as an emoji, which the browser
 * then sends as two broken ones. This holds the first half back until the second comes.
 */
const keepCharactersWhole = () => {
  const halves = new WeakMap<WebSocket, string>()
  const { send } = WebSocket.prototype
  WebSocket.prototype.send = function (data) {
    if (typeof data !== 'string') return send.call(this, data)
    const text = (halves.get(this) ?? '') + data
    const half = /[\ud800-\udbff]$/.exec(text)?.[0] ?? ''
    halves.set(this, half)
    send.call(this, half ? text.slice(0, -1) : text)
  }
}

/**
 * When the client connects, the database names the host to use from then on. That suits a hosted project, but our service only
 * knows the name by which a proxy calls it. This flag makes the client stay at the page's own address.
 */
const stayAtPageAddress = (db: Database) => {
  const { repoInfo_: repoInfo } = (db as unknown as { _repoInternal: { repoInfo_: object } })._repoInternal
  Object.assign(repoInfo, { isUsingEmulator: true })
}

/** Local storage key that is set during a sign-out. If the page closes before the end, the next start finishes it. */
export const SIGN_OUT_KEY = 'vx_leaving'

/**
 * In ms. Timers of a background page can be up to a minute late. If more time seems to have passed, the machine was asleep, or its
 * clock was corrected.
 */
const TIME_JUMP_MS = 90_000

/**
 * Calls `act` when the connection has to be renewed. After a sleep, the server has given it up, but the client may take a quarter
 * of an hour to notice, in which nothing is sent or received. After a correction of the machine's clock, forwards or backwards,
 * only a new connection tells how far it is from the service's.
 */
const onTimeJump = (act: () => void) => {
  let last = Date.now()
  let jumped = false
  setInterval(() => {
    jumped ||= Math.abs(Date.now() - last) > TIME_JUMP_MS
    last = Date.now()
    // Some browsers put hidden pages to sleep again and again: people in the same room would see this one come and go.
    if (!jumped || document.hidden) return
    jumped = false
    act()
  }, 5000)
}

const start = async (): Promise<FirebaseClient> => {
  const config = settings.hosted!
  const [{ getApps, initializeApp }, identity, live] = await Promise.all([
    import('firebase/app'),
    import('firebase/auth'),
    import('firebase/database'),
  ])
  const app = getApps()[0] ?? initializeApp(config)
  if (settings.siteKey && !edition.isDesktop) {
    try {
      const { initializeAppCheck, ReCaptchaV3Provider } = await import('firebase/app-check')
      initializeAppCheck(app, { provider: new ReCaptchaV3Provider(settings.siteKey), isTokenAutoRefreshEnabled: true })
      console.info('[Velmora] App Check ativo (modo monitor).')
    } catch (error) {
      console.warn('[Velmora] App Check não inicializou:', (error as Error).message)
    }
  }
  const auth = identity.initializeAuth(app, {
    persistence: [identity.indexedDBLocalPersistence, identity.browserLocalPersistence],
  })
  if (config.embedded) identity.connectAuthEmulator(auth, edition.backend, { disableWarnings: true })
  if (readLocal(SIGN_OUT_KEY)) await identity.signOut(auth).catch(error => console.warn('[Velmora] Saída:', error))
  removeLocal(SIGN_OUT_KEY)
  live.forceWebSockets()
  keepCharactersWhole()
  const db = live.getDatabase(app, config.databaseURL)
  if (config.embedded) stayAtPageAddress(db)
  // Reconnect at once when the network may be back. The client waits longer after each failed try, and one that started offline
  // doesn't notice the network at all.
  for (const type of ['online', 'focus']) addEventListener(type, () => live.goOnline(db))
  onTimeJump(() => {
    live.goOffline(db)
    live.goOnline(db)
  })
  console.info('[Velmora] Firebase pronto.')
  return { app, auth, db, identity, live }
}

/**
 * Resolves to a warning if WebSockets to the live database are blocked, or else to ''. Call it once the service has answered:
 * then a failure means that something in between, such as a proxy, doesn't let WebSockets through.
 */
export const webSocketWarning = () =>
  new Promise<string>(done => {
    if (!settings.hosted?.embedded) return done('')
    const socket = new WebSocket(`${edition.backend.replace(/^http/, 'ws')}/.ws`)
    const timeout = setTimeout(() => socket.close(), 10_000)
    socket.onopen = () => {
      socket.close()
      done('')
    }
    socket.onerror = () =>
      done(
        t(
          'A conexão ao vivo do Velmora (WebSockets) está bloqueada no caminho.\n\nSem ela, o que você escreve não chega aos seus outros aparelhos, e as salas não abrem. Avise quem administra o Velmora.',
        ),
      )
    socket.onclose = () => clearTimeout(timeout)
  })

/** Call it when the service has answered, to reconnect the live database at once: browsers don't notice every new network. */
export const reconnectLive = () => started?.live.goOnline(started.db)

/** Starts the client once. Resolves to null if this deployment has none, or if it can't start: then the next call tries again. */
export const initFirebase = (): Promise<FirebaseClient | null> => {
  if (!firebaseReady()) return Promise.resolve(null)
  starting ??= start().then(
    client => {
      started = client
      return client
    },
    error => {
      console.error('[Velmora] Falha ao iniciar Firebase:', error)
      starting = null
      return null
    },
  )
  return starting
}

/** Whether accounts are hosted. If their service can't be reached, signing in fails: there is no fallback to local accounts. */
export const fbAuthAvailable = firebaseReady

export const currentIdentity = (): Identity | null => started?.auth.currentUser ?? null

/**
 * The header that every request to the backend carries; empty if nobody is signed in. Right after the start it waits until that
 * is known. `isRefused` means that the service refused the current token, and fetches a new one.
 */
export const getAuthHeader = async (isRefused = false): Promise<Record<string, string>> => {
  try {
    const client = await initFirebase()
    await client?.auth.authStateReady()
    const token = await client?.auth.currentUser?.getIdToken(isRefused)
    return token ? { Authorization: `Bearer ${token}` } : {}
  } catch {
    // The request goes out without the header, and the backend's response says what is wrong.
    return {}
  }
}
