import { bootstrap } from '../../common/invites'
import { closeAllDialogs, sure, vxPrompt } from '../kernel/dialog'
import { forget, keep, kept } from '../kernel/kept'
import { i18nSavePref, setLanguage, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { hideToast } from '../kernel/notice'
import { isUntouched } from '../kernel/older-installation'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { accountState, clearAccountState, state } from '../kernel/state'
import { isLockedUp, storage } from '../kernel/storage'
import { ask } from './ask'
import { boot, hideGate, set, showAuthScreen } from './cover'
import { fbAuthAvailable, type Hosted, initFirebase, LEAVING } from './hosted'
import { claimInvite, pendingInvite } from './invite'
import { tenants } from './lifetime'
import { edition } from './settings'
import { fbLoadProfile, fbLogout, fbToAppUser, type User } from './user'

declare module '../kernel/state' {
  interface State {
    /** What the account may run: "superadmin", "orgadmin", "member", "domestic", or empty. */
    adminRole: string
    /** The organisation that an "orgadmin" runs; empty for all others. */
    adminOrg: string
  }
}
accountState(() => ({ adminRole: '', adminOrg: '' }))

const KEY = 'pendrel-session'
const MONTH = 30 * 24 * 60 * 60 * 1000

/**
 * All windows have the same person. One that shows another than who signed in just now, or whose person signed out,
 * starts again: it would go on showing what the next one must not see.
 */
const windows = new BroadcastChannel('velmora-session')
windows.onmessage = ({ data: user }: MessageEvent<User | null>) => {
  if (!state.currentUser) return
  if (state.currentUser.userId !== user?.userId) return location.reload()
  // What the first questions told stands only in the windows that were open then.
  takeOver({ ...user, context: user.context || state.currentUser.context })
}

/** The page speaks the person's language, also when it begins the next time. */
const speak = async ({ lang, country }: User) => {
  if (!lang && !country) return
  await setLanguage(lang, country)
  i18nSavePref()
}

/** Another window or device may have changed the account. */
const takeOver = (news: User) => {
  const user = state.currentUser!
  const speaksNow = [news.lang, news.country].join() !== [user.lang, user.country].join()
  Object.assign(user, news)
  if (speaksNow) void speak(user)
  redraw()
}

/**
 * An account that is younger than the backup from which the service was restored is made anew there, as another one. What this
 * device keeps for the address goes over to it.
 */
const bringAlong = async ({ email, userId, guest }: User) => {
  if (!fbAuthAvailable() || !email || guest) return
  const key = `vx_account:${email.toLowerCase()}`
  const former = kept(key)
  if (former === userId) return
  const left = async () =>
    former ? (await storage.list('pendrel-')).keys.filter(one => one.includes(`:${former}`)) : []
  const move = ([value, own]: (string | undefined)[]) => (own === undefined ? [null, value] : [])
  // What a full device refuses to move has its turn at the next sign-in.
  for (const from of await left())
    await storage.change([from, from.replace(former!, `${userId}`)], move).catch(() => {})
  if (!(await left()).length) keep(key, `${userId}`)
}

/** Makes somebody the signed-in person. The same account keeps its record, so that nobody holds an old one. */
export const setSession = async (user: User) => {
  const record = { ...user, expiresAt: Date.now() + MONTH }
  await bringAlong(record)
  if (state.currentUser?.userId === record.userId) takeOver(record)
  else state.currentUser = record
  // Without storage the sign-in lasts as long as the page.
  await storage.set(KEY, JSON.stringify(state.currentUser)).catch(() => {})
  windows.postMessage(record)
}

/** The person who was signed in on this device last time, as far as it knows. */
export const lastSession = async (): Promise<User | null> => {
  if (await isUntouched()) return null
  while (await isLockedUp()) {
    boot(
      t('Este aparelho está sem espaço até para abrir suas conversas. Nada se perdeu: apague dele o que não usa mais.'),
    )
    await new Promise(done => setTimeout(done, 3000))
  }
  try {
    const stored: User | null = JSON.parse((await storage.get(KEY))?.value ?? 'null')
    // The hosted identity keeps its own time.
    if (fbAuthAvailable() || !stored?.expiresAt || stored.expiresAt > Date.now()) return stored
    await storage.delete(KEY)
  } catch {
    // An unreadable session is none.
  }
  return null
}

/** A moment in which the network may have come back. */
export const nextChance = () =>
  new Promise<void>(done => {
    addEventListener('online', () => done(), { once: true })
    setTimeout(done, 10_000)
  })

/** Whom the identity vouches for, as soon as it can be asked; null when that is nobody any more. */
const identified = async (last: User): Promise<User | null> => {
  if (!fbAuthAvailable()) return last
  let client = await initFirebase()
  while (!client) {
    await nextChance()
    client = await initFirebase()
  }
  await client.auth.authStateReady()
  const identity = client.auth.currentUser
  if (!identity) return null
  const profile = await fbLoadProfile(identity.uid)
  // Without an answer the last known profile is better than an empty one.
  if (!profile && last.userId === identity.uid) return last
  return fbToAppUser(identity, profile)
}

/** Asks the service what this account may do. Without an accepted invitation that is next to nothing, so say it. */
const initAdminState = async (user: User) => {
  if (!fbAuthAvailable() || !edition.backend) return
  try {
    const code = pendingInvite.get(user.userId)
    let refusal = ''
    if (code) {
      await claimInvite(code)
        .then(() => {
          pendingInvite.forget(user.userId)
          void services.models?.invalidateUserFeatures()
        })
        .catch(error => {
          refusal = error.message
          console.warn('[Velmora] claim-invite falhou:', error)
        })
    }
    const { admin, role, orgId = '' } = await ask(bootstrap, {})
    if (state.currentUser !== user) return
    state.adminRole = role || (admin ? 'superadmin' : '')
    state.adminOrg = orgId
    redraw()
    if (!state.adminRole && !user.guest) void askForInvite(user, refusal)
  } catch (error) {
    console.warn('[Velmora] Papel da conta indisponível:', error)
    void nextChance().then(async () => {
      if (state.currentUser === user) await initAdminState(user)
    })
  }
}

/** Of a code that was refused, the person first reads why. */
const askForInvite = async (user: User, refusal: string) => {
  const text = t(
    'Sua conta ainda não tem um convite aceito, então a IA na nuvem está desligada para ela.\n\nVocê tem um código de convite?',
  )
  if (!(await sure(refusal ? `${refusal}\n\n${text}` : text, t('Informar código')))) return
  const code = await vxPrompt(t('Código de convite'), pendingInvite.get(user.userId) ?? '')
  if (!code || state.currentUser !== user) return
  try {
    await claimInvite(code)
    pendingInvite.forget(user.userId)
    services.coop?.nowMember()
    await initAdminState(user)
    services.models?.invalidateUserFeatures()
  } catch (error) {
    if (state.currentUser === user) void askForInvite(user, (error as Error).message)
  }
}

/** Brings everything behind the sign-in, once; false when it didn't come. */
export const inside = { bring: async () => true }

/** A file that didn't arrive never comes while the page lives, so the page starts again. */
const insideIsHere = async () => {
  if (await inside.bring()) return true
  boot(t('Falha de conexão. Verifique sua internet.'))
  await nextChance()
  location.reload()
  return false
}

/**
 * Brings back whoever was signed in when the page closed: what the device knows of them shows at once, and everything
 * else comes to life behind it.
 */
export const comeBack = async (last: User) => {
  if (!(await insideIsHere())) return
  state.currentUser = last
  void speak(last)
  let shown = false
  for (const tenant of tenants.rows) if ((await tenant.recall?.(last)) === true) shown = true
  if (shown) set({ shown: false, booting: null })
  const user = await identified(last)
  // They may have signed out meanwhile.
  if (state.currentUser !== last) return
  if (user?.userId !== last.userId) {
    boot()
    await stopAll()
    clear()
    await storage.delete(KEY).catch(() => {})
  }
  if (!user) return showAuthScreen()
  if (user !== last) await setSession(user)
  await loginSuccess()
}

let isWatched = false
let leaving = false

// Whoever closes the window that still sends what they said last has signed out in the others too.
addEventListener('pagehide', () => leaving && windows.postMessage(null))

/**
 * Whoever is locked out has no session any more, which the client would only notice within the hour. It hangs up first, so
 * that what this device left to be written at its end is written.
 */
const watchLock = ({ auth, db, live }: Hosted, uid: string) => {
  const look = async () => {
    live.goOffline(db)
    await auth.currentUser?.getIdToken(true).catch(() => {}) // That signs out.
    live.goOnline(db)
  }
  live.onValue(
    live.ref(db, `roles/${uid}`),
    role => void (role.val() === 'locked' && look()),
    () => {}, // Signed out: the next sign-in looks anew.
  )
}

/** Somebody's session may be ended elsewhere: by a new password on another device, or by whoever runs the platform. */
const watchIdentity = async () => {
  const client = await initFirebase()
  if (!client || isWatched) return
  isWatched = true
  client.identity.onAuthStateChanged(client.auth, async identity => {
    if (identity) return watchLock(client, identity.uid)
    if (leaving || !state.currentUser) return
    // All windows hear it by themselves, and say so.
    await doLogout(false)
    set({ error: t('Sua sessão terminou. Entre de novo para continuar.') })
  })
}

/** Brings the page to life for the signed-in person. Nobody waits for it: the page is usable when the cover goes. */
export const loginSuccess = async () => {
  const user = state.currentUser
  if (!user) return
  const stillHere = () => state.currentUser === user
  // Who signed out here before has made way for them.
  if (!leaving) forget(LEAVING)
  void watchIdentity()
  // Who uses the page already may be looking at another language.
  const isCovered = state.gate.shown
  if (isCovered) boot(t('Sincronizando suas threads…'))
  if (!(await insideIsHere())) return
  for (const tenant of tenants.rows) {
    await tenant.begin?.(user)
    if (!stillHere()) return
  }
  if (state.gate.shown) hideGate()
  if (isCovered) await speak(user)
  await initAdminState(user)
  if (stillHere()) for (const tenant of tenants.rows) void tenant.shown?.(user)
}

const stopAll = async () => {
  for (const tenant of tenants.rows.toReversed()) await tenant.end?.()
}

const clear = () => {
  closeAllDialogs()
  hideToast()
  clearAccountState()
  showScreen('grid')
}

/** Signs out. Everything of the account stops before it is cleared, so that nothing late lands in the emptied page. */
export const doLogout = async (withOthers = true) => {
  leaving = true
  boot()
  // Whoever closes the page meanwhile is signed out all the same.
  keep(LEAVING, '1')
  await storage.delete(KEY).catch(() => {})
  await stopAll()
  if (fbAuthAvailable()) await fbLogout()
  // What came of the profile meanwhile has written it again.
  await storage.delete(KEY).catch(() => {})
  forget(LEAVING)
  if (withOthers) windows.postMessage(null)
  try {
    localStorage.removeItem('vx_guest_temp_pass')
    for (const key of ['vx_guest_pass', 'vx_guest_join', 'vx_guest_banner_off', 'vx_resume_admin']) {
      sessionStorage.removeItem(key)
    }
  } catch {
    // Where storage is blocked, none of them was kept.
  }
  clear()
  leaving = false
  showAuthScreen()
}
