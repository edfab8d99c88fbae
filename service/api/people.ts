import * as v from 'valibot'
import type { IdentityOf } from '../hosted/identity'
import { report } from '../log'
import type { Statement, Store } from '../store'
import { Refusal } from './refusal'
import type { Backend } from './route'

/** Where it stands what somebody is, and what they say of themselves. */
type Known = Pick<Backend, 'live' | 'members' | 'guests'>

/** Milliseconds after which somebody who is there is looked at again. */
const FRESH = 5 * 60_000
/** More devices than anybody has. */
const MOST_DEVICES = 100
/** Characters of a profile, or of a list of devices. People write both themselves, and may have gigabytes. */
const LONGEST = 1_000_000

/** Accounts that are looked at side by side. */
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
/** People write their profile themselves: what isn't as it should be counts as not there. */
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
 * Tells the access rules of the live database what somebody is: their role, "guest", or "locked". Without any of it an
 * account holds a short profile. Nobody else may write there.
 */
export const tellRole = async ({ live, members, guests }: Known, uid: string) => {
  // In this order, or a role that was taken away meanwhile would be told again.
  const told = await live.get(`roles/${uid}`)
  const member = await members.get(uid)
  const role = member ? (member.disabled ? 'locked' : member.role) : (await guests.knows(uid)) ? 'guest' : null
  if (told !== role) await live.update({ [`roles/${uid}`]: role })
}

/** Tells once what everybody is who was let in before the rules asked for it. */
export const tellRoles = async ({ live, store }: Pick<Backend, 'live' | 'store'>) => {
  if (await live.get('upgrades/roles')) return
  const { rows } = await store.execute(
    `select uid, iif(gone.uid is null, role, 'locked') as role from members left join disabled_members gone using (uid)
      union all select uid, 'guest' from guests where uid not in (select uid from members)`,
  )
  const roles = rows.map(({ uid, role }) => [`roles/${uid}`, role])
  while (roles.length) await live.update(Object.fromEntries(roles.splice(0, AT_ONCE)))
  await live.update({ 'upgrades/roles': true })
}

/** What the service itself knows of its members, so that nobody ever has to look through everybody's data for a list. */
export const openPeople = async (store: Store) => {
  // An older version's table has another form. `catchUp` fills the new one.
  const { rows: columns } = await store.execute(`select name from pragma_table_info('profiles')`)
  const isOld = columns.some(({ name }) => name === 'first_email')
  await store.batch(
    [
      ...(isOld
        ? [
            // Who has taken over somebody's address since is known by it.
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
  const looked = new Map<string, number>()
  const later = new Map<string, NodeJS.Timeout>()

  const describe = async (
    known: Known,
    { uid, email = '', name: identityName = '', token }: IdentityOf,
  ): Promise<Statement[]> => {
    const { live } = known
    const [profile, devices, threads] = await Promise.all([
      live.get(`users/${uid}/profile`, LONGEST),
      live.get(`users/${uid}/devices`, LONGEST),
      live.names(`users/${uid}/threads`),
      tellRole(known, uid),
    ])
    const { name, ...marks } = v.parse(v.fallback(Profile, v.parse(Profile, {})), profile)
    const times = Object.values(v.parse(v.fallback(Devices, {}), devices)).map(({ lastSeen }) => lastSeen)
    const latest = times.sort((one, other) => other - one).slice(0, MOST_DEVICES)
    const address = email.toLowerCase()
    const isConfirmed = token.email_verified === true && address
    return [
      ...(isConfirmed ? [['update members set own_email = ? where uid = ?', [address, uid]] satisfies Statement] : []),
      // An address is one account's at a time: whoever had it before has another by now.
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
    /** Takes down what somebody's own data says of them, and where the access rules find their role. */
    async look(known: Known, caller: IdentityOf, patience = FRESH) {
      const { uid } = caller
      if (performance.now() - (looked.get(uid) ?? Number.NEGATIVE_INFINITY) < patience) return
      looked.set(uid, performance.now())
      try {
        if (await known.members.get(uid)) await store.batch(await describe(known, caller), 'write')
      } catch (error) {
        // Nobody who only wants to begin has to wait for it to work.
        report('[service] People', error)
      }
    },
    /** Looks once more after a while: somebody works now, and may not come back for weeks. */
    lookLater(known: Known, caller: IdentityOf) {
      const { uid } = caller
      if (later.has(uid)) return
      const timer = setTimeout(() => {
        later.delete(uid)
        // By then their address may be another, or somebody else's.
        void this.look(known, { ...caller, email: '' }, 0)
      }, FRESH)
      later.set(uid, timer.unref())
    },
    close() {
      for (const timer of later.values()) clearTimeout(timer)
    },
    /** Takes down the same of members who joined under a version that didn't, and haven't come back since. */
    async catchUp(known: Known, emailOf: (uid: string) => Promise<string | undefined>) {
      const { rows } = await store.execute('select uid from members where uid not in (select uid from profiles)')
      const uids = rows.map(({ uid }): string => uid)
      while (uids.length) {
        const some = uids.splice(0, AT_ONCE)
        const described = await Promise.all(
          some.map(async uid => describe(known, { uid, email: await emailOf(uid), token: {} })),
        )
        await store.batch(described.flat(), 'write')
      }
    },
    /**
     * The member whom somebody means by an address, to give them power. People sign up with any address that is free, and
     * change theirs to any. Null: nothing confirms that it is theirs, and whoever names them has to be sure.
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
