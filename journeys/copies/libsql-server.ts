import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
// The package with which @libsql/client itself opens files.
import Database from 'libsql'
import { atTheEnd } from '../basics'

type Value = { type: string; value?: string | number; base64?: string }
type Statement = { sql?: string; sql_id?: number; args?: Value[]; named_args?: { name: string; value: Value }[] }
type Condition = { type: string; step?: number; cond?: Condition; conds?: Condition[] }
type Failure = Error & { rawCode?: number }

const CODES: Record<number, string> = { 1: 'SQLITE_ERROR', 5: 'SQLITE_BUSY', 19: 'SQLITE_CONSTRAINT' }
const failureOf = ({ message, rawCode = 1 }: Failure) => ({ message, code: CODES[rawCode & 255] ?? 'SQLITE_ERROR' })

const fromWire = ({ type, value, base64 }: Value) =>
  type === 'null'
    ? null
    : type === 'integer'
      ? BigInt(value!)
      : type === 'blob'
        ? Buffer.from(base64!, 'base64')
        : value
const toWire = (value: unknown): Value =>
  value === null
    ? { type: 'null' }
    : typeof value === 'bigint'
      ? { type: 'integer', value: String(value) }
      : typeof value === 'number'
        ? { type: 'float', value }
        : typeof value === 'string'
          ? { type: 'text', value }
          : { type: 'blob', base64: Buffer.from(value as Uint8Array).toString('base64') }

/**
 * A libSQL server for several copies of the service: Hrana 2 over HTTP, as @libsql/client speaks it. Each request is finished
 * before the next one begins, so no transaction waits for another. Transactions over several requests aren't supported.
 */
export const startLibsqlServer = async (file: string, token = 'abre-te') => {
  const database = new Database(file)

  const pipeline = (requests: { type: string; [field: string]: unknown }[]) => {
    const storedSql = new Map<number, string>()
    const execute = ({ sql, sql_id, args = [], named_args = [] }: Statement) => {
      const statement = database.prepare(sql ?? storedSql.get(sql_id!)!)
      const params = named_args.length
        ? Object.fromEntries(named_args.map(({ name, value }) => [name.replace(/^[:@$]/, ''), fromWire(value)]))
        : args.map(fromWire)
      const columns = statement.columns()
      const rows = columns.length ? statement.safeIntegers(true).raw().all(params) : []
      const affected = columns.length ? rows.length : statement.run(params).changes
      return {
        cols: columns.map(({ name, type }) => ({ name, decltype: type })),
        rows: (rows as unknown[][]).map(row => row.map(toWire)),
        affected_row_count: affected,
        last_insert_rowid: null,
      }
    }
    const batch = (steps: { condition?: Condition; stmt: Statement }[]) => {
      const results: unknown[] = steps.map(() => null)
      const errors: unknown[] = steps.map(() => null)
      const holds = ({ type, step = 0, cond, conds = [] }: Condition): boolean => {
        if (type === 'ok') return !!results[step]
        if (type === 'error') return !!errors[step]
        if (type === 'not') return !holds(cond!)
        if (type === 'is_autocommit') return !database.inTransaction
        return type === 'and' ? conds.every(holds) : conds.some(holds)
      }
      for (const [at, { condition, stmt }] of steps.entries()) {
        if (condition && !holds(condition)) continue
        try {
          results[at] = execute(stmt)
        } catch (error) {
          errors[at] = failureOf(error as Failure)
        }
      }
      return { step_results: results, step_errors: errors }
    }
    const answer = ({ type, sql, sql_id, stmt, batch: steps }: Record<string, unknown>) => {
      if (type === 'store_sql') storedSql.set(sql_id as number, sql as string)
      if (type === 'execute') return { type, result: execute(stmt as Statement) }
      if (type === 'batch') return { type, result: batch((steps as { steps: [] }).steps) }
      if (type === 'sequence') database.exec((sql as string) ?? storedSql.get(sql_id as number))
      return { type }
    }
    return requests.map(request => {
      try {
        return { type: 'ok', response: answer(request) }
      } catch (error) {
        return { type: 'error', error: failureOf(error as Failure) }
      }
    })
  }

  const server = createServer(async (request, response) => {
    if (request.headers.authorization !== `Bearer ${token}`) return response.writeHead(401).end()
    if (request.url !== '/v2/pipeline') return response.writeHead(404).end()
    const results = pipeline(((await json(request)) as { requests: [] }).requests)
    if (database.inTransaction) database.exec('rollback')
    response.end(JSON.stringify({ baton: null, base_url: null, results }))
  })
  // Longer than the service keeps unused connections: a request would fail if the server closed its connection first.
  server.keepAliveTimeout = 60_000
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  atTheEnd(() => {
    server.closeAllConnections()
    server.close()
    database.close()
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { DATABASE_URL: url, DATABASE_TOKEN: token }
}
