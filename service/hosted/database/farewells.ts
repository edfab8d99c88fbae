import type { Auth } from './expression'
import type { StoredRecords } from './records'
import type { RequestChecks, RequestedChange } from './requests'
import type { ClientQueue, Scheduler } from './scheduler'
import { draftOn } from './tree'
import { DatabaseRefusal, type Path, parsePath } from './value'

/** Limits for one client. Its farewells count towards no account, and only have to say that somebody has left. */
const MAX_PER_CLIENT = { count: 500, size: 64 * 1024 }

export type Farewells = ReturnType<typeof keepFarewells>

/**
 * Farewells are writes that clients request for the end of their connection, by `onDisconnect`. They are stored, since the
 * service may end first: its next start then carries them out.
 */
export const keepFarewells = (records: StoredRecords, scheduler: Scheduler, requests: RequestChecks) => {
  const deleteStatement = (session: string, path: Path) => {
    const place = path.join('/')
    return {
      sql: `delete from live_farewells where session = ? and (? = '' or path = ? or (path >= ? and path < ?))`,
      args: [session, place, place, `${place}/`, `${place}0`],
    }
  }

  const add = async (queue: ClientQueue, session: string, currentAuth: () => Auth, wanted: RequestedChange[]) => {
    await scheduler.write(queue, async (draft, before) => {
      const auth = currentAuth()
      await requests.change(auth, wanted)(draftOn(before), before)
      const request = crypto.randomUUID()
      const [stored] = await records.rows<{ count: number; size: number }>(
        'select count(*) count, total(length(value)) size from live_farewells where session = ?',
        [session],
      )
      if (
        stored!.count + wanted.length > MAX_PER_CLIENT.count ||
        stored!.size + JSON.stringify(wanted).length > MAX_PER_CLIENT.size
      )
        throw new DatabaseRefusal('too_big', 'A client can leave little for its end')
      for (const [path, data] of wanted)
        draft.statements.push(deleteStatement(session, path), {
          sql: 'insert into live_farewells (session, request, path, value, auth) values (?, ?, ?, ?, ?)',
          args: [session, request, path.join('/'), JSON.stringify(data ?? null), JSON.stringify(auth)],
        })
      return []
    })
    return '""'
  }

  const cancel = async (queue: ClientQueue, session: string, path: Path) => {
    await scheduler.write(queue, async draft => {
      draft.statements.push(deleteStatement(session, path))
      return []
    })
    return '""'
  }

  /** Carries out the farewells of a session, each with the rights that the client had when it requested it. */
  const carryOut = async (queue: ClientQueue, session: string) => {
    type Row = { request: string; path: string; value: string; auth: string }
    const rows = await scheduler.read(queue, () =>
      records.rows<Row>('select request, path, value, auth from live_farewells where session = ? order by rowid', [
        session,
      ]),
    )
    if (!rows.length) return
    const wanted = new Map<string, RequestedChange[]>()
    for (const { request, path, value } of rows) {
      if (!wanted.has(request)) wanted.set(request, [])
      wanted.get(request)!.push([parsePath(path), JSON.parse(value)])
    }
    const writes = [...wanted].map(([request, parts]) => {
      const { auth } = rows.find(row => row.request === request)!
      return scheduler.write(queue, requests.change(JSON.parse(auth), parts))
    })
    // The access rules may refuse a write that they allowed earlier. The client is gone, so nobody needs to know.
    await Promise.allSettled([...writes, cancel(queue, session, [])])
  }

  const carryOutLeftOver = async (queue: ClientQueue) => {
    const sessions = await records.rows<{ session: string }>('select distinct session from live_farewells', [])
    for (const { session } of sessions) await carryOut(queue, session)
  }

  return { add, cancel, carryOut, carryOutLeftOver }
}
