import type { Auth } from './expression'
import type { Stored } from './records'
import type { Requests, Wanted } from './requests'
import { draftOn } from './tree'
import type { Lane, Turns } from './turns'
import { DatabaseRefusal, type Path, parsePath } from './value'

/** Limits for one client. Its farewells count towards no account, and only have to say that somebody has left. */
const MOST = { count: 500, size: 64 * 1024 }

export type Farewells = ReturnType<typeof keepFarewells>

/**
 * Farewells are writes that clients request for the end of their connection, by `onDisconnect`. They are stored, since the
 * service may end first: its next start then carries them out.
 */
export const keepFarewells = (records: Stored, turns: Turns, requests: Requests) => {
  const cancelled = (session: string, path: Path) => {
    const place = path.join('/')
    return {
      sql: `delete from live_farewells where session = ? and (? = '' or path = ? or (path >= ? and path < ?))`,
      args: [session, place, place, `${place}/`, `${place}0`],
    }
  }

  const add = async (lane: Lane, session: string, who: () => Auth, wanted: Wanted[]) => {
    await turns.write(lane, async (draft, before) => {
      const auth = who()
      await requests.change(auth, wanted)(draftOn(before), before)
      const request = crypto.randomUUID()
      const [left] = await records.rows<{ count: number; size: number }>(
        'select count(*) count, total(length(value)) size from live_farewells where session = ?',
        [session],
      )
      if (left!.count + wanted.length > MOST.count || left!.size + JSON.stringify(wanted).length > MOST.size)
        throw new DatabaseRefusal('too_big', 'A client can leave little for its end')
      for (const [path, data] of wanted)
        draft.also.push(cancelled(session, path), {
          sql: 'insert into live_farewells (session, request, path, value, auth) values (?, ?, ?, ?, ?)',
          args: [session, request, path.join('/'), JSON.stringify(data ?? null), JSON.stringify(auth)],
        })
      return []
    })
    return '""'
  }

  const cancel = async (lane: Lane, session: string, path: Path) => {
    await turns.write(lane, async draft => {
      draft.also.push(cancelled(session, path))
      return []
    })
    return '""'
  }

  /** Carries out the farewells of a session, each with the rights that the client had when it requested it. */
  const carryOut = async (lane: Lane, session: string) => {
    type Row = { request: string; path: string; value: string; auth: string }
    const rows = await turns.read(lane, () =>
      records.rows<Row>('select request, path, value, auth from live_farewells where session = ? order by rowid', [
        session,
      ]),
    )
    if (!rows.length) return
    const wanted = new Map<string, Wanted[]>()
    for (const { request, path, value } of rows) {
      if (!wanted.has(request)) wanted.set(request, [])
      wanted.get(request)!.push([parsePath(path), JSON.parse(value)])
    }
    const writes = [...wanted].map(([request, parts]) => {
      const { auth } = rows.find(row => row.request === request)!
      return turns.write(lane, requests.change(JSON.parse(auth), parts))
    })
    // The access rules may refuse a write that they allowed earlier. The client is gone, so nobody needs to know.
    await Promise.allSettled([...writes, cancel(lane, session, [])])
  }

  const carryOutLeftOver = async (lane: Lane) => {
    const sessions = await records.rows<{ session: string }>('select distinct session from live_farewells', [])
    for (const { session } of sessions) await carryOut(lane, session)
  }

  return { add, cancel, carryOut, carryOutLeftOver }
}
