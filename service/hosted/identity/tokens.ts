import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto'
import { join } from 'node:path'
import { createRemoteJWKSet, errors, type JWTPayload, type JWTVerifyGetKey, jwtVerify, SignJWT } from 'jose'
import { loadOrCreateSecret } from '../../secret'
import { SetupError } from '../../settings'
import type { Account } from './accounts'

/** Whose token it is. `token` holds its verified claims. */
export interface TokenHolder {
  uid: string
  email?: string
  name?: string
  token: Record<string, unknown>
}

/** Seconds for which an ID token is valid. */
export const TOKEN_SECONDS = 3600

const issuerOf = (projectId: string) => `https://securetoken.google.com/${projectId}`

type Claims = JWTPayload & { sub: string; auth_time: number; email?: string; name?: string }

/** Errors when the keys can't be fetched, which say nothing about the token. */
const KEY_FETCH_ERRORS = ['ERR_JOSE_GENERIC', 'ERR_JWKS_TIMEOUT', 'ERR_JWKS_INVALID']

/** The claims of a token that is genuine, of this project and in force; else null. */
const readClaims = async (
  idToken: string,
  keys: JWTVerifyGetKey,
  algorithm: string,
  projectId: string,
  at?: number,
) => {
  try {
    const { payload } = await jwtVerify(idToken, keys, {
      algorithms: [algorithm],
      issuer: issuerOf(projectId),
      audience: projectId,
      requiredClaims: ['sub', 'iat', 'exp', 'auth_time'],
      currentDate: at === undefined ? undefined : new Date(at),
    })
    return payload.sub ? (payload as Claims) : null
  } catch (error) {
    if (error instanceof errors.JOSEError && !KEY_FETCH_ERRORS.includes(error.code)) return null
    throw error
  }
}

const newKey = () => {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  return privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
}

/** The key that signs tokens. Whoever has it can sign in as anybody, so it isn't kept in the database and its copies. */
const openKey = (folder: string) => {
  const name = 'identity-key.pem'
  const pem = loadOrCreateSecret(folder, name, newKey)
  try {
    return createPrivateKey(pem)
  } catch {
    throw new SetupError(
      `${join(folder, name)} holds no key. Put back a copy, or delete it: everybody then has to sign in again.`,
    )
  }
}

export const openTokens = (secretFolder: string, projectId: string, now: () => number) => {
  const key = openKey(secretFolder)
  const publicKey = createPublicKey(key)
  const pem = key.export({ type: 'pkcs8', format: 'pem' })
  return {
    /** Signs the marks of known devices. */
    markSecret: createHash('sha256').update(`marks ${pem}`).digest('base64url'),
    /** `signedInAt` is when the password was given, in seconds. */
    sign: ({ uid, email, name, photo, generation }: Account, signedInAt: number) => {
      const at = Math.floor(now() / 1000)
      return new SignJWT({
        ...(name && { name }),
        ...(photo && { picture: photo }),
        user_id: uid,
        ...(email && { email, email_verified: false }),
        auth_time: signedInAt,
        generation,
        firebase: email
          ? { identities: { email: [email] }, sign_in_provider: 'password' }
          : { identities: {}, sign_in_provider: 'anonymous' },
      })
        .setProtectedHeader({ alg: 'ES256', typ: 'JWT' })
        .setSubject(uid)
        .setIssuer(issuerOf(projectId))
        .setAudience(projectId)
        .setIssuedAt(at)
        .setExpirationTime(at + TOKEN_SECONDS)
        .sign(key)
    },
    read: (idToken: string) => readClaims(idToken, async () => publicKey, 'ES256', projectId, now()),
  }
}

const VENDOR_KEYS_URL = 'https://www.googleapis.com/service_accounts/v1/jwk/securetoken@system.gserviceaccount.com'

/**
 * Returns a check for the tokens of a real hosted project, by the vendor's published keys. It resolves to null for a bad token,
 * and throws when the keys can't be fetched, so that an outage isn't taken for a forgery.
 */
export const hostedVerifier = (projectId: string, keysUrl = VENDOR_KEYS_URL) => {
  // For an unknown key, the cached list is fetched again sooner, but at most every 30 seconds.
  const keys = createRemoteJWKSet(new URL(keysUrl), { cacheMaxAge: 6 * 3600_000 })
  return async (idToken: string): Promise<TokenHolder | null> => {
    const claims = await readClaims(idToken, keys, 'RS256', projectId)
    return claims && { uid: claims.sub, email: claims.email, name: claims.name, token: claims }
  }
}
