import { LibsqlError } from '@libsql/client'
import { type Context, Hono } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { HTTPException } from 'hono/http-exception'
import * as v from 'valibot'
import { Email } from '../../../common/console/scope'
import { exactText } from '../../../common/field'
import { report } from '../../log'
import type { Store } from '../../store'
import { type Account, openAccounts } from './accounts'
import { type CallerPlace, openAttempts } from './attempts'
import { openKnownDevices } from './known-devices'
import { hashPassword, passwordMatches } from './passwords'
import { openQueue } from './queue'
import { openTokens, TOKEN_SECONDS, type TokenHolder } from './tokens'

export { hostedVerifier, type TokenHolder } from './tokens'

interface Caller {
  address: string
  /** The caller's address, and their device if the account with this e-mail was signed in there before. */
  placeOf(email: string): Promise<CallerPlace>
  /** Remembers the caller's device as one where this account was signed in, if its invitation was accepted. */
  rememberDevice(account: Account): Promise<void>
}

/** Seconds after the password was given in which e-mail and password may be changed and the account deleted. */
const RECENT_SECONDS = 300

/** The client makes its `auth/…` code from the part before " : " and shows the rest as the message. */
const refusal = (message: string) => new HTTPException(400, { message })

const answerError = (c: Context, status: 400 | 413, message: string) =>
  c.json({ error: { code: status, message, errors: [{ message, domain: 'global', reason: 'invalid' }] } }, status)

const tooMany = () => refusal('TOO_MANY_ATTEMPTS_TRY_LATER')

const credentials = { email: v.optional(exactText(1000)), password: v.optional(exactText(1000)) }

const signUp = { ...credentials, idToken: v.optional(v.string()) }

const signedIn = { idToken: v.string() }

const changes = {
  ...credentials,
  ...signedIn,
  displayName: v.nullish(exactText(256)),
  photoUrl: v.nullish(exactText(2048)),
}

const emailFrom = (typed = '') => {
  if (!typed.trim()) throw refusal('MISSING_EMAIL')
  const email = v.safeParse(Email, typed)
  if (!email.success) throw refusal('INVALID_EMAIL')
  return email.output
}

const checkNewPassword = (password: string) => {
  if (!password) throw refusal('MISSING_PASSWORD')
  if (password.length < 6) throw refusal('WEAK_PASSWORD : Password should be at least 6 characters')
}

/** Turns the database's constraint error into a refusal. Only the database can decide when two people want one address. */
const emailTaken = (error: unknown): never => {
  if (error instanceof LibsqlError && error.code.startsWith('SQLITE_CONSTRAINT')) throw refusal('EMAIL_EXISTS')
  throw error
}

/** Stands in for the hosted identity service: answers its client library, for accounts with a password or with none yet. */
export const openIdentity = async ({
  store,
  secretFolder,
  projectId,
  isMember = () => true,
  isDisabled = () => false,
  now = Date.now,
}: {
  store: Store
  secretFolder: string
  projectId: string
  /** Whether an account's invitation was accepted. Until then, somebody else can still sign up with its e-mail. */
  isMember?: (uid: string) => boolean
  /** Whether an account may not sign in. */
  isDisabled?: (uid: string) => boolean
  now?: () => number
}) => {
  const accounts = await openAccounts(store)
  const tokens = openTokens(secretFolder, projectId, now)
  const attempts = openAttempts(now, isMember)
  const queue = openQueue()
  const devices = openKnownDevices(tokens.markSecret)

  const seconds = () => Math.floor(now() / 1000)

  const startSession = async (account: Account, signedInAt: number) => ({
    localId: account.uid,
    email: account.email,
    displayName: account.name,
    idToken: await tokens.sign(account, signedInAt),
    refreshToken: await accounts.startSession(account, signedInAt, now()),
    expiresIn: String(TOKEN_SECONDS),
  })

  /** The token's account and claims, or the message of the refusal if the token isn't valid. */
  const holderOf = async (idToken: string) => {
    const claims = await tokens.read(idToken)
    if (!claims) return 'INVALID_ID_TOKEN'
    const account = await accounts.byUid(claims.sub)
    if (!account) return 'USER_NOT_FOUND'
    return account.generation === claims.generation ? { account, claims } : 'TOKEN_EXPIRED'
  }

  const requireHolder = async (idToken: string) => {
    const holder = await holderOf(idToken)
    if (typeof holder === 'string') throw refusal(holder)
    return holder
  }

  const requireRecent = (signedInAt: number) => {
    if (seconds() - signedInAt > RECENT_SECONDS) throw refusal('CREDENTIAL_TOO_OLD_LOGIN_AGAIN')
  }

  const requireAllowed = (isAllowed: boolean) => {
    if (!isAllowed) throw tooMany()
  }

  /** Queues work on a password. Sign-ins count their tries in `work`: by then, earlier right passwords have got theirs back. */
  const inTurn = <T>(email: string, place: CallerPlace, work: () => Promise<T>) =>
    queue(attempts.queuedCaller(email, place), tooMany(), work)

  /** Removes an account without an accepted invitation that has this e-mail, since its address may belong to somebody else. */
  const freeEmail = async (email: string, uid?: string) => {
    const holder = await accounts.byEmail(email)
    if (holder && holder.uid !== uid && !isMember(holder.uid)) await accounts.remove(holder.uid)
  }

  const call =
    <Fields extends v.ObjectEntries>(
      fields: Fields,
      answer: (request: v.InferOutput<v.ObjectSchema<Fields, undefined>>, caller: Caller) => Promise<object>,
    ) =>
    (body: unknown, caller: Caller) => {
      const request = v.safeParse(v.object(fields), body)
      if (request.success) return answer(request.output, caller)
      const [issue] = request.issues
      throw refusal(`INVALID_ARGUMENT : ${v.getDotPath(issue) ?? 'body'}: ${issue.message}`)
    }

  const calls = new Map([
    [
      'accounts:signUp',
      call(signUp, async ({ idToken, email: typed, password = '' }, { address, placeOf }) => {
        const holder = idToken === undefined ? null : (await requireHolder(idToken)).account
        if (holder?.email) throw refusal('OPERATION_NOT_ALLOWED')
        // An anonymous account, to which e-mail and password can be added later.
        if (!holder && typed === undefined && !password) {
          requireAllowed(attempts.countSignUp(address))
          return startSession(await accounts.add('', '', now()), seconds())
        }
        const email = emailFrom(typed)
        checkNewPassword(password)
        const passwordHash = await inTurn(email, await placeOf(email), async () => {
          requireAllowed(attempts.countSignUp(address))
          return hashPassword(password)
        })
        await freeEmail(email)
        const account = await (holder
          ? accounts.change(holder, { email, password: passwordHash })
          : accounts.add(email, passwordHash, now())
        ).catch(emailTaken)
        if (!account) throw refusal('TOKEN_EXPIRED')
        attempts.signedUp(account.uid, address)
        return startSession(account, seconds())
      }),
    ],
    [
      'accounts:signInWithPassword',
      call(credentials, async ({ email: typed, password }, { placeOf, rememberDevice }) => {
        const email = emailFrom(typed)
        if (!password) throw refusal('MISSING_PASSWORD')
        const place = await placeOf(email)
        const account = await inTurn(email, place, async () => {
          requireAllowed(attempts.countSignIn(email, place))
          const found = await accounts.byEmail(email)
          const right = await passwordMatches(password, found?.password)
          if (!found || !right) throw refusal('INVALID_LOGIN_CREDENTIALS')
          attempts.signedIn(found, place)
          return found
        })
        if (isDisabled(account.uid)) throw refusal('USER_DISABLED')
        await rememberDevice(account)
        return { ...(await startSession(account, seconds())), registered: true }
      }),
    ],
    [
      'accounts:lookup',
      call(signedIn, async ({ idToken }, { rememberDevice }) => {
        const { account } = await requireHolder(idToken)
        await rememberDevice(account)
        const { uid, email, name: displayName, photo: photoUrl, createdAt } = account
        const profile = { email, displayName, photoUrl }
        return {
          users: [
            {
              ...profile,
              localId: uid,
              emailVerified: false,
              createdAt: String(createdAt),
              providerUserInfo: email ? [{ ...profile, providerId: 'password', rawId: email }] : [],
            },
          ],
        }
      }),
    ],
    [
      'accounts:update',
      call(changes, async ({ idToken, email, password, displayName, photoUrl }, { address, placeOf }) => {
        const { account, claims } = await requireHolder(idToken)
        const newCredentials = email !== undefined || password !== undefined
        // The client also calls this for codes sent by e-mail and to unlink providers, which don't exist here.
        if (!newCredentials && displayName === undefined && photoUrl === undefined)
          throw refusal('OPERATION_NOT_ALLOWED')
        if (newCredentials) {
          if (!account.email) throw refusal('OPERATION_NOT_ALLOWED')
          requireRecent(claims.auth_time)
          if (password !== undefined) checkNewPassword(password)
          requireAllowed(attempts.countRequest(address))
        }
        const newEmail = email === undefined ? undefined : emailFrom(email)
        if (newEmail) await freeEmail(newEmail, account.uid)
        const changed = await accounts
          .change(account, {
            email: newEmail,
            password:
              password && (await inTurn(account.email, await placeOf(account.email), () => hashPassword(password))),
            name: displayName === null ? '' : displayName,
            photo: photoUrl === null ? '' : photoUrl,
          })
          .catch(emailTaken)
        if (!changed) throw refusal('TOKEN_EXPIRED')
        // The client keeps the tokens that it has when it gets no others.
        const session = newCredentials ? await startSession(changed, claims.auth_time) : {}
        return {
          localId: changed.uid,
          email: changed.email,
          displayName: changed.name,
          photoUrl: changed.photo,
          ...session,
        }
      }),
    ],
    [
      'accounts:delete',
      call(signedIn, async ({ idToken }) => {
        const { account, claims } = await requireHolder(idToken)
        requireRecent(claims.auth_time)
        await accounts.remove(account.uid)
        return {}
      }),
    ],
  ])

  const routes = new Hono()

  routes.onError((error, c) => {
    if (error instanceof HTTPException) return answerError(c, 400, error.message)
    report('[identity]', error)
    // The client signs the person out at any error code that it can read here. Without one, it reports a network failure.
    return c.text('The identity service failed', 500)
  })

  const limit = bodyLimit({
    maxSize: 32 * 1024,
    onError: c => answerError(c, 413, 'PAYLOAD_TOO_LARGE : At most 32 kB'),
  })

  routes.post('/identitytoolkit.googleapis.com/v1/:call', limit, async c => {
    const answer = calls.get(c.req.param('call'))
    if (!answer) throw refusal('OPERATION_NOT_ALLOWED')
    // Pages of other origins can send other types without a preflight, and could use up a person's tries.
    if (!c.req.header('content-type')?.startsWith('application/json'))
      throw refusal('INVALID_ARGUMENT : Send the content type application/json')
    const body = await c.req.json().catch(() => {
      throw refusal('INVALID_ARGUMENT : The body is no JSON')
    })
    const address = c.req.header('x-velmora-address') ?? ''
    const caller: Caller = {
      address,
      placeOf: async email => ({ address, device: await devices.find(c, email) }),
      rememberDevice: async ({ uid, email }) => void (email && isMember(uid) && (await devices.mark(c, email))),
    }
    return c.json(await answer(body, caller))
  })

  routes.post('/securetoken.googleapis.com/v1/token', limit, async c => {
    const form = new URLSearchParams(await c.req.text())
    if (form.get('grant_type') !== 'refresh_token') throw refusal('INVALID_GRANT_TYPE')
    const refreshToken = form.get('refresh_token')
    if (!refreshToken) throw refusal('MISSING_REFRESH_TOKEN')
    const account = await accounts.resume(refreshToken, now())
    if (!account) throw refusal('TOKEN_EXPIRED')
    const idToken = await tokens.sign(account, account.signedInAt)
    return c.json({
      access_token: idToken,
      id_token: idToken,
      refresh_token: refreshToken,
      expires_in: String(TOKEN_SECONDS),
      token_type: 'Bearer',
      user_id: account.uid,
      project_id: projectId,
    })
  })

  return {
    /**
     * Mounted at '/' of the service. The header `x-velmora-address` tells the caller's address; the service sets it, over
     * anything that the caller sent.
     */
    routes,
    emailOf: async (uid: string) => (await accounts.byUid(uid))?.email,
    /** Ends the sessions of an account on all devices. */
    endSessions: accounts.endSessions,
    unused: accounts.unused,
    remove: accounts.remove,
    /** The generation of an account's valid sessions; infinite for a deleted account, which has none. */
    oldestSession: async (uid: string) => (await accounts.byUid(uid))?.generation ?? Number.POSITIVE_INFINITY,
    /** Null if the token is forged, expired, revoked, or of a deleted account. */
    verify: async (idToken: string): Promise<TokenHolder | null> => {
      const holder = await holderOf(idToken)
      if (typeof holder === 'string') return null
      const { account, claims } = holder
      return { uid: account.uid, email: account.email || undefined, name: account.name || undefined, token: claims }
    },
  }
}

export type Identity = Awaited<ReturnType<typeof openIdentity>>
