import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { findProgram } from '../service/browser'
import { newThread } from './conversation'
import { ana, atTheEnd, fillSignUp, makeAccount, newDevice, signIn, startVelmora, temporaryFolder } from './kit'

const NGINX = '/usr/sbin/nginx'

beforeEach(({ skip, task }) => {
  if (findProgram(NGINX)) return
  task.meta.missing = 'nginx (Debian: apt-get install nginx)'
  skip()
})

/** What whoever runs the service copies from the README. */
const LINES = /^```nginx\n([\s\S]*?)^```/m.exec(readFileSync('README.md', 'utf8'))![1]

const freePort = async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}

/** Debian's nginx with these lines in its server. Answers its address. */
const startNginx = async (service: string, lines = LINES) => {
  const folder = temporaryFolder()
  const port = await freePort()
  const places = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(name => `${name}_temp_path ${name};`)
  writeFileSync(
    join(folder, 'nginx.conf'),
    `daemon off; master_process off; pid nginx.pid; error_log error.log;
    events {}
    http {
      access_log off; ${places.join(' ')}
      server { listen 127.0.0.1:${port}; ${lines.replace('http://127.0.0.1:7230', service)} }
    }`,
  )
  const nginx = spawn(NGINX, ['-p', folder, '-c', 'nginx.conf', '-e', 'error.log'], { stdio: 'inherit' })
  atTheEnd(async () => {
    nginx.kill()
    await once(nginx, 'exit')
  })
  const url = `http://127.0.0.1:${port}`
  await vi.waitFor(() => fetch(url), { timeout: 30_000, interval: 100 })
  return url
}

/** A page from which only the proxy can be reached. */
const outside = async (service: string) => {
  const page = await (await newDevice()).newPage()
  await page.routeWebSocket(
    ({ port }) => port === new URL(service).port,
    line => void line.close(),
  )
  return page
}

test('with the README’s lines for nginx, two devices go on together after the service was started again', async () => {
  const settings = { VELMORA_DATA: temporaryFolder(), VELMORA_PROXY: '1' }
  const service = await startVelmora(settings)
  const url = await startNginx(service.url)
  await makeAccount(service.url, ana, service.invite)
  const [desk, phone] = await Promise.all([outside(service.url), outside(service.url)])
  await Promise.all([desk, phone].map(page => signIn(page, url, ana)))
  const comes = (name: string) => phone.getByRole('article', { name, exact: true }).waitFor()
  const badge = () => desk.locator('.thread-kind-badge').innerText()
  await newThread(desk, 'Antes')
  await comes('Antes')
  await expect.poll(badge).toBe('Sincronizada')
  await service.stop()
  await newThread(desk, 'Depois')
  await expect.poll(badge).toBe('Não sincronizada')
  await startVelmora({ ...settings, PORT: new URL(service.url).port })
  await comes('Depois')
  await expect.poll(badge).toBe('Sincronizada')
})

test('where the proxy keeps WebSockets back, a sign-up says so and leaves nothing behind, and the log tells', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder(), VELMORA_PROXY: '1' })
  const page = await (await newDevice()).newPage()
  await page.goto(await startNginx(service.url, LINES.replace(/.*(Upgrade|Connection).*/g, '')))
  await fillSignUp(page, ana, service.invite)
  await page.getByText('(WebSockets) está bloqueada no caminho').waitFor()
  expect(service.output()).toContain('The proxy passes on no WebSockets')
  await page.getByRole('button', { name: 'Entrar' }).click()
  await page.getByLabel('E-mail').fill(ana.email)
  await page.getByLabel('Senha', { exact: true }).fill(ana.password)
  await page.getByRole('button', { name: 'Entrar' }).click()
  await page.getByText('E-mail ou senha incorretos.').waitFor()
})
