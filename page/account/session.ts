import { adminRights } from '../../common/invites'
import { askConfirmation, closeAllDialogs, vxPrompt } from '../kernel/dialog'
import { i18nSavePref, setLanguage, t } from '../kernel/language'
import { readLocal, removeLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import { isFirstVisit } from '../kernel/older-installation'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { accountState, clearAccountState, state } from '../kernel/state'
import { isTooFullToOpen, storage } from '../kernel/storage'
import { hideToast } from '../kernel/toast'
import { callService } from './call-service'
import { type FirebaseClient, fbAuthAvailable, initFirebase, SIGN_OUT_KEY } from './firebase'
import { hideGate, showAuthScreen, showLoading, updateGate } from './gate-state'
import { claimInvite, pendingInvite } from './invite'
import { accountHooks } from './lifecycle'
import { edition } from './settings'
import { fbLoadProfile, fbLogout, fbToAppUser, type User } from './user'

declare module '../kernel/state' {
  interface State {
    /** The account's role: "superadmin", "orgadmin", "member", "domestic", or empty. */
    adminRole: string
    /** The organisation that an "orgadmin" runs; empty for all others. */
    adminOrg: string
  }
}
accountState(() => ({ adminRole: '', adminOrg: '' }))

const KEY = 'pendrel-session'
const MONTH = 30 * 24 * 60 * 60 * 1000

/**
 * All windows have the same person signed in. When that changes in one of them, the others reload, or they would go on showing
 * what the next person must not see.
 */
const windows = new BroadcastChannel('velmora-session')
windows.onmessage = ({ data: user }: MessageEvent<User | null>) => {
  if (!state.currentUser) return
  if (state.currentUser.userId !== user?.userId) return location.reload()
  // A `context` from the onboarding exists only in the windows that were open then.
  applyUserChanges({ ...user, context: user.context || state.currentUser.context })
}

/** Applies the person's language, and stores it for the next start. */
const applyLanguage = async ({ lang, country }: User) => {
  if (!lang && !country) return
  await setLanguage(lang, country)
  i18nSavePref()
}

/** Applies changes to the signed-in account, which may come from another window or device. */
const applyUserChanges = (changes: User) => {
  const user = state.currentUser!
  const hasOtherLanguage = [changes.lang, changes.country].join() !== [user.lang, user.country].join()
  Object.assign(user, changes)
  if (hasOtherLanguage) void applyLanguage(user)
  redraw()
}

/**
 * After the service was restored from a backup, people whose accounts were newer have to sign up again, and get another id. This
 * moves what the device stores for their e-mail address to that id.
 */
const moveDataToNewId = async ({ email, userId, guest }: User) => {
  if (!fbAuthAvailable() || !email || guest) return
  const key = `vx_account:${email.toLowerCase()}`
  const former = readLocal(key)
  if (former === userId) return
  const remainingKeys = async () =>
    former ? (await storage.list('pendrel-')).keys.filter(one => one.includes(`:${former}`)) : []
  const move = ([value, existing]: (string | undefined)[]) => (existing === undefined ? [null, value] : [])
  // What a full device can't move is moved at the next sign-in.
  for (const oldKey of await remainingKeys())
    await storage.change([oldKey, oldKey.replace(former!, `${userId}`)], move).catch(() => {})
  if (!(await remainingKeys()).length) writeLocal(key, `${userId}`)
}

/** Sets the signed-in person. The same account keeps its object in `state`, since other code refers to that. */
export const setSession = async (user: User) => {
  const record = { ...user, expiresAt: Date.now() + MONTH }
  await moveDataToNewId(record)
  if (state.currentUser?.userId === record.userId) applyUserChanges(record)
  else state.currentUser = record
  // Without storage, the sign-in lasts until the page closes.
  await storage.set(KEY, JSON.stringify(state.currentUser)).catch(() => {})
  windows.postMessage(record)
}

/** The person whose session this device has stored; null after a sign-out, or if it has expired. */
export const lastSession = async (): Promise<User | null> => {
  if (await isFirstVisit()) return null
  while (await isTooFullToOpen()) {
    showLoading(
      t('Este aparelho está sem espaço até para abrir suas conversas. Nada se perdeu: apague dele o que não usa mais.'),
    )
    await new Promise(done => setTimeout(done, 3000))
  }
  try {
    const stored: User | null = JSON.parse((await storage.get(KEY))?.value ?? 'null')
    // Hosted sessions have their own expiry.
    if (fbAuthAvailable() || !stored?.expiresAt || stored.expiresAt > Date.now()) return stored
    await storage.delete(KEY)
  } catch {
    // An unreadable session counts as none.
  }
  return null
}

/** Resolves when the network may be back: when the browser says so, or after ten seconds. */
export const waitForNetwork = () =>
  new Promise<void>(done => {
    addEventListener('online', () => done(), { once: true })
    setTimeout(done, 10_000)
  })

/**
 * The person who is still signed in, or null. For a hosted account, the identity service decides that, or without a network what
 * its client has stored. An account on this device stays signed in.
 */
const verifiedUser = async (last: User): Promise<User | null> => {
  if (!fbAuthAvailable()) return last
  let client = await initFirebase()
  while (!client) {
    await waitForNetwork()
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

/** Gets the account's role from the service. Without an accepted invitation there is none, and the person is asked for a code. */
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
    const { admin, role, orgId = '' } = await callService(adminRights, {})
    if (state.currentUser !== user) return
    state.adminRole = role || (admin ? 'superadmin' : '')
    state.adminOrg = orgId
    redraw()
    if (!state.adminRole && !user.guest) void askForInvite(user, refusal)
  } catch (error) {
    console.warn('[Velmora] Papel da conta indisponível:', error)
    void waitForNetwork().then(async () => {
      if (state.currentUser === user) await initAdminState(user)
    })
  }
}

/** Asks for an invitation code. `refusal` is the reason why the last one was refused, if there was one. */
const askForInvite = async (user: User, refusal: string) => {
  const text = t(
    'Sua conta ainda não tem um convite aceito, então a IA na nuvem está desligada para ela.\n\nVocê tem um código de convite?',
  )
  if (!(await askConfirmation(refusal ? `${refusal}\n\n${text}` : text, t('Informar código')))) return
  const code = await vxPrompt(t('Código de convite'), pendingInvite.get(user.userId) ?? '')
  if (!code || state.currentUser !== user) return
  try {
    await claimInvite(code)
    pendingInvite.forget(user.userId)
    services.coop?.publishMembership()
    await initAdminState(user)
    services.models?.invalidateUserFeatures()
  } catch (error) {
    if (state.currentUser === user) void askForInvite(user, (error as Error).message)
  }
}

/** Loads everything behind the sign-in, once. Resolves to false if that fails. main.ts sets the real function. */
export const programLoader = { load: async () => true }

/** Waits for the program to load. If that fails, the page reloads: without that, Firefox doesn't request a failed file again. */
const loadProgram = async () => {
  if (await programLoader.load()) return true
  showLoading(t('Falha de conexão. Verifique sua internet.'))
  await waitForNetwork()
  location.reload()
  return false
}

/** Resumes the last session: what this device has stored shows at once, while the sign-in is checked and all else starts. */
export const resumeSession = async (last: User) => {
  if (!(await loadProgram())) return
  state.currentUser = last
  void applyLanguage(last)
  let shown = false
  for (const feature of accountHooks.rows) if ((await feature.restore?.(last)) === true) shown = true
  if (shown) updateGate({ shown: false, booting: null })
  const user = await verifiedUser(last)
  // The person may have signed out meanwhile.
  if (state.currentUser !== last) return
  if (user?.userId !== last.userId) {
    showLoading()
    await endAccountHooks()
    clearPage()
    await storage.delete(KEY).catch(() => {})
  }
  if (!user) return showAuthScreen()
  if (user !== last) await setSession(user)
  await loginSuccess()
}

let isWatched = false
let isSigningOut = false

// Before a sign-out ends, it sends what is unsaved. If the window closes meanwhile, the others still have to learn of it.
addEventListener('pagehide', () => isSigningOut && windows.postMessage(null))

/**
 * A locked account has no session any more, but the client would only notice within the hour: asking for a new token signs it
 * out. Going offline first makes the database carry out what this device registered with `onDisconnect`.
 */
const watchLock = ({ auth, db, live }: FirebaseClient, uid: string) => {
  const renewToken = async () => {
    live.goOffline(db)
    await auth.currentUser?.getIdToken(true).catch(() => {}) // Signs out.
    live.goOnline(db)
  }
  live.onValue(
    live.ref(db, `roles/${uid}`),
    role => void (role.val() === 'locked' && renewToken()),
    () => {}, // The listener fails after a sign-out. The next sign-in adds a new one.
  )
}

/** Signs out when the session was ended elsewhere: by a new password on another device, or by whoever runs the platform. */
const watchIdentity = async () => {
  const client = await initFirebase()
  if (!client || isWatched) return
  isWatched = true
  client.identity.onAuthStateChanged(client.auth, async identity => {
    if (identity) return watchLock(client, identity.uid)
    if (isSigningOut || !state.currentUser) return
    // Every window notices the end of the session by itself, and shows this error.
    await doLogout(false)
    updateGate({ error: t('Sua sessão terminou. Entre de novo para continuar.') })
  })
}

/** Starts everything for the signed-in person. The page is usable as soon as the cover has gone, which is before this ends. */
export const loginSuccess = async () => {
  const user = state.currentUser
  if (!user) return
  const stillHere = () => state.currentUser === user
  // An unfinished sign-out of the last person doesn't concern this one.
  if (!isSigningOut) removeLocal(SIGN_OUT_KEY)
  void watchIdentity()
  // If the page was in use already, the person may be trying out another language.
  const isCovered = state.gate.shown
  if (isCovered) showLoading(t('Sincronizando suas threads…'))
  if (!(await loadProgram())) return
  for (const feature of accountHooks.rows) {
    await feature.begin?.(user)
    if (!stillHere()) return
  }
  if (state.gate.shown) hideGate()
  if (isCovered) await applyLanguage(user)
  await initAdminState(user)
  if (stillHere()) for (const feature of accountHooks.rows) void feature.shown?.(user)
}

const endAccountHooks = async () => {
  for (const feature of accountHooks.rows.toReversed()) await feature.end?.()
}

const clearPage = () => {
  closeAllDialogs()
  hideToast()
  clearAccountState()
  showScreen('grid')
}

/** Signs out. Everything of the account stops before its state is cleared, so that no late result ends up there. */
export const doLogout = async (withOthers = true) => {
  isSigningOut = true
  showLoading()
  // If the page closes meanwhile, the next start finishes the sign-out.
  writeLocal(SIGN_OUT_KEY, '1')
  await storage.delete(KEY).catch(() => {})
  await endAccountHooks()
  if (fbAuthAvailable()) await fbLogout()
  // A profile that was saved meanwhile has stored the session again.
  await storage.delete(KEY).catch(() => {})
  removeLocal(SIGN_OUT_KEY)
  if (withOthers) windows.postMessage(null)
  try {
    localStorage.removeItem('vx_guest_temp_pass')
    for (const key of ['vx_guest_pass', 'vx_guest_join', 'vx_guest_banner_off', 'vx_resume_admin']) {
      sessionStorage.removeItem(key)
    }
  } catch {
    // Where storage is blocked, none of these values was stored.
  }
  clearPage()
  isSigningOut = false
  showAuthScreen()
}
