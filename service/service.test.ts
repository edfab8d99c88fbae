import { spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readSettings } from './settings'
import { type Service, startService } from './start'
import { closeStore, openStore } from './store'

const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
let service: Service
beforeAll(async () => {
  service = await startService(readSettings({ VELMORA_DATA: folder, PORT: '0' }), join(folder, 'page'))
})
afterAll(async () => {
  await service.close()
  rmSync(folder, { recursive: true, force: true })
})

const call = async (path: string, body: unknown, token?: string) => {
  const answer = await fetch(service.url + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: typeof body === 'string' ? body : JSON.stringify(body),
  })
  return { status: answer.status, body: await answer.json() }
}

const newAccount = async (name: string) => {
  const path = '/identitytoolkit.googleapis.com/v1/accounts:signUp?key=x'
  const { body } = await call(path, {
    email: `${name}@exemplo.com`,
    password: 'uma senha boa',
    returnSecureToken: true,
  })
  return { uid: body.localId as string, token: body.idToken as string }
}

test('of several accounts that claim the founding code at once, one becomes SuperAdmin', async () => {
  const people = await Promise.all(['a', 'b', 'c'].map(newAccount))
  const claim = ({ token }: { token: string }) => call('/claim-invite', { code: service.invite }, token)
  const claims = await Promise.all(people.map(claim))
  expect(claims.map(claim => claim.body.role).sort()).toEqual(['domestic', 'domestic', 'superadmin'])
  expect(await claim(people[0])).toEqual(claims[0])
  // Two windows may claim for the same account at once.
  const late = await newAccount('d')
  await Promise.all([claim(late), claim(late)])

  // The code goes on letting people in until the first administrator revokes it.
  const boss = people[claims.findIndex(({ body }) => body.role === 'superadmin')]
  const { invites } = (await call('/admin/invites', {}, boss.token)).body
  expect(invites).toEqual([{ code: service.invite, role: 'domestic', orgId: null, uses: 4, active: true }])
})

test('requests without a Content-Length count towards the memory limit too', async () => {
  const { token } = await newAccount('sem-medida')
  await call('/claim-invite', { code: service.invite }, token)
  const piece = new Uint8Array(1024 * 1024).fill(32)
  const send = () => {
    let left = 40
    const body = new ReadableStream({
      pull: page => (left-- > 0 ? page.enqueue(piece) : new Promise<void>(() => {})),
    })
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    return fetch(`${service.url}/chat`, { method: 'POST', headers, body, duplex: 'half' } as RequestInit)
  }
  await expect(Promise.race(Array.from({ length: 7 }, send))).rejects.toThrow('fetch failed')
})

test('responses that nobody reads count towards the memory limit', async () => {
  const { uid, token } = await newAccount('sem-pressa')
  await call('/claim-invite', { code: service.invite }, token)
  const body = `"${'x'.repeat(9_000_000)}"`
  const address = `${service.url}/users/${uid}/notes/n.json?auth=${token}`
  const read = () => fetch(address)
  const write = () => fetch(address, { method: 'PUT', body })
  expect((await (await write()).text()).length).toBe(body.length)
  // The requests alone stay just below the limit: only their responses exceed it.
  for (const [times, one] of [
    [32, read],
    [28, write],
  ] as const) {
    const takeAll = async () => {
      const answers = await Promise.all(Array.from({ length: times }, one))
      await Promise.all(answers.map(answer => answer.text()))
    }
    await expect(takeAll()).rejects.toThrow(/fetch failed|terminated/)
    // Responses of the failed requests may still take up memory for a moment.
    await expect.poll(async () => (await (await read()).text()).length).toBe(body.length)
  }
})

test('an account without an accepted invitation has no role, and a bad code gives it none', async () => {
  const { token } = await newAccount('sem-convite')
  await service.backend.live.update({
    'invites/REVOGADO': { active: false, role: 'member' },
    'invites/DE-OUTRO': { active: true, role: 'member', email: 'outra@exemplo.com' },
    'invites/CHEFE': { active: true, role: 'superadmin' },
    'invites/VELHO': true,
  })
  for (const [code, status] of [
    ['NINGUEM', 403],
    ['REVOGADO', 403],
    ['DE-OUTRO', 403],
    ['../users', 400],
    [7, 400],
  ] as const) {
    expect((await call('/claim-invite', { code }, token)).status, String(code)).toBe(status)
  }
  expect((await call('/admin/bootstrap', {}, token)).body).toEqual({ admin: false, role: '' })
  // Even a code with the role of a SuperAdmin makes nobody one.
  expect((await call('/claim-invite', { code: ' chefe ' }, token)).body.role).toBe('domestic')
  const other = await newAccount('velho')
  expect((await call('/claim-invite', { code: 'VELHO' }, other.token)).body.role).toBe('domestic')
})

test.each([
  ['for one address', 'PARA-UM', { role: 'member', email: 'para-um@exemplo.com' }],
  ['for administrators', 'PARA-CHEFE', { role: 'orgadmin' }],
])('a code %s lets in one account only, even after that account was locked out', async (_, code, invite) => {
  await service.backend.live.update({ [`invites/${code}`]: { active: true, orgId: 'livraria', ...invite } })
  const claim = ({ token }: { token: string }) => call('/claim-invite', { code }, token)
  const first = await newAccount(code.toLowerCase())
  for (const typed of [code.toLowerCase(), ` ${code.replaceAll('-', ' ')}`]) {
    expect((await call('/invite-check', { code: typed })).body).toEqual({ valid: true })
  }
  expect((await claim(first)).body.role).toBe(invite.role)
  await service.backend.members.setDisabled(first.uid, true)
  const update = '/identitytoolkit.googleapis.com/v1/accounts:update?key=x'
  await call(update, { idToken: first.token, email: `${code}-2@exemplo.com`, returnSecureToken: true })
  const again = await newAccount(code.toLowerCase())
  expect(again.uid).not.toBe(first.uid)
  expect((await call('/invite-check', { code })).body).toEqual({ valid: false })
  expect((await claim(again)).status).toBe(403)
})

test('guessing codes is limited for the network that does it, and for nobody else', async () => {
  const guess = async (path: string, code: string, address = '203.0.113.7') => {
    const headers = { 'content-type': 'application/json', 'x-forwarded-for': address }
    return (await fetch(service.url + path, { method: 'POST', headers, body: JSON.stringify({ code }) })).status
  }
  // Pages of other origins can send text/plain without a preflight. It is refused, and uses up no tries.
  const plain = {
    method: 'POST',
    headers: { 'content-type': 'text/plain', 'x-forwarded-for': '203.0.113.7' },
    body: '{"code":"X"}',
  }
  const foreign = await Promise.all(Array.from({ length: 101 }, () => fetch(`${service.url}/invite-check`, plain)))
  expect(new Set(foreign.map(({ status }) => status))).toEqual(new Set([400]))
  // A valid code can be sent any number of times.
  await service.backend.live.update({ 'founders/FECHADA': 'ana' })
  const right = { '/invite-check': service.invite!, '/coop/room-check': 'FECHADA' }
  for (const [path, code] of Object.entries(right)) {
    const shown = await Promise.all(Array.from({ length: 150 }, () => guess(path, code)))
    expect(new Set(shown)).toEqual(new Set([200]))
  }
  const tries = await Promise.all(
    Array.from({ length: 150 }, (_, at) => guess(at % 2 ? '/invite-check' : '/coop/room-check', `ABCD${at}`)),
  )
  // On a busy machine, a few tries are restored meanwhile.
  expect(tries.filter(status => status === 200).length - 100).toBeOneOf([0, 1, 2, 3])
  expect(await guess('/invite-check', service.invite!)).toBe(429)
  expect(await guess('/invite-check', service.invite!, '203.0.113.8')).toBe(200)
})

test('an e-mail address goes to the account with an invitation, not to the one that signed up first', async () => {
  const squatter = await newAccount('dona')
  await service.backend.live.update({ 'invites/DA-DONA': { active: true, role: 'member' } })
  const owner = await newAccount('dona')
  expect((await call('/claim-invite', { code: 'DA-DONA' }, squatter.token)).status).toBe(401)
  expect((await call('/claim-invite', { code: 'DA-DONA' }, owner.token)).body.role).toBe('member')
  expect((await newAccount('dona')).uid).toBeUndefined()
})

test('an account without an accepted invitation can store a profile and nothing more', async () => {
  const { uid, token } = await newAccount('nova')
  const write = async (path: string, value: unknown) => {
    const address = `${service.url}/users/${uid}/${path}.json?auth=${token}`
    return (await fetch(address, { method: 'PUT', body: JSON.stringify(value) })).status
  }
  expect(await write('profile', { name: 'Nova', lang: 'pt' })).toBe(200)
  expect(await write('profile/context', 'x'.repeat(8001))).toBe(401)
  expect(await write('profile/onboard', { role: 'dev', goal: ['code', 'text'], at: 1 })).toBe(200)
  expect(await write('profile/onboard', { role: 'dev', goal: { all: 'code' } })).toBe(401)
  expect(await write('profile/notes', 'x')).toBe(401)
  expect(await write('notes/n', 'x')).toBe(401)
  await service.backend.live.update({ 'invites/NOVA': { active: true, role: 'member' } })
  await call('/claim-invite', { code: 'NOVA' }, token)
  expect(await write('notes/long', 'x'.repeat(500_000))).toBe(200)
})

test.each([
  ['no token', undefined, '{}', 401],
  ['a forged token', 'eyJhbGciOiJub25lIn0.e30.', '{}', 401],
  ['no JSON', 'own', 'oi', 400],
  ['a list', 'own', '[]', 400],
  ['a huge body', 'own', `{"code":"${'A'.repeat(70_000)}"}`, 413],
])('a request with %s is refused with a message for people', async (who, token, body, status) => {
  const own = token === 'own' ? (await newAccount(who.replaceAll(' ', '-'))).token : token
  const answer = await call('/claim-invite', body, own)
  expect(answer.status).toBe(status)
  expect(answer.body.error).toMatch(/^[^{}:]+\.$/)
})

test('a wrong setting, a taken port and a folder that cannot be written end the start with one line', async () => {
  const taken = createServer().listen(0, '127.0.0.1')
  await new Promise(done => taken.once('listening', done))
  const port = String((taken.address() as { port: number }).port)
  const start = (environment: Record<string, string>) =>
    new Promise<{ code: number | null; said: string }>(done => {
      const main = join(process.env.VELMORA_DIST ?? 'dist', 'service/main.js')
      const child = spawn(process.execPath, [main], {
        env: { PATH: process.env.PATH, VELMORA_OPEN: '0', ...environment },
      })
      let said = ''
      child.stderr.on('data', chunk => {
        said += chunk
      })
      child.once('close', code => done({ code, said }))
    })
  const damaged = join(folder, 'damaged')
  const whole = await openStore(damaged)
  await whole.execute('create table members (uid text, role text, org_id text)')
  await whole.execute('pragma wal_checkpoint(truncate)')
  whole.close()
  const file = readFileSync(join(damaged, 'velmora.db'))
  writeFileSync(join(damaged, 'velmora.db'), file.fill('?', 4096))
  const hosted = {
    FIREBASE_CONFIG: '{"apiKey":"a","authDomain":"b","databaseURL":"http://127.0.0.1:1","projectId":"p"}',
    FIREBASE_SERVICE_ACCOUNT: '{"client_email":"a","private_key":"segredo"}',
  }
  const cases = [
    [{ PORT: 'muitos' }, /^Velmora can't start\. PORT: .*muitos.*\n$/],
    [
      { PORT: 'x', VELMORA_DADOS: folder },
      /^VELMORA_DADOS is no setting of the service.*\nVelmora can't start\. PORT.*\n$/,
    ],
    [{ PORT: port, VELMORA_DATA: folder }, new RegExp(`^Velmora can't start\\. Port ${port} is taken.*\\n$`)],
    [{ PORT: '0', VELMORA_DATA: folder }, /^Velmora can't start\. Another Velmora is at work in .*\n$/],
    // With the embedded accounts and live database, only one service may use the folder, whatever its store.
    [
      { PORT: '0', VELMORA_DATA: folder, DATABASE_URL: `file:${join(folder, 'x.db')}` },
      /^Velmora can't start\. Another Velmora .*\n$/,
    ],
    [{ PORT: '0', VELMORA_DATA: join(folder, 'b'), DATABASE_URL: 'segredo' }, /^(?!.*segredo).*DATABASE_URL.*\n$/],
    [
      { PORT: '0', VELMORA_DATA: damaged },
      /^Velmora can't start\. The database .* is damaged.* with Velmora stopped.*\n$/,
    ],
    [{ PORT: '0', VELMORA_DATA: join(folder, 'c'), ...hosted }, /^(?!.*segredo).*FIREBASE_SERVICE_ACCOUNT.*\n$/],
    [{ PORT: '0', VELMORA_DATA: '/etc/hostname/x' }, /^Velmora can't start\. The data folder \/etc\/hostname\/x.*\n$/],
    [{ MODEL_API_X: '{"baseUrl":"https://a.com","apikey":"segredo"}' }, /^(?!.*segredo).*MODEL_API_X.* apikey\..*\n$/],
    [{ VELMORA_ACCOUNTS: 'cloud' }, /^Velmora can't start\. VELMORA_ACCOUNTS: .*\n$/],
    [{ FIREBASE_CONFIG: '{"apiKey":' }, /^Velmora can't start\. FIREBASE_CONFIG.*\n$/],
    // The message must not contain the key.
    [{ FIREBASE_SERVICE_ACCOUNT: '{"private_key":"segredo"}' }, /^(?!.*segredo).*FIREBASE_SERVICE_ACCOUNT.*\n$/],
    [{ FIREBASE_SERVICE_ACCOUNT: '{segredo}' }, /^(?!.*segredo).*FIREBASE_SERVICE_ACCOUNT.*\n$/],
  ] as const
  await Promise.all(
    cases.map(async ([environment, says]) => {
      const { code, said } = await start(environment)
      expect(said).toMatch(says)
      expect(code).toBe(1)
    }),
  )
  taken.close()
})

test('after the service has stopped, its database file alone is a complete copy', async () => {
  const [from, to] = [join(folder, 'from'), join(folder, 'to')]
  const store = await openStore(from)
  await store.batch(['create table said (text text)', "insert into said values ('tudo')"], 'write')
  await closeStore(store)
  mkdirSync(to)
  copyFileSync(join(from, 'velmora.db'), join(to, 'velmora.db'))
  const copy = await openStore(to)
  expect((await copy.execute('select text from said')).rows[0].text).toBe('tudo')
  copy.close()
})

test('the console also lists members who joined under an older version', async () => {
  const people = [await newAccount('antiga'), await newAccount('chefe')]
  await service.backend.live.update({
    'invites/ANTIGO': { active: true, role: 'member', orgId: 'padaria' },
    'invites/CHEFIA': { active: true, role: 'orgadmin', orgId: 'padaria' },
    [`users/${people[0].uid}/profile/name`]: 'Antiga',
  })
  for (const [at, code] of ['ANTIGO', 'CHEFIA'].entries()) await call('/claim-invite', { code }, people[at].token)
  await call('/admin/bootstrap', {}, people[0].token)
  await service.backend.store.execute(
    `alter table profiles add column first_email text not null default 'outra@exemplo.com'`,
  )
  for (const column of ['own_email', 'first_email']) {
    await service.backend.store.execute(`alter table members drop column ${column}`)
  }
  await service.close()
  service = await startService(readSettings({ VELMORA_DATA: folder, PORT: '0' }), join(folder, 'page'))

  const { orgs } = (await call('/admin/org-list', {}, people[1].token)).body
  expect(orgs).toMatchObject([{ orgId: 'padaria', name: 'padaria', members: 2 }])
  const { users } = (await call('/admin/users', {}, people[1].token)).body
  expect(users).toContainEqual(expect.objectContaining({ name: 'Antiga', email: 'antiga@exemplo.com' }))
  // An account that has changed to somebody's address since it joined still gets no rights by that address.
  await expect(service.backend.people.byEmail('antiga@exemplo.com', true)).rejects.toMatchObject({ status: 409 })
})
