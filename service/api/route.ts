import { type Context, Hono } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import * as v from 'valibot'
import type { LiveDatabase } from '../hosted/database'
import type { IdentityOf } from '../hosted/identity'
import type { Settings } from '../settings'
import type { Store } from '../store'
import type { Member, Members } from './members'

/** What the backend's routes stand on. */
export interface Backend {
  settings: Settings
  store: Store
  live: Pick<LiveDatabase, 'get' | 'update' | 'transact'>
  members: Members
  /** Whose token it is; null for an expired or forged one. */
  verify: (idToken: string) => Promise<IdentityOf | null>
}

/** A refusal in words that people read as they come. */
export class Refusal extends Error {
  constructor(
    public status: ContentfulStatusCode,
    message: string,
  ) {
    super(message)
  }
}

export interface Caller extends IdentityOf {
  /** Null until an invitation was accepted: such an account may do next to nothing. */
  member: Member | null
}

interface Options<S extends v.GenericSchema> {
  body: S
  /** Largest body in bytes. */
  limit?: number
  /** Also for accounts without an accepted invitation. */
  open?: boolean
}

type Session = { Variables: { caller: Caller } }

/**
 * Adds a route that takes JSON from a signed-in person and answers JSON, or a response of its own. A body that its schema
 * doesn't take is refused with a clear error before the route sees it.
 */
export const post = <S extends v.GenericSchema>(
  app: Hono,
  backend: Backend,
  path: string,
  { body, limit = 64 * 1024, open }: Options<S>,
  answer: (input: v.InferOutput<S>, caller: Caller, context: Context) => unknown,
) =>
  app.post(
    path,
    // First of all, since the limit holds a body in memory.
    async (c: Context<Session>, next) => {
      const token = c.req.header('authorization')?.match(/^Bearer (.+)$/)?.[1]
      const identity = token ? await backend.verify(token) : null
      if (!identity) throw new Refusal(401, 'Entre na sua conta para continuar.')
      const member = await backend.members.get(identity.uid)
      if (!member && !open)
        throw new Refusal(403, 'Sua conta ainda não tem um convite aceito. Peça um código ao administrador.')
      c.set('caller', { ...identity, member })
      await next()
    },
    bodyLimit({ maxSize: limit, onError: c => c.json({ error: 'O pedido é grande demais.' }, 413) }),
    async (c: Context<Session>) => {
      const read = v.safeParse(body, await c.req.json().catch(() => undefined))
      if (!read.success) {
        const [issue] = read.issues
        throw new Refusal(400, `Pedido inválido: ${v.getDotPath(issue) ?? 'corpo'}: ${issue.message}`)
      }
      const result = await answer(read.output, c.get('caller'), c)
      return result instanceof Response ? result : c.json(result ?? {})
    },
  )

/** An app whose failures come out as {error}, and whose own faults are logged without the request's content. */
export const newApi = () =>
  new Hono().onError((error, c) => {
    if (error instanceof Refusal) return c.json({ error: error.message }, error.status)
    console.error(`[service] ${c.req.method} ${c.req.path}:`, error)
    return c.json({ error: 'O serviço falhou. Tente de novo em instantes.' }, 500)
  })
