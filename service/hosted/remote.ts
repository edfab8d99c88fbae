import type { LiveData } from './database'
import type { ProjectFetch } from './service-account'

const MAX_LOOKUPS = 100

/** The accounts of a real hosted project. */
export const remoteAccounts = (projectId: string, projectFetch: ProjectFetch) => {
  const call = async (name: string, body: object) => {
    const address = `https://identitytoolkit.googleapis.com/v1/projects/${projectId}/accounts:${name}`
    const answer = await projectFetch(address, 'POST', body)
    if (!answer.ok) throw new Error(`The identity service answered ${answer.status} to the ${name} of an account`)
    return answer.json()
  }
  return {
    /** Locks an account out and ends its sessions on all devices, or lets it in again. */
    async setDisabled(uid: string, disableUser: boolean) {
      const validSince = disableUser ? String(Math.floor(Date.now() / 1000)) : undefined
      await call('update', { localId: uid, disableUser, validSince })
    },
    /** The start of an account's oldest valid session, in seconds; infinite if it is disabled or deleted, and so has none. */
    async oldestSession(uid: string): Promise<number> {
      const { users: [user] = [] } = await call('lookup', { localId: [uid] })
      return user && !user.disabled ? Number(user.validSince ?? 0) : Number.POSITIVE_INFINITY
    },
    /** Which of these accounts have no e-mail and weren't used since that time, or no longer exist in the project. */
    async unused(since: number, uids: string[]) {
      type User = { localId: string; email?: string; createdAt?: string; lastLoginAt?: string; lastRefreshAt?: string }
      const inUse = new Set<string>()
      for (let first = 0; first < uids.length; first += MAX_LOOKUPS) {
        const { users = [] } = await call('lookup', { localId: uids.slice(first, first + MAX_LOOKUPS) })
        for (const { localId, email, createdAt, lastLoginAt, lastRefreshAt } of users as User[]) {
          const times = [Number(createdAt), Number(lastLoginAt ?? 0), Date.parse(lastRefreshAt ?? '1970-01-01')]
          // An account without a creation time counts as in use.
          if (email || !times.every(time => time < since)) inUse.add(localId)
        }
      }
      return uids.filter(uid => !inUse.has(uid))
    },
    /** Also succeeds if the account is already gone. */
    remove: (uid: string) => call('batchDelete', { localIds: [uid], force: true }),
  }
}

/** The service's access to the live database of a real hosted project, over its REST interface. */
export const remoteDatabase = (databaseURL: string, projectFetch: ProjectFetch): LiveData => {
  const call = async (path: string, method = 'GET', body?: unknown, headers = {}, query = '') => {
    const place = path.split('/').map(encodeURIComponent).join('/')
    const answer = await projectFetch(`${databaseURL.replace(/\/+$/, '')}/${place}.json${query}`, method, body, headers)
    if (!answer.ok && answer.status !== 412)
      throw new Error(`The live database answered ${answer.status} to ${method} ${path}`)
    return answer
  }

  return {
    async get(path, most = Number.POSITIVE_INFINITY) {
      const { body } = await call(path)
      const pieces: Uint8Array[] = []
      let size = 0
      for await (const piece of body!) {
        size += piece.length
        if (size > most) return null
        pieces.push(piece)
      }
      return JSON.parse(Buffer.concat(pieces).toString())
    },
    async keys(path) {
      const answer = await call(path, 'GET', undefined, {}, '?shallow=true')
      return Object.keys((await answer.json()) ?? {})
    },
    async update(changes) {
      await call('', 'PATCH', changes)
    },
    async transact(path, change) {
      for (;;) {
        const answer = await call(path, 'GET', undefined, { 'X-Firebase-ETag': 'true' })
        const old = await answer.json()
        const value = change(old)
        if (value === undefined) return { committed: false, value: old }
        const written = await call(path, 'PUT', value, { 'If-Match': answer.headers.get('ETag') ?? '' })
        if (written.status !== 412) return { committed: true, value }
      }
    },
  }
}
