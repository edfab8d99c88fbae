import type { Role } from '../../common/invites'
import { addColumn, type Store } from '../store'

/** What an account may do here. It exists once the account's invitation was accepted. */
export interface Member {
  uid: string
  role: Role
  orgId: string | null
  /** May do nothing until somebody lets them in again. */
  disabled?: boolean
  /** Whose guest it is, in a room that they lead. */
  host?: Member
  /** Who took it into a room as a guest, and so made it a member: it uses their limits until somebody gives it its own. */
  sponsor?: Member
}

/** On whose account somebody uses the models, and under whose limits: guests do as their host. */
export const payerOf = (member: Member): Member => member.host ?? member

/** Whether somebody else runs the platform too. One statement with the change: two may let each other go. */
const OTHERS = `exists (select 1 from members other left join disabled_members gone on gone.uid = other.uid
  where other.role = 'superadmin' and other.uid <> members.uid and gone.uid is null)`

/** How somebody becomes a member. */
interface Joining {
  code: string
  role: Role
  orgId: string | null
  founding?: boolean
  once?: boolean
  /** The address that they had then. */
  email?: string
  /** It is known to be theirs. */
  vouched?: boolean
  sponsor?: string | null
}

export const openMembers = async (store: Store) => {
  await store.makeTables(
    {
      members: 'uid text primary key, role text not null, org_id text, code text not null, joined_at integer not null',
      disabled_members: 'uid text primary key',
    },
    { members_of: 'members (org_id)' },
  )
  // Of older members nobody knows them.
  for (const name of ['first_email', 'own_email', 'sponsor']) await addColumn(store, 'members', `${name} text`)
  const get = async (uid: string): Promise<Member | null> => {
    const { rows } = await store.execute(
      `select role, org_id as orgId, gone.uid as gone, sponsor from members left join disabled_members gone using (uid)
        where members.uid = ?`,
      [uid],
    )
    if (!rows.length) return null
    const [{ role, orgId, gone, sponsor: by }] = rows
    const sponsor = by && (await get(by))
    return { uid, role, orgId, ...(gone && { disabled: true }), ...(sponsor && { sponsor }) }
  }
  const uids = async (table: string) =>
    new Set((await store.execute(`select uid from ${table}`)).rows.map(row => row.uid))
  const known = await uids('members')
  const disabled = await uids('disabled_members')
  return {
    get,
    /** The same by heart, for what is asked at every message. Not told of what other copies of the service do. */
    has: (uid: string) => known.has(uid),
    isDisabled: (uid: string) => disabled.has(uid),
    /** Those among some accounts who may do nothing now, whichever copy of the service was told so. */
    async disabledOf(uids: string[]) {
      const sql = 'select uid from disabled_members where uid in (select value from json_each(?))'
      return (await store.execute(sql, [JSON.stringify(uids)])).rows.map(({ uid }): string => uid)
    },
    /** Whether somebody runs the platform already. */
    async hasAdmin() {
      return (await store.execute(`select 1 from members where role = 'superadmin' limit 1`)).rows.length > 0
    },
    /** Whether somebody joined with this code already, whatever became of them. */
    async cameWith(code: string) {
      return (await store.execute('select 1 from members where code = ?', [code])).rows.length > 0
    },
    /**
     * Takes an account in with the role of its code. The first one to use a founding code becomes SuperAdmin. Who was a
     * member already stays what he was, and `joined` is false. No member: the code works once, and somebody else was faster.
     */
    async join(uid: string, { code, role, orgId, founding, once, email, vouched, sponsor }: Joining) {
      // One statement: of two accounts that come at the same moment, one becomes SuperAdmin, or uses the code up.
      const { rowsAffected } = await store.execute(
        `insert into members (uid, role, org_id, code, joined_at, first_email, own_email, sponsor)
          select ?1, case when ?2 and not exists (select 1 from members where role = 'superadmin') then 'superadmin' else ?3 end,
            ?4, ?5, ?6, ?8, iif(?9, ?8, null), coalesce((select sponsor from members where uid = ?10), ?10)
            where not ?7 or not exists (select 1 from members where code = ?5)
          on conflict (uid) do nothing`,
        [
          uid,
          Number(!!founding),
          role,
          orgId,
          code,
          Date.now(),
          Number(!!once),
          email?.toLowerCase() ?? '',
          Number(!!vouched),
          sponsor ?? null,
        ],
      )
      const member = await get(uid)
      if (member) known.add(uid)
      return { member, joined: rowsAffected > 0 }
    },
    /** Answers false, and changes nothing, when the platform would be left without a SuperAdmin. */
    async setRole(uid: string, role: Role, orgId: string | null) {
      const { rowsAffected } = await store.execute(
        `update members set role = ?, org_id = ?, sponsor = null
          where uid = ? and (role <> 'superadmin' or ? = 'superadmin' or ${OTHERS})`,
        [role, orgId, uid, role],
      )
      return rowsAffected > 0
    },
    /** From now on it has limits of its own. */
    async standAlone(uid: string) {
      await store.execute('update members set sponsor = null where uid = ?', [uid])
    },
    /** Answers as `setRole` does. */
    async setDisabled(uid: string, isDisabled: boolean) {
      if (!isDisabled) {
        await store.execute('delete from disabled_members where uid = ?', [uid])
        disabled.delete(uid)
        return true
      }
      const { rowsAffected } = await store.execute(
        `insert or replace into disabled_members select uid from members
          where uid = ? and (role <> 'superadmin' or ${OTHERS})`,
        [uid],
      )
      if (rowsAffected) disabled.add(uid)
      return rowsAffected > 0
    },
  }
}

export type Members = Awaited<ReturnType<typeof openMembers>>
