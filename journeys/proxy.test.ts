import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { findProgram } from '../service/browser'
import { newThread } from './conversation'
import { ana, atTheEnd, makeAccount, newDevice, signIn, startVelmora, submitSignUp, temporaryFolder } from './kit'

const NGINX = '/usr/sbin/nginx'

beforeEach(({ skip, task }) => {
  if (findProgram(NGINX)) return
  task.meta.missing = 'nginx (Debian: apt-get install nginx)'
  skip()
})

/** The nginx configuration in the README. */
const LINES = /^```nginx\n([\s\S]*?)^```/m.exec(readFileSync('README.md', 'utf8'))![1]

const freePort = async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}

/** Starts nginx with these lines in its `server` block, and returns its URL. */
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

/** Opens a page that can reach the service only through the proxy. */
const newOutsidePage = async (service: string) => {
  const page = await (await newDevice()).newPage()
  await page.routeWebSocket(
    ({ port }) => port === new URL(service).port,
    line => void line.close(),
  )
  return page
}

test('behind nginx as in the README, two devices sync again after the service was restarted', async () => {
  const settings = { VELMORA_DATA: temporaryFolder(), VELMORA_PROXY: '1' }
  const service = await startVelmora(settings)
  const url = await startNginx(service.url)
  await makeAccount(service.url, ana, service.invite)
  const [desk, phone] = await Promise.all([newOutsidePage(service.url), newOutsidePage(service.url)])
  await Promise.all([desk, phone].map(page => signIn(page, url, ana)))
  const appears = (name: string) => phone.getByRole('article', { name, exact: true }).waitFor()
  const badge = () => desk.locator('.thread-kind-badge').innerText()
  await newThread(desk, 'Antes')
  await appears('Antes')
  await expect.poll(badge).toBe('Sincronizada')
  await service.stop()
  await newThread(desk, 'Depois')
  await expect.poll(badge).toBe('Não sincronizada')
  await startVelmora({ ...settings, PORT: new URL(service.url).port })
  await appears('Depois')
  await expect.poll(badge).toBe('Sincronizada')
})

test('if the proxy blocks WebSockets, a sign-up shows the reason and creates no account, and the log tells too', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder(), VELMORA_PROXY: '1' })
  const page = await (await newDevice()).newPage()
  await page.goto(await startNginx(service.url, LINES.replace(/.*(Upgrade|Connection).*/g, '')))
  await submitSignUp(page, ana, service.invite)
  await page.getByText('(WebSockets) está bloqueada no caminho').waitFor()
  expect(service.output()).toContain('The proxy passes on no WebSockets')
  await page.getByRole('button', { name: 'Entrar' }).click()
  await page.getByLabel('E-mail').fill(ana.email)
  await page.getByLabel('Senha', { exact: true }).fill(ana.password)
  await page.getByRole('button', { name: 'Entrar' }).click()
  await page.getByText('E-mail ou senha incorretos.').waitFor()
})
