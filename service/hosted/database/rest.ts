import { randomBytes } from 'node:crypto'
import { Readable } from 'node:stream'
import { parseJson } from '../../../common/json'
import { jsonBuffers, parseJsonPieces } from '../../json'
import { memoryShare } from '../../memory'
import type { DatabaseContext } from './connection'
import { contentOf, parseQuery, select } from './query'
import { parseMerge, type RequestedChange } from './requests'
import { asDatabaseRefusal, newClientQueue } from './scheduler'
import { keysAt, valueAt } from './tree'
import { asList, DatabaseRefusal, MAX_READ_CHARS, parsePath, readTooLarge, STATUS } from './value'

const LETTERS = '-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz'

/** A new key that sorts after those made before, like the keys that clients make themselves. */
const newKey = (now: number) => {
  let time = ''
  for (let i = 0, rest = now; i < 8; i++, rest = Math.floor(rest / 64)) time = LETTERS[rest % 64] + time
  return time + Array.from(randomBytes(12), byte => LETTERS[byte % 64]).join('')
}

const requireValue = (data: unknown, what: string) => {
  if (data === undefined) throw new DatabaseRefusal('invalid', `${what} must be JSON`)
  return data
}

/** Reads a query from the parameters of an address; null if they have none. */
const queryOf = (params: URLSearchParams) => {
  const value = (name: string) => (params.has(name) ? requireValue(parseJson(params.get(name)), name) : undefined)
  const order = value('orderBy')
  const names = ['startAt', 'startAfter', 'endAt', 'endBefore', 'equalTo', 'limitToFirst', 'limitToLast']
  if (!names.some(name => params.has(name))) return null
  if (typeof order !== 'string')
    throw new DatabaseRefusal('invalid', 'orderBy must be defined when other query parameters are')
  const equal = value('equalTo')
  const count = value('limitToFirst') ?? value('limitToLast')
  return parseQuery({
    i: order.replace(/^\$(?=key$|value$|priority$)/, '.'),
    sp: equal ?? value('startAt') ?? value('startAfter'),
    sin: !params.has('startAfter'),
    // Without a key of its own, "after a value" means after every child that has it.
    sn: params.has('startAfter') ? '[MAX_NAME]' : undefined,
    ep: equal ?? value('endAt') ?? value('endBefore'),
    ein: !params.has('endBefore'),
    en: params.has('endBefore') ? '[MIN_NAME]' : undefined,
    l: count,
    vf: params.has('limitToLast') ? 'r' : 'l',
  })
}

/** The database over plain requests: `/path.json`. Null for every other address. */
export const answerRest = async (request: Request, context: DatabaseContext): Promise<Response | null> => {
  const { pathname, searchParams: params } = new URL(request.url)
  if (!pathname.endsWith('.json')) return null
  const { records, scheduler, requests, verify, now } = context
  const queue = newClientQueue()
  try {
    const path = parsePath(decodePath(pathname.slice(0, -'.json'.length)))
    const token = params.get('auth') ?? /^Bearer (.+)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
    const auth = token ? await verify(token) : null
    if (token && !auth) throw new DatabaseRefusal('invalid_token', 'The token is not valid or has expired')
    if (requests.isLetIn(auth)) memoryShare.getStore()?.assignTo(auth!.uid)

    if (request.method === 'GET') {
      const query = queryOf(params)
      const shallow = params.get('shallow') === 'true'
      if (query && shallow) throw new DatabaseRefusal('invalid', 'shallow can not be combined with a query')
      const value = await scheduler.read(queue, async () => {
        await requests.allowRead(auth, path, records)
        const keys = shallow ? await keysAt(records, path) : []
        if (keys.length) return Object.fromEntries(keys.map(key => [key, true]))
        if (query) return contentOf(await select(records, path, query))
        if ((await records.sizeBelow(path, MAX_READ_CHARS)) > MAX_READ_CHARS) throw readTooLarge()
        return valueAt(records, path)
      })
      const isPlain = shallow || params.get('format') === 'export'
      const written = await jsonBuffers(value, isPlain ? undefined : asList)
      for (const { length } of written) memoryShare.getStore()?.hold(length)
      return new Response(Readable.toWeb(Readable.from(written)) as ReadableStream, {
        headers: { 'Content-Type': 'application/json' },
      })
    }

    const data =
      request.method === 'DELETE' ? null : await readBody(request, requests.longest(auth), () => requests.tooLong(auth))
    const key = newKey(now())
    const wanted: Record<string, () => RequestedChange[]> = {
      PUT: () => [[path, data]],
      PATCH: () => parseMerge(path, data),
      POST: () => [[[...path, key], data]],
      DELETE: () => [[path, null]],
    }
    if (!Object.hasOwn(wanted, request.method))
      return Response.json({ error: `${request.method} is not supported` }, { status: 405 })
    await scheduler.write(queue, requests.change(auth, wanted[request.method]!()))
    if (params.get('print') === 'silent') return new Response(null, { status: 204 })
    return Response.json(request.method === 'POST' ? { name: key } : data)
  } catch (error) {
    const { status, message } = asDatabaseRefusal(error)
    // The rest of a body that wasn't read completely would still arrive over this connection.
    const headers = request.bodyUsed ? { Connection: 'close' } : undefined
    return Response.json({ error: message }, { status: STATUS[status], headers })
  }
}

const decodePath = (path: string) => {
  try {
    return decodeURIComponent(path)
  } catch {
    throw new DatabaseRefusal('invalid', 'The address is not encoded correctly')
  }
}

const readBody = async (request: Request, longest: number, tooLong: () => DatabaseRefusal) => {
  const pieces: Uint8Array[] = []
  let bytesLeft = longest
  for await (const piece of request.body ?? []) {
    bytesLeft -= piece.length
    if (bytesLeft < 0) throw tooLong()
    pieces.push(piece)
  }
  const data = await parseJsonPieces(pieces).catch(() => {
    throw tooLong()
  })
  return requireValue(data, 'The body')
}
