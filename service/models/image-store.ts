import { randomBytes } from 'node:crypto'
import { pause } from '../pause'
import { openQueues } from '../queues'
import type { Store } from '../store'

/** Milliseconds that a picture is kept. The page tells people so beside each. */
export const PICTURE_KEPT_MS = 24 * 60 * 60 * 1000

/** Bytes that an account's pictures may take. Beyond that, the oldest are removed. */
const MAX_ACCOUNT_BYTES = 512 * 1024 * 1024

/** Bytes that are written or read at a time: other requests need the database in between. */
const PART_BYTES = 1024 * 1024

export const PICTURE_PATH = '/pictures/'

export const openPictureStore = async (store: Store) => {
  await store.makeTables({
    // Holds the first part of each picture. A picture stored by an older version is here as a whole.
    pictures:
      'id text primary key, owner text not null, type text not null, made_at integer not null, bytes blob not null',
    picture_parts: 'id text not null, at integer not null, bytes blob not null, primary key (id, at)',
  })
  const tidy = async (owner: string) => {
    await store.execute(
      `delete from pictures where made_at < ? or id in (
        select id from (
          select id, sum(length(bytes) + (select total(length(bytes)) from picture_parts where id = pictures.id))
            over (order by made_at desc, id) as together
          from pictures where owner = ?
        ) where together > ?
      )`,
      [Date.now() - PICTURE_KEPT_MS, owner, MAX_ACCOUNT_BYTES],
    )
    const sql = `delete from picture_parts where rowid in
      (select rowid from picture_parts where id not in (select id from pictures) limit 8)`
    while ((await store.execute(sql)).rowsAffected) await pause()
  }
  await tidy('')
  const inQueue = openQueues()
  return {
    /** Stores a picture, and resolves to its address, which is valid for a day. */
    async keep(owner: string, type: string, bytes: Uint8Array) {
      // Anybody with the address sees the picture, so nobody must be able to guess it.
      const id = randomBytes(18).toString('base64url')
      const part = (at: number) => bytes.subarray(at, at + PART_BYTES)
      // One picture after the other for each account, so that many of one don't delay those of others.
      await inQueue(owner, async () => {
        await store.execute('insert into pictures values (?, ?, ?, ?, ?)', [id, owner, type, Date.now(), part(0)])
        for (let at = PART_BYTES; at < bytes.length; at += PART_BYTES) {
          await pause()
          await store.execute('insert into picture_parts values (?, ?, ?)', [id, at, part(at)])
        }
        await tidy(owner)
      })
      return PICTURE_PATH + id
    },
    async find(id: string) {
      const sql = 'select type, made_at, bytes from pictures where id = ?'
      const [row] = (await store.execute(sql, [id])).rows
      const msLeft = row ? row.made_at + PICTURE_KEPT_MS - Date.now() : 0
      if (msLeft <= 0) return null
      async function* parts() {
        let { bytes } = row
        for (let at = PART_BYTES; ; at += PART_BYTES) {
          yield new Uint8Array(bytes)
          const [next] = (await store.execute('select bytes from picture_parts where id = ? and at = ?', [id, at])).rows
          if (!next) return
          bytes = next.bytes
        }
      }
      return { type: row.type, secondsLeft: Math.floor(msLeft / 1000), parts: parts() }
    },
  }
}
