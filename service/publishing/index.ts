import { randomBytes } from 'node:crypto'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { type PublicThreadSnapshot, publishThread, readPublicThread, unpublishThread } from '../../common/publishing'
import { Refusal } from '../api/refusal'
import { addPublicRoute, addRoute, type Backend } from '../api/route'

const pack = promisify(gzip)
const unpack = promisify(gunzip)

/** The largest thread, in bytes of text. */
const MAX_THREAD_BYTES = 4 * 1024 * 1024
/** The most bytes of an account's compressed copies. */
const MAX_ACCOUNT_BYTES = 100 * 1024 * 1024

/** Routes for public copies of threads. Each is stored compressed, as it is sent to readers. */
export const addPublishing = async (backend: Backend) => {
  const { store } = backend
  await store.makeTables({
    published:
      'token text primary key, uid text not null, thread text not null, copy blob not null, unique (uid, thread)',
  })

  /** The token of a thread's copy. Two devices of the owner that publish at the same time get the same one. */
  const tokenFor = async (uid: string, thread: string, oldToken: string | null): Promise<string> => {
    const results = await store.batch(
      [
        // Older threads have a different id on each device, so their copy is found by its token.
        [
          `update published set thread = ? where uid = ? and token = ?
            and not exists (select 1 from published where uid = ? and thread = ?)`,
          [thread, uid, oldToken, uid, thread],
        ],
        [
          `insert into published values (?, ?, ?, x'') on conflict (uid, thread) do nothing`,
          [randomBytes(16).toString('hex'), uid, thread],
        ],
        ['select token from published where uid = ? and thread = ?', [uid, thread]],
      ],
      'write',
    )
    return results[2].rows[0].token
  }

  addRoute(
    backend,
    publishThread,
    { limit: MAX_THREAD_BYTES },
    async ({ threadId, token: oldToken, ...thread }, { uid }) => {
      const token = await tokenFor(uid, threadId, oldToken)
      const { title, desc, updatedAt, messages } = thread
      const copy = await pack(
        JSON.stringify({ token, title, desc, updatedAt, messages } satisfies PublicThreadSnapshot),
      )
      const { rowsAffected } = await store.execute(
        `update published set copy = ? where token = ? and uid = ?
        and ? + (select coalesce(sum(length(copy)), 0) from published where uid = ? and token <> ?) <= ?`,
        [copy, token, uid, copy.length, uid, token, MAX_ACCOUNT_BYTES],
      )
      if (!rowsAffected) {
        throw new Refusal(
          413,
          'Suas threads públicas já ocupam todo o espaço. Desative um link antigo e tente de novo.',
        )
      }
      return { token }
    },
  )

  addRoute(backend, unpublishThread, {}, async ({ token }, { uid }) => {
    await store.execute('delete from published where token = ? and uid = ?', [token, uid])
  })

  addPublicRoute(backend, readPublicThread, async ({ token }, c) => {
    const { rows } = await store.execute('select copy from published where token = ? and length(copy) > 0', [token])
    if (!rows.length) throw new Refusal(404, 'Link inválido ou desativado')
    const copy = new Uint8Array(rows[0].copy)
    const headers = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store', Vary: 'Accept-Encoding' }
    return /\bgzip\b/.test(c.req.header('accept-encoding') ?? '')
      ? new Response(copy, { headers: { ...headers, 'Content-Encoding': 'gzip' } })
      : new Response(new Uint8Array(await unpack(copy)), { headers })
  })
}
