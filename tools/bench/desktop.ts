import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import WebSocket from 'ws'
import { DESKTOP_ORIGIN } from '../../common/desktop'
import { findBrowser } from '../../service/browser'

const ROUNDS = 7

/** Repeats `look` until it returns something. */
const retry = async <Found>(look: () => Promise<Found> | Found): Promise<NonNullable<Found>> => {
  for (;;) {
    const found = await Promise.resolve()
      .then(look)
      .catch(() => null)
    if (found) return found
    await new Promise(done => setTimeout(done, 10))
  }
}

/** The median time from a program's start until `isThere` is true in its window, in ms. */
const measure = async (profile: string, start: () => ChildProcess, startOfUrl: string, isThere: string) => {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const file = join(profile, 'DevToolsActivePort')
    rmSync(file, { force: true })
    const begun = performance.now()
    const program = start()
    const address = await retry(async () => {
      const [port] = readFileSync(file, 'utf8').split('\n')
      const pages = await (await fetch(`http://127.0.0.1:${port}/json`)).json()
      return pages.find(({ url }: { url: string }) => url.startsWith(startOfUrl))?.webSocketDebuggerUrl as string
    })
    const socket = new WebSocket(address)
    await once(socket, 'open')
    await retry(async () => {
      socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: isThere } }))
      const [answer] = await once(socket, 'message')
      return JSON.parse(`${answer}`).result?.result?.value
    })
    times.push(performance.now() - begun)
    socket.terminate()
    program.kill()
    await once(program, 'exit')
  }
  return times.sort((one, other) => one - other)[ROUNDS >> 1]
}

const signUp = async (page: Page, invite: string) => {
  await page.getByRole('button', { name: 'Criar conta' }).click()
  const secret = 'uma senha boa 1'
  const fields = { name: 'Ana', email: 'ana@exemplo.com', password: secret, again: secret, invite }
  for (const [name, value] of Object.entries(fields)) await page.locator(`#gate-${name}`).fill(value)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.locator('#loginOverlay').waitFor({ state: 'detached' })
}

/** Measures the time until the desktop shows its prompt box, against the same browser with an empty page. */
export default async () => {
  const home = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = await once(screen.stdout, 'data')
  const browser = findBrowser()!
  writeFileSync(
    join(home, 'chromium'),
    `#!/bin/sh\nexec '${browser}' --remote-debugging-port=0 --accept-lang=pt-BR "$@"\n`,
    {
      mode: 0o755,
    },
  )
  const env = {
    ...process.env,
    DISPLAY: `:${`${number}`.trim()}`,
    HOME: home,
    XDG_CONFIG_HOME: home,
    PATH: `${home}:${process.env.PATH}`,
    PORT: '0',
    VELMORA_DATA: join(home, 'service'),
    OLLAMA_HOST: '127.0.0.1:1',
  }
  const start = () => spawn(process.execPath, ['dist/desktop/main.js'], { env, stdio: ['ignore', 'pipe', 'inherit'] })
  const profile = join(home, 'velmora/browser')
  try {
    const first = start()
    let output = ''
    first.stdout.on('data', text => (output += text))
    const page = await retry(async () => {
      const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
      const pages = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts()[0].pages()
      return pages.find(one => one.url().startsWith(DESKTOP_ORIGIN))
    })
    await signUp(page, await retry(() => output.match(/administrator:\n(\S+)\n/)?.[1]))
    first.kill()
    await once(first, 'exit')

    const args = [`--user-data-dir=${join(home, 'empty')}`, '--app=data:text/html,', '--no-first-run', '--no-sandbox']
    const empty = await measure(
      join(home, 'empty'),
      () => spawn(join(home, 'chromium'), args, { env, stdio: 'ignore' }),
      'data:',
      'true',
    )
    const prompt = await measure(profile, start, DESKTOP_ORIGIN, '!!document.querySelector("textarea")?.offsetHeight')
    console.log('From the start of the program')
    console.table([
      { what: 'the browser with an empty page', time: `${empty.toFixed(0)} ms`, 'against it': '1.00' },
      {
        what: 'the prompt box, the service started too',
        time: `${prompt.toFixed(0)} ms`,
        'against it': (prompt / empty).toFixed(2),
      },
    ])
  } finally {
    screen.kill()
    rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 500 })
  }
}
