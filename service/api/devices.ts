import { createHash, randomBytes } from 'node:crypto'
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

/**
 * Tells the number of the oldest session of an account that still holds. A new password ends all before it, and so does
 * whoever disables the account.
 */
type OldestSession = (uid: string) => Promise<number>

/**
 * The tokens by which programs on people's own machines use their accounts' models. Only their hashes are kept. A token
 * outlives a sign-out, but ends with all sessions as old as the one that made it.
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
    async create({ uid, token: { generation, auth_time } }: IdentityOf, name: string) {
      const id = randomBytes(9).toString('base64url')
      const token = DEVICE_TOKEN + randomBytes(32).toString('base64url')
      await store.batch(
        [
          [
            `delete from devices where used_at < ? or id in
              (select id from devices where uid = ? order by used_at desc limit -1 offset ?)`,
            [now() - UNUSED, uid, MOST - 1],
          ],
          [
            'insert into devices values (?, ?, ?, ?, ?, ?, ?)',
            // Hosted projects number sessions by their time.
            [id, uid, name, hashOf(token), Number(generation ?? auth_time), now(), now()],
          ],
        ],
        'write',
      )
      return { id, token }
    },
    async of(uid: string): Promise<Device[]> {
      const oldest = await oldestSession(uid)
      const { rows } = await store.execute(
        `select id, name, created_at as createdAt, used_at as usedAt, session from devices
          where uid = ? and used_at >= ? order by used_at desc`,
        [uid, now() - UNUSED],
      )
      return rows.filter(({ session }) => session >= oldest).map(({ session, ...device }) => device)
    },
    async revoke(uid: string, id: string) {
      await store.execute('delete from devices where uid = ? and id = ?', [uid, id])
    },
    /** Whose token it is; null for a revoked, an expired or a foreign one. */
    async verify(token: string): Promise<IdentityOf | null> {
      const hash = hashOf(token)
      const { rows } = await store.execute('select * from devices where hash = ?', [hash])
      if (!rows.length) return null
      const [{ uid, used_at, session }] = rows
      if (used_at < now() - UNUSED || session < (await oldestSession(uid))) return null
      if (used_at < now() - EXACT) await store.execute('update devices set used_at = ? where hash = ?', [now(), hash])
      return { uid, token: {} }
    },
  }
}

type Devices = Awaited<ReturnType<typeof openDevices>>

export const addDevices = (backend: Backend, devices: Devices) => {
  post(backend, createDeviceToken, {}, ({ name }, caller) => devices.create(caller, name))
  post(backend, listDeviceTokens, {}, async (_, { uid }) => ({ tokens: await devices.of(uid) }))
  post(backend, revokeDeviceToken, {}, ({ id }, { uid }) => devices.revoke(uid, id))
}
