import { translatedError } from '../kernel/language'
import { storage } from '../kernel/storage'
import { settings } from './settings'

/** An account that exists on this device alone, for a deployment without hosted services. */
export interface LocalUser {
  /** The time it was made, in ms. */
  id: number
  name: string
  email: string
  /** "pbkdf2$" + rounds + "$" + this account's own salt + "$" + the hash, in hexadecimal. */
  passwordHash: string
  /** False until the six-digit code was right. */
  verified: boolean
  lang: string
  country: string
  createdAt: string
  [field: string]: unknown
}

const KEY = 'pendrel-users'

export const getUsers = async (): Promise<LocalUser[]> => {
  // Rejects if reading fails: with an empty list, the next new account would overwrite all others.
  const [stored] = await storage.read([KEY])
  return stored ? JSON.parse(stored) : []
}

export const saveUsers = async (users: LocalUser[]) => {
  await storage.set(KEY, JSON.stringify(users))
}

const ROUNDS = 310_000

const hex = (bytes: Uint8Array) => Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')

const derive = async (password: string, salt: string, rounds: number) => {
  if (!crypto.subtle) {
    throw translatedError('Neste endereço o navegador não protege senhas: o Velmora precisa ser aberto por https.')
  }
  const encoder = new TextEncoder()
  const key = await crypto.subtle.importKey('raw', encoder.encode(password), 'PBKDF2', false, ['deriveBits'])
  const fullSalt = encoder.encode(salt + (settings.localSalt ?? ''))
  return hex(
    new Uint8Array(
      await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt: fullSalt, iterations: rounds }, key, 256),
    ),
  )
}

export const hashPassword = async (password: string) => {
  const salt = hex(crypto.getRandomValues(new Uint8Array(16)))
  return `pbkdf2$${ROUNDS}$${salt}$${await derive(password, salt, ROUNDS)}`
}

export const passwordMatches = async (password: string, stored: string) => {
  const [kind, rounds, salt, hash] = stored.split('$')
  return kind === 'pbkdf2' && (await derive(password, salt, Number(rounds))) === hash
}

/** Six digits, each code equally likely. */
export const genOtpCode = () => {
  const random = new Uint32Array(1)
  do crypto.getRandomValues(random)
  while (random[0] >= 4_293_900_000)
  return String(100_000 + (random[0] % 900_000))
}

/** Sends a code by the deployment's e-mail service; false when there is none or it refused. */
export const trySendEmailCode = async (email: string, name: string, code: string): Promise<boolean> => {
  const service = settings.email
  if (!service?.publicKey || !service.serviceId || !service.templateId) return false
  try {
    const response = await fetch('https://api.emailjs.com/api/v1.0/email/send', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        service_id: service.serviceId,
        template_id: service.templateId,
        user_id: service.publicKey,
        template_params: { to_email: email, to_name: name, verification_code: code, from_name: 'Velmora' },
      }),
    })
    if (!response.ok) throw new Error(await response.text())
    return true
  } catch (error) {
    console.warn('EmailJS error:', error)
    return false
  }
}
