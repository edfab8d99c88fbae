import type { User as Identity } from 'firebase/auth'
import { mergeText } from '../../common/concurrent-edits'
import { showAlert } from '../kernel/dialog'
import { t, translatedError } from '../kernel/language'
import { readLocal, removeLocal, writeLocal } from '../kernel/local-storage'
import { accountState } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { currentIdentity, initFirebase, webSocketWarning } from './firebase'

/** The signed-in person, with a hosted account or one on this device. */
export interface User {
  /** Text for hosted accounts, a number for those of this device. */
  userId: string | number
  email: string
  name: string
  avatar: string | null
  context: string
  lang: string | null
  country: string | null
  nickname: string | null
  onboarded: boolean
  onboard: unknown
  toured: boolean
  touredAt: number | null
  /** A temporary account of somebody who was invited to a room. */
  guest?: boolean
  /** When a stored session expires, in ms. Hosted accounts ignore it. */
  expiresAt?: number
}

/** What the person's profile holds in the live database. Only ever changed field by field; null removes one. */
export type UserProfile = Partial<Omit<User, 'userId' | 'expiresAt'>>

declare module '../kernel/state' {
  interface State {
    currentUser: User | null
  }
}
accountState(() => ({ currentUser: null }))

const mailName = (email?: string | null) => email?.split('@')[0] ?? ''

export const shownName = (user: User) => user.nickname || user.name || mailName(user.email)

/** A photo as the background of an avatar. */
export const photoStyle = (photo?: string | null) => (photo ? `background-image: url("${photo}")` : '')

export const fbToAppUser = (
  identity: Pick<Identity, 'uid' | 'email' | 'displayName'> & { isAnonymous?: boolean },
  profile: UserProfile | null = {},
): User => ({
  userId: identity.uid,
  email: identity.email || profile?.email || '',
  name: profile?.name || identity.displayName || mailName(identity.email),
  avatar: profile?.avatar ?? null,
  context: profile?.context ?? '',
  lang: profile?.lang ?? null,
  country: profile?.country ?? null,
  nickname: profile?.nickname ?? null,
  onboarded: !!profile?.onboarded,
  onboard: profile?.onboard ?? null,
  toured: !!profile?.toured,
  touredAt: profile?.touredAt ?? null,
  guest: !!(identity.isAnonymous || profile?.guest),
})

const UNSENT = 'vx_profile:'

/** A new `context`, and the texts that it may replace. Any other text comes from another device, and is merged with it. */
interface ContextChange {
  text: string
  from: string[]
}

interface Changes extends Record<string, unknown> {
  about?: ContextChange
}

const contextAfter = ({ text, from }: ContextChange, stored?: string | null) => mergeText(stored ?? '', text, ...from)

/** Changes that the database hasn't confirmed yet, stored since the page may close before the network is back. */
const unsent = (uid: string): Changes => JSON.parse(readLocal(UNSENT + uid) ?? '{}')

/** Removes these changes from the unconfirmed ones, except fields that have changed again meanwhile. */
const removeUnsent = (uid: string, fields: Record<string, unknown>) => {
  const isSettled = ([name, value]: [string, unknown]) => JSON.stringify(value) === JSON.stringify(fields[name])
  const unsettled = Object.entries(unsent(uid)).filter(field => !isSettled(field))
  if (unsettled.length) writeLocal(UNSENT + uid, JSON.stringify(Object.fromEntries(unsettled)))
  else removeLocal(UNSENT + uid)
}

/** The stored profile: empty if there is none yet, null if it can't be read. */
export const fbLoadProfile = async (uid: string): Promise<UserProfile | null> => {
  const client = await initFirebase()
  if (!client) return null
  const { get, ref } = client.live
  const changes = unsent(uid)
  if (Object.keys(changes).length) void send(uid, changes)
  const timeout = new Promise<never>((_, fail) => setTimeout(fail, 6000, new Error('time-out')))
  try {
    const profile = (await Promise.race([get(ref(client.db, `users/${uid}/profile`)), timeout])).val()
    // Add changes that haven't reached the database yet.
    const { about, ...fields } = unsent(uid)
    return { ...profile, ...fields, ...(about && { context: contextAfter(about, profile?.context) }) }
  } catch (error) {
    console.warn('[Velmora] Perfil indisponível:', error)
    return null
  }
}

const send = async (uid: string, changes: Changes): Promise<boolean> => {
  const { about, ...fields } = changes
  try {
    const client = await initFirebase()
    if (!client) throw new Error('offline')
    const { child, ref, runTransaction, update } = client.live
    const profileRef = ref(client.db, `users/${uid}/profile`)
    const write = (about: ContextChange) =>
      runTransaction(child(profileRef, 'context'), stored => contextAfter(about, stored), { applyLocally: false })
    await Promise.all([update(profileRef, fields), about && write(about)])
    removeUnsent(uid, changes)
    return true
  } catch (error) {
    // The connection broke, and the changes may or may not have arrived: send them again.
    if ((error as Error).message === 'disconnect') return send(uid, changes)
    console.warn('[Velmora] Perfil não salvo:', error)
    // After a sign-out, the changes are sent at the next sign-in.
    if (currentIdentity()?.uid !== uid) return false
    removeUnsent(uid, changes)
    coopToast(t('Seu perfil não foi salvo. Toque aqui para tentar de novo.'), () => void fbSaveProfile(uid, changes))
    return false
  }
}

/** Writes only these fields, as soon as there is a network. If the database refuses, a toast says so and offers to retry. */
export const fbSaveProfile = (uid: string, changes: Changes): Promise<boolean> => {
  const earlier = unsent(uid)
  // The database may hold the text of any earlier change by now: this one replaces them all.
  changes.about?.from.push(...(earlier.about?.from ?? []))
  writeLocal(UNSENT + uid, JSON.stringify({ ...earlier, ...changes }))
  return send(uid, changes)
}

const AUTH_ERRORS: Record<string, string> = {
  'auth/invalid-email': 'E-mail inválido.',
  'auth/user-not-found': 'E-mail ou senha incorretos.',
  'auth/wrong-password': 'E-mail ou senha incorretos.',
  'auth/invalid-credential': 'E-mail ou senha incorretos.',
  'auth/email-already-in-use': 'Este e-mail já está cadastrado.',
  'auth/user-disabled': 'Sua conta foi desativada. Fale com quem administra o Velmora.',
  'auth/weak-password': 'Senha muito fraca (mínimo 6 caracteres).',
  'auth/too-many-requests': 'Muitas tentativas. Tente novamente em alguns minutos.',
  'auth/network-request-failed': 'Falha de conexão. Verifique sua internet.',
}

interface AuthError {
  code?: string
  message?: string
  /** The actual error, where the client reports a broken network. */
  customData?: { message?: string }
}

/** Why an account action failed, as text for people; `otherwise` if the error has no message. */
export const fbAuthErrorMsg = ({ code, message, customData }: AuthError, otherwise = 'Erro de autenticação.') => {
  // The response wasn't JSON, so it came from something other than the identity service.
  if (/^SyntaxError/.test(customData?.message ?? '')) return t('O serviço falhou. Tente de novo em instantes.')
  return t(AUTH_ERRORS[code ?? ''] ?? (message || otherwise))
}

/** The hosted client, or an error for people. If a file of it fails to load, Firefox only requests it again after a reload. */
const hostedClient = async () => {
  const client = await initFirebase()
  if (client) return client
  throw translatedError(
    'Esta parte não pôde ser carregada. Verifique sua internet; se ela funciona, recarregue a página.',
  )
}

export const fbLogin = async (email: string, password: string): Promise<User> => {
  const { auth, identity } = await hostedClient()
  const { user } = await identity.signInWithEmailAndPassword(auth, email, password)
  const profile = await fbLoadProfile(user.uid)
  const warning = !profile && (await webSocketWarning())
  if (warning) await showAlert(warning)
  return fbToAppUser(user, profile)
}

export const fbRegister = async (email: string, password: string, profile: UserProfile & { name: string }) => {
  const { auth, identity, live } = await hostedClient()
  const warning = await webSocketWarning()
  if (warning) throw new Error(warning)
  const { user } = await identity.createUserWithEmailAndPassword(auth, email, password)
  void fbSaveProfile(user.uid, { ...profile, createdAt: live.serverTimestamp() })
  return fbToAppUser(user, profile)
}

export const fbLogout = async () => {
  const client = await initFirebase()
  await client?.identity.signOut(client.auth).catch(error => console.warn('[Velmora] Saída:', error))
}
