import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Starts the built service, and signs up an account that administers it. */
export const startService = async (environment: Record<string, string> = {}) => {
  const data = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const service = spawn(process.execPath, [join(process.env.VELMORA_DIST ?? 'dist', 'service/main.js')], {
    env: { ...process.env, PORT: '0', VELMORA_OPEN: '0', VELMORA_DATA: data, ...environment },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  while (!/administrator:\n\S+\n/.test(output)) output += (await once(service.stdout, 'data'))[0]
  const url = output.match(/Velmora is at (\S+)/)![1]
  const post = async (path: string, body: object, token = '') => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    return (await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(body) })).json()
  }
  const account = { email: 'bench@exemplo.com', password: 'uma senha boa', returnSecureToken: true }
  const { idToken, localId } = await post('/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x', account)
  await post('/claim-invite', { code: output.match(/administrator:\n(\S+)\n/)![1] }, idToken)
  return {
    url,
    token: idToken as string,
    uid: localId as string,
    account,
    async stop() {
      service.kill()
      await once(service, 'exit')
      rmSync(data, { recursive: true, force: true })
    },
  }
}
