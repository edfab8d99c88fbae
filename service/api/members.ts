import type { Role } from '../../common/invites'
import { addColumn, type Store } from '../store'

/** An account with an accepted invitation. */
export interface Member {
  uid: string
  role: Role
  orgId: string | null
  /** Locked out: may do nothing until an administrator lets the account in again. */
  disabled?: boolean
  /** Only for a room's guest: the member as whose guest they use the models. */
  host?: Member
  /**
   * The member whose guest the account was before it joined, or that member's own sponsor. All accounts with the same sponsor
   * share one limit until they get their own.
   */
  sponsor?: Member
}

/** The account whose rights and limits apply when somebody uses the models: for a guest, their host's. */
export const payerOf = (member: Member): Member => member.host ?? member

/** SQL: there is another active SuperAdmin. Checked within the change itself, or two of them could remove each other at once. */
const HAS_OTHER_ADMIN = `exists (select 1 from members other left join disabled_members gone on gone.uid = other.uid
  where other.role = 'superadmin' and other.uid <> members.uid and gone.uid is null)`

interface Joining {
  code: string
  role: Role
  orgId: string | null
  founding?: boolean
  once?: boolean
  /** The account's e-mail address when it joins. */
  email?: string
  /** Whether that address is known to belong to the person. */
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
  // `first_email` is the address at joining, or null if an older version didn't store it; `own_email` is known to be theirs.
  for (const name of ['first_email', 'own_email', 'sponsor']) await addColumn(store, 'members', `${name} text`)
  const get = async (uid: string): Promise<Member | null> => {
    const { rows } = await store.execute(
      `select role, org_id as orgId, gone.uid as gone, sponsor from members left join disabled_members gone using (uid)
        where members.uid = ?`,
      [uid],
    )
    if (!rows.length) return null
    const [{ role, orgId, gone, sponsor: sponsorId }] = rows
    const sponsor = sponsorId && (await get(sponsorId))
    return { uid, role, orgId, ...(gone && { disabled: true }), ...(sponsor && { sponsor }) }
  }
  const uidsIn = async (table: string) =>
    new Set((await store.execute(`select uid from ${table}`)).rows.map(row => row.uid))
  const memberIds = await uidsIn('members')
  const disabledIds = await uidsIn('disabled_members')
  return {
    get,
    /** Whether an account is a member, from memory: for checks at every message. Misses what other copies of the service do. */
    has: (uid: string) => memberIds.has(uid),
    isDisabled: (uid: string) => disabledIds.has(uid),
    /** Which of these accounts are locked out, including by other copies of the service. */
    async filterDisabled(uids: string[]) {
      const sql = 'select uid from disabled_members where uid in (select value from json_each(?))'
      return (await store.execute(sql, [JSON.stringify(uids)])).rows.map(({ uid }): string => uid)
    },
    /** Whether the platform has a SuperAdmin. */
    async hasAdmin() {
      return (await store.execute(`select 1 from members where role = 'superadmin' limit 1`)).rows.length > 0
    },
    /** Whether anybody has joined with this code, even if they were locked out since. */
    async hasJoinedWith(code: string) {
      return (await store.execute('select 1 from members where code = ?', [code])).rows.length > 0
    },
    /**
     * Makes an account a member, with the role of its code. The first one to use a founding code becomes SuperAdmin. An existing
     * member keeps their role, and `joined` is false. `member` is null if the code only works once and somebody else was faster.
     */
    async join(uid: string, { code, role, orgId, founding, once, email, vouched, sponsor }: Joining) {
      // A single statement, so that of two accounts at the same moment only one becomes SuperAdmin, or uses the code up.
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
      if (member) memberIds.add(uid)
      return { member, joined: rowsAffected > 0 }
    },
    /** Resolves to false, and changes nothing, if the platform would be left without a SuperAdmin. */
    async setRole(uid: string, role: Role, orgId: string | null) {
      const { rowsAffected } = await store.execute(
        `update members set role = ?, org_id = ?, sponsor = null
          where uid = ? and (role <> 'superadmin' or ? = 'superadmin' or ${HAS_OTHER_ADMIN})`,
        [role, orgId, uid, role],
      )
      return rowsAffected > 0
    },
    /** Gives an account limits of its own, instead of the ones that it shares. */
    async removeSponsor(uid: string) {
      await store.execute('update members set sponsor = null where uid = ?', [uid])
    },
    /** Resolves to the same as `setRole`. */
    async setDisabled(uid: string, isDisabled: boolean) {
      if (!isDisabled) {
        await store.execute('delete from disabled_members where uid = ?', [uid])
        disabledIds.delete(uid)
        return true
      }
      const { rowsAffected } = await store.execute(
        `insert or replace into disabled_members select uid from members
          where uid = ? and (role <> 'superadmin' or ${HAS_OTHER_ADMIN})`,
        [uid],
      )
      if (rowsAffected) disabledIds.add(uid)
      return rowsAffected > 0
    },
  }
}

export type Members = Awaited<ReturnType<typeof openMembers>>
