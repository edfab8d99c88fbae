import { createHash, randomBytes } from 'node:crypto'
import {
  createDeviceToken,
  DEVICE_TOKEN_PREFIX,
  type Device,
  listDeviceTokens,
  revokeDeviceToken,
} from '../../common/devices'
import type { TokenHolder } from '../hosted/identity'
import type { Store } from '../store'
import { addRoute, type Backend } from './route'

/** Milliseconds after which an unused token expires. A machine without a keychain needs a new one at each start. */
const UNUSED_EXPIRY_MS = 90 * 86_400_000
/** Most tokens of an account, more than anybody has machines. A new one replaces the one that was unused longest. */
const MAX_DEVICE_TOKENS = 50
/** Milliseconds within which the use of a token isn't stored again. */
const USED_AT_PRECISION_MS = 60 * 60_000

const hashOf = (token: string) => createHash('sha256').update(token).digest('base64url')

/** Resolves to the number of an account's oldest valid session. A new password, or a lock-out, ends all earlier ones. */
type OldestSession = (uid: string) => Promise<number>

/**
 * Tokens with which programs on people's own machines use the models of their accounts. Only hashes are stored. A token
 * outlives a sign-out, but not a new password or a lock-out.
 */
export const openDevices = async (store: Store, oldestSession: OldestSession, now = Date.now) => {
  await store.makeTables(
    {
      devices: `id text primary key, uid text not null, name text not null, hash text not null unique, session integer not null,
        created_at integer not null, used_at integer not null`,
    },
    { devices_of: 'devices (uid)' },
  )
  return {
    async create({ uid, token: { generation, auth_time } }: TokenHolder, name: string) {
      const id = randomBytes(9).toString('base64url')
      const token = DEVICE_TOKEN_PREFIX + randomBytes(32).toString('base64url')
      await store.batch(
        [
          [
            `delete from devices where used_at < ? or id in
              (select id from devices where uid = ? order by used_at desc limit -1 offset ?)`,
            [now() - UNUSED_EXPIRY_MS, uid, MAX_DEVICE_TOKENS - 1],
          ],
          [
            'insert into devices values (?, ?, ?, ?, ?, ?, ?)',
            // In hosted projects, the time of the sign-in serves as the session's number.
            [id, uid, name, hashOf(token), Number(generation ?? auth_time), now(), now()],
          ],
        ],
        'write',
      )
      return { id, token }
    },
    async list(uid: string): Promise<Device[]> {
      const oldest = await oldestSession(uid)
      const { rows } = await store.execute(
        `select id, name, created_at as createdAt, used_at as usedAt, session from devices
          where uid = ? and used_at >= ? order by used_at desc`,
        [uid, now() - UNUSED_EXPIRY_MS],
      )
      return rows.filter(({ session }) => session >= oldest).map(({ session, ...device }) => device)
    },
    async revoke(uid: string, id: string) {
      await store.execute('delete from devices where uid = ? and id = ?', [uid, id])
    },
    /** Whose token it is; null for a revoked, an expired or a foreign one. */
    async verify(token: string): Promise<TokenHolder | null> {
      const hash = hashOf(token)
      const { rows } = await store.execute('select * from devices where hash = ?', [hash])
      if (!rows.length) return null
      const [{ uid, used_at, session }] = rows
      if (used_at < now() - UNUSED_EXPIRY_MS || session < (await oldestSession(uid))) return null
      if (used_at < now() - USED_AT_PRECISION_MS)
        await store.execute('update devices set used_at = ? where hash = ?', [now(), hash])
      return { uid, token: {} }
    },
  }
}

type Devices = Awaited<ReturnType<typeof openDevices>>

export const addDevices = (backend: Backend, devices: Devices) => {
  addRoute(backend, createDeviceToken, {}, ({ name }, caller) => devices.create(caller, name))
  addRoute(backend, listDeviceTokens, {}, async (_, { uid }) => ({ tokens: await devices.list(uid) }))
  addRoute(backend, revokeDeviceToken, {}, ({ id }, { uid }) => devices.revoke(uid, id))
}
