import * as v from 'valibot'
import type { TokenHolder } from '../hosted/identity'
import { report } from '../log'
import type { Statement, Store } from '../store'
import { Refusal } from './refusal'
import type { Backend } from './route'

/** The parts of the backend that know somebody's role and profile. */
type RoleSources = Pick<Backend, 'live' | 'members' | 'guests'>

/** Milliseconds for which a member's summary counts as fresh. */
const FRESH_MS = 5 * 60_000
/** More devices than anybody has. */
const MAX_DEVICES = 100
/** Longest profile, or list of devices, that is read, in characters. People write both themselves, and could store gigabytes. */
const MAX_PROFILE_CHARS = 1_000_000

/** Accounts that are processed at the same time. */
const AT_ONCE = 100

const text = v.pipe(
  v.string(),
  v.transform(value => value.slice(0, 200)),
)
const optional = v.fallback(v.optional(text), undefined)
const Answers = v.object({
  role: optional,
  sector: optional,
  team: optional,
  goal: v.fallback(v.optional(v.union([text, v.pipe(v.array(text), v.maxLength(20))])), undefined),
  experience: optional,
  start: optional,
  at: v.fallback(v.optional(v.number()), undefined),
})
/** People write their profile themselves, so invalid fields count as absent. */
const Profile = v.object({
  name: v.fallback(text, ''),
  nickname: v.fallback(v.nullable(text), null),
  onboarded: v.fallback(v.boolean(), false),
  toured: v.fallback(v.boolean(), false),
  touredAt: v.fallback(v.nullable(v.number()), null),
  onboard: v.fallback(v.nullable(Answers), null),
})
const Devices = v.record(v.string(), v.fallback(v.object({ lastSeen: v.number() }), { lastSeen: 0 }))

/**
 * Stores what somebody is where the access rules of the live database read it: their role, "guest" or "locked". An account
 * without any of these can only store a short profile. Only the service may write there.
 */
export const publishRole = async ({ live, members, guests }: RoleSources, uid: string) => {
  // Read in this order: otherwise, a role that was taken away meanwhile could be written again.
  const published = await live.get(`roles/${uid}`)
  const member = await members.get(uid)
  const role = member ? (member.disabled ? 'locked' : member.role) : (await guests.isGuest(uid)) ? 'guest' : null
  if (published !== role) await live.update({ [`roles/${uid}`]: role })
}

/** Stores the roles of all who joined before the access rules needed them. Does so only once. */
export const publishRoles = async ({ live, store }: Pick<Backend, 'live' | 'store'>) => {
  if (await live.get('upgrades/roles')) return
  const { rows } = await store.execute(
    `select uid, iif(gone.uid is null, role, 'locked') as role from members left join disabled_members gone using (uid)
      union all select uid, 'guest' from guests where uid not in (select uid from members)`,
  )
  const roles = rows.map(({ uid, role }) => [`roles/${uid}`, role])
  while (roles.length) await live.update(Object.fromEntries(roles.splice(0, AT_ONCE)))
  await live.update({ 'upgrades/roles': true })
}

/** Keeps a summary of each member, so that no list has to search everybody's data in the live database. */
export const openPeople = async (store: Store) => {
  // The table of an older version has other columns. `addMissing` fills the new one.
  const { rows: columns } = await store.execute(`select name from pragma_table_info('profiles')`)
  const isOld = columns.some(({ name }) => name === 'first_email')
  await store.batch(
    [
      ...(isOld
        ? [
            // The address at joining reveals who has taken over somebody else's address since.
            `update members set first_email = (select nullif(first_email, '') from profiles where uid = members.uid)
              where first_email is null`,
            'drop table profiles',
          ]
        : []),
      `create table if not exists profiles (
        uid text primary key, name text not null, email text not null, marks text not null, threads integer not null,
        devices text not null -- when each was there last
      ) strict`,
      'create index if not exists profile_emails on profiles (email)',
    ],
    'write',
  )
  const refreshedAt = new Map<string, number>()
  const timers = new Map<string, NodeJS.Timeout>()

  const summaryStatements = async (
    backend: RoleSources,
    { uid, email = '', name: identityName = '', token }: TokenHolder,
  ): Promise<Statement[]> => {
    const { live } = backend
    const [profile, devices, threads] = await Promise.all([
      live.get(`users/${uid}/profile`, MAX_PROFILE_CHARS),
      live.get(`users/${uid}/devices`, MAX_PROFILE_CHARS),
      live.keys(`users/${uid}/threads`),
      publishRole(backend, uid),
    ])
    const { name, ...marks } = v.parse(v.fallback(Profile, v.parse(Profile, {})), profile)
    const times = Object.values(v.parse(v.fallback(Devices, {}), devices)).map(({ lastSeen }) => lastSeen)
    const latest = times.sort((one, other) => other - one).slice(0, MAX_DEVICES)
    const address = email.toLowerCase()
    const isConfirmed = token.email_verified === true && address
    return [
      ...(isConfirmed ? [['update members set own_email = ? where uid = ?', [address, uid]] satisfies Statement] : []),
      // An address belongs to one account at a time: another one that had it must have changed it.
      [`update profiles set email = '' where email = ? and email <> '' and uid <> ?`, [address, uid]],
      [
        `insert into profiles values (?, ?, ?, ?, ?, ?) on conflict (uid) do update set name = excluded.name,
          email = iif(excluded.email = '', email, excluded.email), marks = excluded.marks, threads = excluded.threads,
          devices = excluded.devices`,
        [
          uid,
          name || identityName.slice(0, 200),
          address,
          JSON.stringify(marks),
          threads.length,
          JSON.stringify(latest),
        ],
      ],
    ]
  }

  return {
    /** Updates a member's summary, and the role that the access rules read, unless that was done less than `maxAge` ms ago. */
    async refresh(backend: RoleSources, caller: TokenHolder, maxAge = FRESH_MS) {
      const { uid } = caller
      if (performance.now() - (refreshedAt.get(uid) ?? Number.NEGATIVE_INFINITY) < maxAge) return
      refreshedAt.set(uid, performance.now())
      try {
        if (await backend.members.get(uid)) await store.batch(await summaryStatements(backend, caller), 'write')
      } catch (error) {
        // A failure here must not keep anybody from using Velmora.
        report('[service] People', error)
      }
    },
    /** Calls `refresh` after a while, so that the summary has what somebody does now, even if they then stay away for weeks. */
    refreshLater(backend: RoleSources, caller: TokenHolder) {
      const { uid } = caller
      if (timers.has(uid)) return
      const timer = setTimeout(() => {
        timers.delete(uid)
        // Without the address, which may have changed by then, or belong to somebody else.
        void this.refresh(backend, { ...caller, email: '' }, 0)
      }, FRESH_MS)
      timers.set(uid, timer.unref())
    },
    close() {
      for (const timer of timers.values()) clearTimeout(timer)
    },
    /** Adds the summaries of members who joined under a version without them and haven't come back since. */
    async addMissing(backend: RoleSources, emailOf: (uid: string) => Promise<string | undefined>) {
      const { rows } = await store.execute('select uid from members where uid not in (select uid from profiles)')
      const uids = rows.map(({ uid }): string => uid)
      while (uids.length) {
        const batch = uids.splice(0, AT_ONCE)
        const statements = await Promise.all(
          batch.map(async uid => summaryStatements(backend, { uid, email: await emailOf(uid), token: {} })),
        )
        await store.batch(statements.flat(), 'write')
      }
    },
    /**
     * Finds a member by e-mail address, to give them rights. People can sign up with any free address, or change to it. So if
     * nothing confirms that this one is theirs, it resolves to null, unless the administrator `isSure`.
     */
    async byEmail(email: string, isSure: boolean): Promise<string | null> {
      const sql = 'select uid, role, first_email, own_email from profiles join members using (uid) where email = ?'
      const [row] = (await store.execute(sql, [email])).rows
      if (!row) throw new Refusal(404, 'Ninguém tem uma conta com este e-mail. A pessoa precisa criar a conta antes.')
      if (row.own_email === email || row.role === 'superadmin') return row.uid
      if ((row.first_email ?? email) === email) return isSure ? row.uid : null
      throw new Refusal(
        409,
        'Esta conta entrou com outro e-mail e trocou para este. Veja na aba Usuários de quem ela é, e mude o papel ali.',
      )
    },
  }
}

export type People = Awaited<ReturnType<typeof openPeople>>
