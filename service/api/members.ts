import type { Role } from '../../common/invites'
import type { Store } from '../store'

/** What an account may do here. It exists once the account's invitation was accepted. */
export interface Member {
  uid: string
  role: Role
  orgId: string | null
}

export interface Members {
  get(uid: string): Promise<Member | null>
  /** The same by heart, for what is asked at every message. Not told of what other copies of the service do. */
  has(uid: string): boolean
  /** Whether somebody runs the platform already. */
  hasAdmin(): Promise<boolean>
  /**
   * Takes an account in with the role of its code. The first one to use a founding code becomes SuperAdmin. Who was a
   * member already stays what he was, and `joined` is false.
   */
  join(
    uid: string,
    invite: { code: string; role: Role; orgId: string | null; founding: boolean },
  ): Promise<{ member: Member; joined: boolean }>
}

export const openMembers = async (store: Store): Promise<Members> => {
  await store.execute(
    `create table if not exists members (
      uid text primary key, role text not null, org_id text, code text not null, joined_at integer not null
    ) strict`,
  )
  const get = async (uid: string) => {
    const { rows } = await store.execute({
      sql: 'select uid, role, org_id as orgId from members where uid = ?',
      args: [uid],
    })
    return rows.length ? ({ ...rows[0] } as unknown as Member) : null
  }
  const known = new Set((await store.execute('select uid from members')).rows.map(({ uid }) => uid))
  return {
    get,
    has: uid => known.has(uid),
    async hasAdmin() {
      return (await store.execute(`select 1 from members where role = 'superadmin' limit 1`)).rows.length > 0
    },
    async join(uid, { code, role, orgId, founding }) {
      // One statement: of two accounts that come at the same moment, one becomes SuperAdmin.
      const { rowsAffected } = await store.execute({
        sql: `insert into members (uid, role, org_id, code, joined_at)
          values (?, case when ? and not exists (select 1 from members where role = 'superadmin') then 'superadmin' else ? end, ?, ?, ?)
          on conflict (uid) do nothing`,
        args: [uid, founding ? 1 : 0, role, orgId, code, Date.now()],
      })
      known.add(uid)
      return { member: (await get(uid))!, joined: rowsAffected > 0 }
    },
  }
}
