import { createHash, randomBytes } from 'node:crypto'
import type { Store } from '../../store'

export interface Account {
  uid: string
  /** In lower case. No two accounts have the same. Empty as long as the account has no credentials. */
  email: string
  /** Made by `hashPassword`. Empty together with the e-mail. */
  password: string
  name: string
  photo: string
  /** Rises when e-mail or password change, and when all sessions are ended. Tokens of an earlier generation are invalid. */
  generation: number
  createdAt: number
}

/** Sessions kept for one account. Signing out happens in the page alone, so that old ones stay behind. */
const maxSessions = 100

const hashOf = (refreshToken: string) => createHash('sha256').update(refreshToken).digest('base64url')

export const openAccounts = async (store: Store) => {
  await store.batch(
    [
      `create table if not exists identity_accounts (
        uid text primary key, email text not null unique, password text not null, name text not null default '',
        photo text not null default '', generation integer not null default 0, createdAt integer not null)`,
      `create table if not exists identity_sessions (
        token text primary key, uid text not null, generation integer not null, signedInAt integer not null,
        usedAt integer not null)`,
      'create index if not exists identity_sessions_of on identity_sessions (uid, usedAt)',
    ],
    'write',
  )

  const queryAccount = async (sql: string, args: (string | number | null)[]) => {
    const row = (await store.execute(sql, args)).rows[0] as unknown as Account | undefined
    return row && { ...row, email: row.password && row.email }
  }

  return {
    byUid: (uid: string) => queryAccount('select * from identity_accounts where uid = ?', [uid]),

    byEmail: (email: string) => queryAccount('select * from identity_accounts where email = ?', [email]),

    /** Throws the database's constraint error if the e-mail is taken, as `change` does. */
    add: async (email: string, password: string, at: number) => {
      const uid = randomBytes(21).toString('base64url')
      // Without an e-mail, the column holds the id, with which nobody can sign in.
      return (await queryAccount(
        'insert into identity_accounts (uid, email, password, createdAt) values (?, ?, ?, ?) returning *',
        [uid, email || uid, password, at],
      ))!
    },

    /** Fields that are left out keep their value. Undefined if the account was deleted or its generation has risen meanwhile. */
    change: (
      { uid, generation }: Account,
      { email, password, name, photo }: Partial<Pick<Account, 'email' | 'password' | 'name' | 'photo'>>,
    ) =>
      queryAccount(
        `update identity_accounts set email = coalesce(?, email), password = coalesce(?, password),
          name = coalesce(?, name), photo = coalesce(?, photo), generation = generation + ?
        where uid = ? and generation = ? returning *`,
        [
          email ?? null,
          password ?? null,
          name ?? null,
          photo ?? null,
          email !== undefined || password !== undefined ? 1 : 0,
          uid,
          generation,
        ],
      ),

    remove: (uid: string) =>
      store.batch(
        [
          ['delete from identity_accounts where uid = ?', [uid]],
          ['delete from identity_sessions where uid = ?', [uid]],
        ],
        'write',
      ),

    /** Accounts without credentials that nobody has used since that time. */
    unused: async (since: number) => {
      const sql = `select uid from identity_accounts made where password = '' and createdAt < ?1
        and not exists (select 1 from identity_sessions where uid = made.uid and usedAt >= ?1) limit 1000`
      return (await store.execute(sql, [since])).rows.map(({ uid }) => String(uid))
    },

    endSessions: (uid: string) =>
      store.execute('update identity_accounts set generation = generation + 1 where uid = ?', [uid]),

    /** Makes a refresh token. `signedInAt` is when the password was given, in seconds. */
    startSession: async ({ uid, generation }: Account, signedInAt: number, at: number) => {
      const refreshToken = randomBytes(32).toString('base64url')
      await store.batch(
        [
          [
            `insert into identity_sessions (token, uid, generation, signedInAt, usedAt)
              select ?, uid, generation, ?, ? from identity_accounts where uid = ? and generation = ?`,
            [hashOf(refreshToken), signedInAt, at, uid, generation],
          ],
          [
            `delete from identity_sessions where uid = ? and (generation < ? or token not in
              (select token from identity_sessions where uid = ? order by usedAt desc limit ?))`,
            [uid, generation, uid, maxSessions],
          ],
        ],
        'write',
      )
      return refreshToken
    },

    /** The account of a refresh token; undefined if the token is no longer valid. */
    resume: async (refreshToken: string, at: number) => {
      const token = hashOf(refreshToken)
      const account = await queryAccount(
        `select a.*, s.signedInAt from identity_sessions s
          join identity_accounts a on a.uid = s.uid and a.generation = s.generation where s.token = ?`,
        [token],
      )
      if (account) await store.execute('update identity_sessions set usedAt = ? where token = ?', [at, token])
      return account as (Account & { signedInAt: number }) | undefined
    },
  }
}
