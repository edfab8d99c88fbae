import type { IncomingMessage } from 'node:http'
import type { HttpBindings } from '@hono/node-server'
import { type Context, Hono } from 'hono'
import * as v from 'valibot'
import { type BodySchema, REQUEST_ID_HEADER, type Route, type ValidBody } from '../../common/route'
import type { Access } from '../access'
import type { LiveData } from '../hosted/database'
import type { TokenHolder } from '../hosted/identity'
import { parseJsonPieces } from '../json'
import { report } from '../log'
import { memoryShare } from '../memory'
import type { Settings } from '../settings'
import type { Store } from '../store'
import type { TryCode } from './attempts'
import type { Guests } from './guests'
import type { Member, Members } from './members'
import type { People } from './people'
import { Refusal } from './refusal'
import type { DoOnce } from './repeats'
import type { Sessions } from './sessions'

/** The context of a request, with Node's own request and response as `env.incoming` and `env.outgoing`. */
export type RequestContext = Context<{ Bindings: HttpBindings }>

/** Everything that the backend's routes work with. */
export interface Backend {
  /** The app to which routes are added. */
  app: Hono<{ Bindings: HttpBindings }>
  settings: Settings
  store: Store
  live: LiveData
  members: Members
  guests: Guests
  access: Access
  sessions: Sessions
  people: People
  tryCode: TryCode
  doOnce: DoOnce
  /** Whose token it is; null for an expired or forged one. */
  verify: (idToken: string) => Promise<TokenHolder | null>
  /** The same for the token of a program on somebody's own machine. */
  verifyDevice: (token: string) => Promise<TokenHolder | null>
}

export interface Caller extends TokenHolder {
  /** Null until an invitation was accepted: such an account may do next to nothing. */
  member: Member | null
}

interface Options {
  /** Largest body in bytes. */
  limit?: number
  /** Also for accounts without an accepted invitation. */
  open?: boolean
  /** Also for the guests of a room, who count as members while their host is there. */
  guests?: boolean
  /** Only for programs on somebody's own machine, which have a device token and no other. */
  devices?: boolean
  /** Done once, although browsers may repeat the request: it would create or send something twice. Its answer isn't a `Response`. */
  once?: boolean
}

// Stop at the first error: a request can have one for each of its values, and a list of them all would take much memory.
v.setGlobalConfig({ abortEarly: true })

/** For an invalid body whose schema has no message of its own. */
const invalidRequest = new Refusal(400, 'O serviço não entendeu este pedido. Recarregue a página e tente de novo.')

const noAccessText = (isGuest: boolean, isForGuests = false) =>
  !isGuest
    ? 'Sua conta ainda não tem um convite aceito. Peça um código ao administrador.'
    : isForGuests
      ? 'O anfitrião saiu da sala. Você pode continuar lendo, mas para promptar crie sua conta gratuita.'
      : 'Convidados ainda não podem fazer isto. Crie sua conta gratuita para continuar.'

/** A conditional type, so that it is inferred from the route alone, and what a handler returns is checked against it. */
export type Handler<R extends Route, Person = Caller> =
  R extends Route<infer Body, infer Answer>
    ? (
        input: ValidBody<Body>,
        caller: Person,
        context: RequestContext,
      ) => Answer | Response | Promise<Answer | Response>
    : never

const tooLarge = () => new Refusal(413, 'O pedido é grande demais.')

/** Reads a body by events. With `for await`, each piece would wait for the work of other requests in between. */
const receive = (request: IncomingMessage, limit: number) =>
  new Promise<Buffer[]>((done, fail) => {
    const pieces: Buffer[] = []
    let bytesLeft = limit
    const take = (piece: Buffer) => {
      bytesLeft -= piece.length
      pieces.push(piece)
      if (bytesLeft >= 0) return
      request.off('data', take)
      fail(tooLarge())
    }
    if (Number(request.headers['content-length']) > limit) fail(tooLarge())
    else request.on('data', take)
    request.once('end', () => done(pieces))
    request.once('close', () => fail(new Error('aborted')))
    request.once('error', fail)
  })

const readBody = async <Body extends BodySchema>(c: RequestContext, body: Body, limit: number) => {
  // Not through `c.req`, which would keep the body in memory until the response is complete.
  const pieces = await receive(c.env.incoming, limit)
  const given = await parseJsonPieces(pieces).catch(() => {
    throw tooLarge()
  })
  const schema = body.kind === 'schema' ? (body as v.GenericSchema) : v.object(body as v.ObjectEntries)
  const parsed = v.safeParse(schema, given, { message: invalidRequest.message })
  if (!parsed.success) throw new Refusal(400, parsed.issues[0].message)
  return parsed.output as ValidBody<Body>
}

/** Adds a route of `common/` for people who are signed in. `handle` returns the answer, or a whole `Response`. */
export const addRoute = <R extends Route>(
  backend: Backend,
  { path, body }: R,
  { limit = 64 * 1024, open, guests, devices, once }: Options,
  handle: Handler<R>,
) =>
  backend.app.post(path, async c => {
    // Before the body is read, since that takes memory.
    const token = c.req.header('authorization')?.match(/^Bearer (.+)$/)?.[1]
    const identity = token ? await (devices ? backend.verifyDevice : backend.verify)(token) : null
    if (!identity) throw new Refusal(401, 'Entre na sua conta para continuar.')
    const { uid } = identity
    // Registered before the member is read, so that somebody who is locked out in between is cut off too.
    backend.sessions.addResponse(uid, c.env.outgoing)
    const member = (await backend.members.get(uid)) ?? (guests ? await backend.guests.get(uid, backend) : null)
    if (member?.host) backend.sessions.addResponse(member.host.uid, c.env.outgoing)
    if (member?.disabled) throw new Refusal(403, 'Sua conta foi desativada. Fale com quem administra o Velmora.')
    if (!member && !open) throw new Refusal(403, noAccessText(await backend.guests.isGuest(uid), guests))
    if (member) memoryShare.getStore()?.assignTo(uid)
    const input = await readBody(c, body, limit)
    const work = async () => handle(input, { ...identity, member }, c)
    // Pages of older versions send no id. A long one is none of the page's, and would only fill the database.
    const requestId = once && c.req.header(REQUEST_ID_HEADER)?.match(/^[\w-]{1,60}$/)?.[0]
    const result = await (requestId ? backend.doOnce(`${uid} ${requestId}`, work) : work())
    return result instanceof Response ? result : c.json(result ?? {})
  })

/** Adds a route for anybody, with or without an account. */
export const addPublicRoute = <Body extends BodySchema>(
  { app }: Backend,
  { path, body }: Route<Body>,
  handle: (input: ValidBody<Body>, context: RequestContext) => Promise<Response>,
) =>
  app.post(path, async c => {
    // Pages of other origins can send other types without a preflight, and could use up a network's tries.
    if (!c.req.header('content-type')?.startsWith('application/json')) throw invalidRequest
    return handle(await readBody(c, body, 1024), c)
  })

/** Turns any error into a message for people. The service's own faults are logged, without the request's content. */
export const asRefusal = (error: unknown, what: string): Refusal => {
  if (error instanceof Refusal) return error
  report(`[service] ${what}`, error)
  return new Refusal(500, 'O serviço falhou. Tente de novo em instantes.')
}

/** Resolves to a refusal instead of throwing it, for routes whose answer includes refusals. */
export const catchRefusal = async <T extends object>(work: () => Promise<T>) => {
  try {
    return { ok: true as const, ...(await work()) }
  } catch (error) {
    if (error instanceof Refusal) return { ok: false as const, ...error.refused }
    throw error
  }
}

/** An app that answers errors with an `ErrorBody`, or in the form that `form` gives them. */
export const newApi = (form: (refusal: Refusal) => Pick<Refusal, 'status'> & { refused: object } = one => one) =>
  new Hono<{ Bindings: HttpBindings }>().onError((error, c) => {
    const { refused, status } = form(asRefusal(error, `${c.req.method} ${c.req.path}`))
    return c.json(refused, status)
  })
