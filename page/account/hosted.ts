import type { FirebaseApp } from 'firebase/app'
import type { Auth, User as Identity } from 'firebase/auth'
import type { Database } from 'firebase/database'
import { forget, kept } from '../kernel/kept'
import { t } from '../kernel/language'
import { edition, settings } from './settings'

/** The hosted identity and live database, through the vendor's own client, which loads after the first paint. */
export interface Hosted {
  app: FirebaseApp
  auth: Auth
  db: Database
  /** The client's functions: `const { ref, get, db } = …`. */
  identity: typeof import('firebase/auth')
  live: typeof import('firebase/database')
}

let started: Hosted | null = null
let starting: Promise<Hosted | null> | null = null

/** Whether this deployment has the hosted services at all. Without them everything stays on the device. */
export const firebaseReady = () => !!(settings.hosted?.apiKey && settings.hosted.databaseURL)

/**
 * The client cuts a long message into frames by length, and now and then through the middle of a character that takes
 * two units, such as an emoji, which the browser then sends as two broken ones. The first half waits for the second.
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
 * The database's greeting names the host that the client comes back to. A hosted project sends it on to another machine by
 * that; the service only knows the name that a proxy calls it by, and the page the one that leads there.
 */
const stayAt = (db: Database) => {
  const { repoInfo_: place } = (db as unknown as { _repoInternal: { repoInfo_: object } })._repoInternal
  Object.assign(place, { isUsingEmulator: true })
}

/** This device keeps it while somebody signs out: their page may be closed before the identity has let them go. */
export const LEAVING = 'vx_leaving'

/** Timers of a page in the background come up to a minute late; later ones tell that the machine slept. */
const ASLEEP = 90_000

/**
 * Who wakes up still believes in connections that the other side gave up long ago. Until the client finds out by itself, which
 * may take a quarter of an hour, nothing comes and nothing goes.
 */
const onWaking = (act: () => void) => {
  let last = Date.now()
  let slept = false
  setInterval(() => {
    slept ||= Date.now() - last > ASLEEP
    last = Date.now()
    // Some browsers let a hidden page sleep again and again, and others in its rooms would see it come and go.
    if (!slept || document.hidden) return
    slept = false
    act()
  }, 5000)
}

const start = async (): Promise<Hosted> => {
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
  if (kept(LEAVING)) await identity.signOut(auth).catch(error => console.warn('[Velmora] Saída:', error))
  forget(LEAVING)
  live.forceWebSockets()
  keepCharactersWhole()
  const db = live.getDatabase(app, config.databaseURL)
  if (config.embedded) stayAt(db)
  // The longer the client was without a network, the longer it waits between two tries. One that began without any doesn't
  // hear by itself that it is back.
  for (const back of ['online', 'focus']) addEventListener(back, () => live.goOnline(db))
  onWaking(() => {
    live.goOffline(db)
    live.goOnline(db)
  })
  console.info('[Velmora] Firebase pronto.')
  return { app, auth, db, identity, live }
}

/**
 * What a person is to know before they go on without the live database; empty where it can be reached. To be asked once the
 * service has answered: what still fails then is lost on the way, as many a proxy lets WebSockets through only when told to.
 */
export const liveTrouble = () =>
  new Promise<string>(done => {
    if (!settings.hosted?.embedded) return done('')
    const line = new WebSocket(`${edition.backend.replace(/^http/, 'ws')}/.ws`)
    const patience = setTimeout(() => line.close(), 10_000)
    line.onopen = () => {
      line.close()
      done('')
    }
    line.onerror = () =>
      done(
        t(
          'A conexão ao vivo do Velmora (WebSockets) está bloqueada no caminho.\n\nSem ela, o que você escreve não chega aos seus outros aparelhos, e as salas não abrem. Avise quem administra o Velmora.',
        ),
      )
    line.onclose = () => clearTimeout(patience)
  })

/** The service answers, so nothing is gained by waiting: browsers don't notice every network that was away. */
export const reached = () => started?.live.goOnline(started.db)

/** Starts the client once. Null when there is none here, or when it could not start; the next call tries again. */
export const initFirebase = (): Promise<Hosted | null> => {
  if (!firebaseReady()) return Promise.resolve(null)
  starting ??= start().then(
    hosted => {
      started = hosted
      return hosted
    },
    error => {
      console.error('[Velmora] Falha ao iniciar Firebase:', error)
      starting = null
      return null
    },
  )
  return starting
}

/** The client when it runs already. */
export const hosted = () => started

/** Whether accounts are the hosted ones. Where they are but can't be reached, signing in fails instead of going local. */
export const fbAuthAvailable = firebaseReady

export const currentIdentity = (): Identity | null => started?.auth.currentUser ?? null

/**
 * The header that every backend call carries; empty while nobody is signed in at the hosted identity. Right after the
 * page's start it waits until that is known. `isRefused`: the service doesn't take the one that the client has.
 */
export const getAuthHeader = async (isRefused = false): Promise<Record<string, string>> => {
  try {
    const client = await initFirebase()
    await client?.auth.authStateReady()
    const token = await client?.auth.currentUser?.getIdToken(isRefused)
    return token ? { Authorization: `Bearer ${token}` } : {}
  } catch {
    // The backend then answers as it does for anybody, and that answer is shown.
    return {}
  }
}
