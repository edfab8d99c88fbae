import { bootstrap } from '../../common/invites'
import { closeAllDialogs, sure, tell, vxPrompt } from '../kernel/dialog'
import { i18nSavePref, setLanguage, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { accountState, clearAccountState, state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { ask } from './ask'
import { boot, hideGate, showAuthScreen } from './cover'
import { fbAuthAvailable, initFirebase } from './hosted'
import { claimInvite, pendingInvite } from './invite'
import { tenants } from './lifetime'
import { BACKEND_URL } from './settings'
import { fbLoadProfile, fbLogout, fbToAppUser, type User } from './user'

declare module '../kernel/state' {
  interface State {
    /** What the account may run: "superadmin", "orgadmin", "member", "domestic", or empty. */
    adminRole: string
  }
}
accountState(() => ({ adminRole: '' }))

const KEY = 'pendrel-session'
const MONTH = 30 * 24 * 60 * 60 * 1000

const FIELDS = 'userId email name avatar context lang country nickname onboarded onboard toured touredAt guest'.split(
  ' ',
) as (keyof User)[]

/**
 * All windows have the same person. One that shows another than who signed in just now, or whose person signed out,
 * starts again: it would go on showing what the next one must not see.
 */
const windows = new BroadcastChannel('velmora-session')
windows.onmessage = ({ data: userId }: MessageEvent<User['userId'] | null>) => {
  if (state.currentUser && state.currentUser.userId !== userId) location.reload()
}

/** Makes somebody the signed-in person. The same account keeps its record, so that nobody holds an old one. */
export const setSession = async (user: User) => {
  const record = Object.fromEntries(FIELDS.map(field => [field, user[field]])) as unknown as User
  record.expiresAt = Date.now() + MONTH
  if (state.currentUser?.userId === record.userId) Object.assign(state.currentUser, record)
  else state.currentUser = record
  // Without storage the sign-in lasts as long as the page.
  await storage.set(KEY, JSON.stringify(state.currentUser)).catch(() => {})
  windows.postMessage(record.userId)
}

const storedSession = async (): Promise<User | null> => {
  try {
    return JSON.parse((await storage.get(KEY))?.value ?? 'null')
  } catch {
    return null
  }
}

/** Whether somebody was signed in on this device last time. Only then the start has to wait for the identity client. */
export const mayBeSignedIn = async () => !!(await storedSession())

/** The person who was signed in when the page closed, or null. */
export const getSession = async (): Promise<User | null> => {
  const stored = await storedSession()
  if (!fbAuthAvailable()) {
    if (stored?.expiresAt && stored.expiresAt < Date.now()) {
      await storage.delete(KEY)
      return null
    }
    return stored
  }
  const client = await initFirebase()
  if (!client) return null
  await client.auth.authStateReady()
  const identity = client.auth.currentUser
  if (!identity) return null
  const profile = await fbLoadProfile(identity.uid)
  // Without an answer the last known profile is better than an empty one.
  if (!profile && stored?.userId === identity.uid) return stored
  return fbToAppUser(identity, profile)
}

/** Asks the service what this account may do. Without an accepted invitation that is next to nothing, so say it. */
const initAdminState = async (user: User) => {
  if (!fbAuthAvailable() || !BACKEND_URL) return
  try {
    const code = pendingInvite.get(user.userId)
    if (code) {
      await claimInvite(code)
        .then(() => pendingInvite.forget(user.userId))
        .catch(error => console.warn('[Velmora] claim-invite falhou:', error))
    }
    const { admin, role } = await ask(bootstrap, {})
    if (state.currentUser !== user) return
    state.adminRole = role || (admin ? 'superadmin' : '')
    redraw()
    if (!state.adminRole && !user.guest) void askForInvite(user)
  } catch (error) {
    console.warn('[Velmora] Papel da conta indisponível:', error)
  }
}

const askForInvite = async (user: User) => {
  const text = t(
    'Sua conta ainda não tem um convite aceito, então a IA na nuvem está desligada para ela.\n\nVocê tem um código de convite?',
  )
  if (!(await sure(text, t('Informar código')))) return
  const code = await vxPrompt(t('Código de convite'), pendingInvite.get(user.userId) ?? '')
  if (!code || state.currentUser !== user) return
  try {
    await claimInvite(code)
    pendingInvite.forget(user.userId)
    await initAdminState(user)
    services.models?.invalidateUserFeatures()
  } catch (error) {
    await tell((error as Error).message)
    if (state.currentUser === user) void askForInvite(user)
  }
}

/** Everything behind the sign-in. It comes while the person signs in. */
export const inside = { loaded: Promise.resolve<unknown>(undefined) }

/** Brings the page to life for the signed-in person. Nobody waits for it: the page is usable when the cover goes. */
export const loginSuccess = async () => {
  const user = state.currentUser
  if (!user) return
  const stillHere = () => state.currentUser === user
  boot(t('Sincronizando suas threads…'))
  await inside.loaded
  for (const tenant of tenants.rows) {
    await tenant.begin?.(user)
    if (!stillHere()) return
  }
  hideGate()
  if (user.lang || user.country) {
    await setLanguage(user.lang, user.country)
    i18nSavePref()
  }
  await initAdminState(user)
  if (stillHere()) for (const tenant of tenants.rows) void tenant.shown?.(user)
}

/** Signs out. Everything of the account stops before it is cleared, so that nothing late lands in the emptied page. */
export const doLogout = async () => {
  boot()
  for (const tenant of tenants.rows.toReversed()) tenant.end?.()
  if (fbAuthAvailable()) await fbLogout()
  await storage.delete(KEY).catch(() => {})
  windows.postMessage(null)
  try {
    localStorage.removeItem('vx_guest_temp_pass')
    for (const key of ['vx_guest_pass', 'vx_guest_join', 'vx_guest_banner_off', 'vx_resume_admin']) {
      sessionStorage.removeItem(key)
    }
  } catch {
    // Where storage is blocked, none of them was kept.
  }
  closeAllDialogs()
  clearAccountState()
  showScreen('grid')
  showAuthScreen()
}
