import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { newCompletionBuilder } from '../../common/reply'
import { fillPlaces } from '../../common/text'
import { readSettings } from '../settings'
import { startService } from '../start'

/** An account of the service under test. */
export interface Person {
  uid: string
  email: string
  post(path: string, body: object, options?: { signal?: AbortSignal }): Promise<Response>
  /** Like `post`, but resolves to the parsed answer, with the values filled into the text of an error. */
  // biome-ignore lint/suspicious/noExplicitAny: tests say what they expect of an answer
  call(path: string, body?: object): Promise<{ status: number; body: any }>
}

/** Puts a streamed answer together again. */
export const readStreamedTurn = async (answer: Response) => {
  const builder = newCompletionBuilder()
  builder.add(await answer.text())
  return builder.end().completion
}

const PASSWORD = 'uma senha boa'

/** Starts a real service for tests. `newPerson` signs up by the same requests as the page. */
export const startTestService = async (environment: Record<string, string> = {}) => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  const settings = readSettings({
    VELMORA_DATA: folder,
    PORT: '0',
    OLLAMA_HOST: '127.0.0.1:1',
    TASK_TOOLS_URL: 'http://127.0.0.1:1',
    ...environment,
  })
  const service = await startService(settings, join(folder, 'page'))
  afterAll(async () => {
    await service.close()
    rmSync(folder, { recursive: true, force: true })
  })
  const askIdentity = async (call: string, body: object) => {
    const answer = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:${call}?key=x`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    return answer.json()
  }
  const callsOf = (idToken: string): Pick<Person, 'post' | 'call'> => {
    const post: Person['post'] = (path, body, options) =>
      fetch(service.url + path, {
        method: 'POST',
        headers: { 'content-type': 'application/json', authorization: `Bearer ${idToken}` },
        body: JSON.stringify(body),
        ...options,
      })
    const call: Person['call'] = async (path, body = {}) => {
      const answer = await post(path, body)
      const { values, ...parsed } = await answer.json()
      return { status: answer.status, body: values ? { ...parsed, error: fillPlaces(parsed.error, values) } : parsed }
    }
    return { post, call }
  }
  let accounts = 0
  const newPerson = async (role = 'domestic', orgId?: string): Promise<Person> => {
    const number = ++accounts
    const email = `p${number}@exemplo.com`
    const { localId: uid, idToken } = await askIdentity('signUp', { email, password: PASSWORD })
    const { post, call } = callsOf(idToken)
    const code = role === 'superadmin' ? service.invite : `CONVITE-${number}`
    if (code !== service.invite)
      await service.backend.live.update({ [`invites/${code}`]: { active: true, role, orgId, email, vouched: true } })
    await call('/claim-invite', { code })
    return { uid, email, post, call }
  }
  /** Signs a person in again, as on another device. */
  const signIn = async ({ email }: Person, password = PASSWORD) => {
    const { idToken } = await askIdentity('signInWithPassword', { email, password })
    return { ...callsOf(idToken), setPassword: (password: string) => askIdentity('update', { idToken, password }) }
  }
  return { folder, settings, service, newPerson, signIn }
}
