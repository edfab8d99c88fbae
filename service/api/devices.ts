import { createHash, randomBytes } from 'node:crypto'
import type { Hono } from 'hono'
import { createDeviceToken, DEVICE_TOKEN, type Device, listDeviceTokens, revokeDeviceToken } from '../../common/devices'
import type { IdentityOf } from '../hosted/identity'
import type { Store } from '../store'
import { type Backend, post } from './route'

/** A machine without a keychain asks for a new token at each start, and forgets the one before. */
const UNUSED = 90 * 86_400_000
/** More machines than anybody works on. The one that was away longest makes way. */
const MOST = 50
/** Milliseconds within which a token's use isn't written down again. */
const EXACT = 60 * 60_000

const hashOf = (token: string) => createHash('sha256').update(token).digest('base64url')

/** The tokens by which programs on people's own machines use their accounts' models. Only their hashes are kept. */
export const openDevices = async (store: Store, now = Date.now) => {
  await store.batch(
    [
      `create table if not exists device_tokens (
        id text primary key, uid text not null, name text not null, hash text not null unique, created_at integer not null,
        used_at integer not null
      ) strict`,
      'create index if not exists device_tokens_of on device_tokens (uid)',
    ],
    'write',
  )
  return {
    async create(uid: string, name: string) {
      const id = randomBytes(9).toString('base64url')
      const token = DEVICE_TOKEN + randomBytes(32).toString('base64url')
      await store.batch(
        [
          {
            sql: `delete from device_tokens where used_at < ? or id in
              (select id from device_tokens where uid = ? order by used_at desc limit -1 offset ?)`,
            args: [now() - UNUSED, uid, MOST - 1],
          },
          {
            sql: 'insert into device_tokens values (?, ?, ?, ?, ?, ?)',
            args: [id, uid, name, hashOf(token), now(), now()],
          },
        ],
        'write',
      )
      return { id, token }
    },
    async of(uid: string): Promise<Device[]> {
      const { rows } = await store.execute({
        sql: `select id, name, created_at as createdAt, used_at as usedAt from device_tokens
          where uid = ? and used_at >= ? order by used_at desc`,
        args: [uid, now() - UNUSED],
      })
      return rows.map(row => ({ ...row }) as unknown as Device)
    },
    async revoke(uid: string, id: string) {
      await store.execute({ sql: 'delete from device_tokens where uid = ? and id = ?', args: [uid, id] })
    },
    /** Whose token it is; null for a revoked, an expired or a foreign one. */
    async verify(token: string): Promise<IdentityOf | null> {
      const hash = hashOf(token)
      const { rows } = await store.execute({
        sql: 'select uid, used_at from device_tokens where hash = ?',
        args: [hash],
      })
      if (!rows.length || Number(rows[0].used_at) < now() - UNUSED) return null
      if (Number(rows[0].used_at) < now() - EXACT)
        await store.execute({ sql: 'update device_tokens set used_at = ? where hash = ?', args: [now(), hash] })
      return { uid: String(rows[0].uid), token: {} }
    },
  }
}

export type Devices = Awaited<ReturnType<typeof openDevices>>

export const addDevices = (app: Hono, backend: Backend) => {
  const { devices } = backend
  post(app, backend, createDeviceToken, {}, ({ name }, { uid }) => devices.create(uid, name))
  post(app, backend, listDeviceTokens, {}, async (_, { uid }) => ({ tokens: await devices.of(uid) }))
  post(app, backend, revokeDeviceToken, {}, ({ id }, { uid }) => devices.revoke(uid, id))
}
