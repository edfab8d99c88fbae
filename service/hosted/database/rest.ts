import { randomBytes } from 'node:crypto'
import { Readable } from 'node:stream'
import { parsed } from '../../../common/json'
import { parsedInPieces, writtenInPieces } from '../../json'
import { answering } from '../../memory'
import type { Parts } from './connection'
import { contentOf, parseQuery, select } from './query'
import { partsOf, type Wanted } from './requests'
import { keysAt, valueAt } from './tree'
import { asDatabaseRefusal, newLane } from './turns'
import { asList, DatabaseRefusal, MOST_AT_ONCE, parsePath, STATUS, tooMuchAtOnce } from './value'

const LETTERS = '-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz'

/** A new key that sorts after those made before, like the keys that clients make themselves. */
const newKey = (now: number) => {
  let time = ''
  for (let i = 0, rest = now; i < 8; i++, rest = Math.floor(rest / 64)) time = LETTERS[rest % 64] + time
  return time + Array.from(randomBytes(12), byte => LETTERS[byte % 64]).join('')
}

const needed = (data: unknown, what: string) => {
  if (data === undefined) throw new DatabaseRefusal('invalid', `${what} must be JSON`)
  return data
}

/** Reads a query from the parameters of an address; null if they have none. */
const queryOf = (params: URLSearchParams) => {
  const value = (name: string) => (params.has(name) ? needed(parsed(params.get(name)), name) : undefined)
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
export const answerRest = async (request: Request, parts: Parts): Promise<Response | null> => {
  const { pathname, searchParams: params } = new URL(request.url)
  if (!pathname.endsWith('.json')) return null
  const { records, turns, requests, verify, now } = parts
  const lane = newLane()
  try {
    const path = parsePath(decoded(pathname.slice(0, -'.json'.length)))
    const token = params.get('auth') ?? /^Bearer (.+)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
    const auth = token ? await verify(token) : null
    if (token && !auth) throw new DatabaseRefusal('invalid_token', 'The token is not valid or has expired')
    if (requests.isLetIn(auth)) answering.getStore()?.belongTo(auth!.uid)

    if (request.method === 'GET') {
      const query = queryOf(params)
      const shallow = params.get('shallow') === 'true'
      if (query && shallow) throw new DatabaseRefusal('invalid', 'shallow can not be combined with a query')
      const value = await turns.read(lane, async () => {
        await requests.allowRead(auth, path, records)
        const keys = shallow ? await keysAt(records, path) : []
        if (keys.length) return Object.fromEntries(keys.map(key => [key, true]))
        if (query) return contentOf(await select(records, path, query))
        if ((await records.sizeBelow(path, MOST_AT_ONCE)) > MOST_AT_ONCE) throw tooMuchAtOnce()
        return valueAt(records, path)
      })
      const isPlain = shallow || params.get('format') === 'export'
      const written = await writtenInPieces(value, isPlain ? undefined : asList)
      for (const { length } of written) answering.getStore()?.hold(length)
      return new Response(Readable.toWeb(Readable.from(written)) as ReadableStream, {
        headers: { 'Content-Type': 'application/json' },
      })
    }

    const data =
      request.method === 'DELETE' ? null : await dataIn(request, requests.longest(auth), () => requests.tooLong(auth))
    const key = newKey(now())
    const wanted: Record<string, () => Wanted[]> = {
      PUT: () => [[path, data]],
      PATCH: () => partsOf(path, data),
      POST: () => [[[...path, key], data]],
      DELETE: () => [[path, null]],
    }
    if (!Object.hasOwn(wanted, request.method))
      return Response.json({ error: `${request.method} is not supported` }, { status: 405 })
    await turns.write(lane, requests.change(auth, wanted[request.method]!()))
    if (params.get('print') === 'silent') return new Response(null, { status: 204 })
    return Response.json(request.method === 'POST' ? { name: key } : data)
  } catch (error) {
    const { status, message } = asDatabaseRefusal(error)
    // The rest of a body that wasn't read completely would still arrive over this connection.
    const headers = request.bodyUsed ? { Connection: 'close' } : undefined
    return Response.json({ error: message }, { status: STATUS[status], headers })
  }
}

const decoded = (path: string) => {
  try {
    return decodeURIComponent(path)
  } catch {
    throw new DatabaseRefusal('invalid', 'The address is not encoded correctly')
  }
}

const dataIn = async (request: Request, longest: number, tooLong: () => DatabaseRefusal) => {
  const pieces: Uint8Array[] = []
  let left = longest
  for await (const piece of request.body ?? []) {
    left -= piece.length
    if (left < 0) throw tooLong()
    pieces.push(piece)
  }
  const data = await parsedInPieces(pieces).catch(() => {
    throw tooLong()
  })
  return needed(data, 'The body')
}
