import { randomBytes } from 'node:crypto'
import { openLines } from '../line'
import type { Store } from '../store'

/** Milliseconds that a picture is kept: its card tells people so. */
const KEPT = 24 * 60 * 60 * 1000

/** Bytes that one account's pictures may take. The oldest ones make way. */
const ROOM = 512 * 1024 * 1024

export interface PictureStore {
  /** Keeps a picture, and gives the address that it has for a day. */
  keep(owner: string, type: string, bytes: Uint8Array): Promise<string>
  find(id: string): Promise<{ type: string; bytes: ArrayBuffer; secondsLeft: number } | null>
}

export const PICTURES = '/pictures/'

export const openPictureStore = async (store: Store): Promise<PictureStore> => {
  await store.execute(
    `create table if not exists pictures (
      id text primary key, owner text not null, type text not null, made_at integer not null, bytes blob not null
    ) strict`,
  )
  const tidy = (owner: string) => ({
    sql: `delete from pictures where made_at < ? or id in (
      select id from (
        select id, sum(length(bytes)) over (order by made_at desc, id) as together from pictures where owner = ?
      ) where together > ?
    )`,
    args: [Date.now() - KEPT, owner, ROOM],
  })
  await store.execute(tidy(''))
  const inLine = openLines()
  return {
    async keep(owner, type, bytes) {
      // Whoever knows the address sees the picture: nobody can guess it.
      const id = randomBytes(18).toString('base64url')
      const insert = { sql: 'insert into pictures values (?, ?, ?, ?, ?)', args: [id, owner, type, Date.now(), bytes] }
      // Large ones take a while to write, and others need the database in between.
      await inLine(owner, () => store.batch([insert, tidy(owner)], 'write'))
      return PICTURES + id
    },
    async find(id) {
      const { rows } = await store.execute({
        sql: 'select type, made_at, bytes from pictures where id = ?',
        args: [id],
      })
      const [row] = rows as unknown as { type: string; made_at: number; bytes: ArrayBuffer }[]
      const left = row ? row.made_at + KEPT - Date.now() : 0
      return left > 0 ? { type: row.type, bytes: row.bytes, secondsLeft: Math.floor(left / 1000) } : null
    },
  }
}
