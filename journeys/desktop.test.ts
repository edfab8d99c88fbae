import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { type Computer, type Desktop, newComputer } from './computer'
import { conversation, newThread, send, waitForReply } from './conversation'
import { ana, atTheEnd, newDevice, newTestSequence, signIn, startVelmora, temporaryFolder } from './kit'
import { calls, type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

/** The running processes whose command line contains these words. */
const runningWith = (words: string) => `${spawnSync('pgrep', ['-af', words]).stdout}`
/** A command that no other process on this machine runs. */
const NAP = `sleep 7531.${process.pid}`

let api: ScriptedApi
let computer: Computer
let desktop: Desktop
let page: Page
let project: string

const MANIFEST = { version: '1.9.0', url: 'https://exemplo.com/velmora-1.9.0' }
let manifestReads = 0

beforeAll(async () => {
  api = await startScriptedApi()
  const releases = createServer((_, answer) => {
    manifestReads++
    answer.end(JSON.stringify(MANIFEST))
  }).listen(0, '127.0.0.1')
  atTheEnd(() => releases.close())
  await once(releases, 'listening')
  computer = await newComputer({
    PORT: '0',
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
    VELMORA_RELEASES: `http://127.0.0.1:${(releases.address() as AddressInfo).port}/latest.json`,
  })
  project = join(computer.home, 'Área de trabalho/site')
  mkdirSync(join(project, 'textos'), { recursive: true })
  writeFileSync(join(project, 'textos/início.md'), 'Bem-vindos à padaria da Lúcia')
  desktop = await computer.start()
  page = desktop.page
  await desktop.signUp(ana)
})

const scriptAnswers = (...answers: string[]) => {
  api.answer = asked => (asked.body.stream ? says(answers.shift() ?? 'Pronto.')(asked) : says('Resumo.')(asked))
}
const latestRequest = () => api.requests.filter(({ body }) => body.stream).at(-1)!

/** Applies the latest code of the conversation to a file. */
const applyTo = async (path: string) => {
  await conversation(page).getByRole('button', { name: 'Aplicar' }).last().click()
  await page.getByLabel('Caminho do arquivo para salvar (relativo à pasta ou absoluto):').last().fill(path)
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
}

test('a linked folder is shown, read by the model, also when it is asked again, and written to', async () => {
  await newThread(page, 'Site da padaria')
  // Some systems return folders with a "/" at the end.
  computer.picks(`${project}/`)
  await page.getByRole('button', { name: 'Adicionar pasta' }).click()
  const panel = page.locator('#workspacePanelContent')
  await panel.getByText('início.md').waitFor()
  await conversation(page).getByText('2 arquivos/pastas encontrados').waitFor()
  expect(await page.locator('#chatFolderBar').textContent()).toContain(project)

  api.answer = asked => asked.refuse(500, { error: { message: 'Sem fôlego' } })
  await panel.getByLabel('Selecionar para o prompt: textos').check()
  await panel.getByRole('button', { name: 'Enviar ao prompt' }).click()
  await send(page, 'De quem é este site?')
  const retry = page.getByRole('button', { name: 'Tentar novamente' })
  await retry.waitFor()
  scriptAnswers('Vou ver.\n[READ:textos\\início.md]', 'É a padaria da Lúcia:\n\n```md\n# Padaria da Lúcia\n```')
  await retry.click()
  await conversation(page).getByText('É a padaria da Lúcia').waitFor()
  await waitForReply(page)
  const sentTexts = latestRequest().body.messages.map(({ content }) => content)
  expect(sentTexts).toContainEqual(expect.stringContaining('📄 textos/início.md'))
  expect(sentTexts).toContainEqual(
    expect.stringMatching(/= pasta ".+site\/textos"\n\n\[caminho: .+\]\n\nDe quem é este site\?$/),
  )
  expect(sentTexts).toContainEqual(expect.stringContaining('```md\nBem-vindos à padaria da Lúcia\n```'))

  // A new answer can be undone as a whole.
  const shown = await conversation(page).innerText()
  scriptAnswers('Vou ver de novo.\n[READ:textos\\início.md]', 'Uma sobra.')
  await conversation(page).getByRole('button', { name: 'Nova resposta' }).last().click()
  await conversation(page).getByText('Vou ver de novo.').waitFor()
  await waitForReply(page)
  await conversation(page).getByRole('button', { name: 'Desfazer' }).click()
  await expect.poll(() => conversation(page).innerText()).toBe(shown)

  await applyTo(' ')
  await page.getByText('Preencha este campo.').waitFor()
  await page.keyboard.type('textos/título.md')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await conversation(page).getByText('Alterações salvas em textos/título.md').waitFor()
  await panel.getByText('título.md').waitFor()
  expect(readFileSync(join(project, 'textos/título.md'), 'utf8')).toBe('# Padaria da Lúcia\n')

  // Earlier versions didn't store the list of linked folders.
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (/linked-folders/.test(key)) localStorage.removeItem(key)
  })
  await page.reload()
  await panel.getByText('título.md').waitFor()
})

test('code from a reply replaces a file only if the model has read its present version, and the change is shown first', async () => {
  const path = join(project, 'preço[1].js')
  const dialog = page.getByRole('dialog')
  writeFileSync(path, 'const base = 10\r\nconst taxa = 2\r\n')
  scriptAnswers('[READ:preço[1].js]', '```js\nconst base = 10\nconst taxa = 3\n```')
  await send(page, 'Aumente a taxa')
  await conversation(page).getByText('const taxa = 3').waitFor()
  await waitForReply(page)
  await applyTo('preço[1].js')
  expect(await dialog.locator('.deleted, .added').allInnerTexts()).toEqual(['-const taxa = 2', '+const taxa = 3'])
  await dialog.getByRole('button', { name: 'Salvar' }).click()
  await conversation(page).getByText('Alterações salvas em preço[1].js').waitFor()
  expect(readFileSync(path, 'utf8')).toBe('const base = 10\r\nconst taxa = 3\r\n')

  writeFileSync(path, 'const base = 15\r\nconst taxa = 3\r\n')
  await applyTo('preço[1].js')
  await dialog.getByText('este arquivo mudou, e a IA não sabe').waitFor()
  await dialog.getByRole('button', { name: 'OK' }).click()

  const long = 'const outra = 1\n'.repeat(5000)
  writeFileSync(path, long)
  scriptAnswers('[READ:preço[1].js]', '```js\nconst outra = 2\n```')
  await send(page, 'E agora?')
  await conversation(page).getByText('A IA só leu o começo de preço[1].js').waitFor()
  await conversation(page).getByText('const outra = 2').waitFor()
  await waitForReply(page)
  await applyTo('preço[1].js')
  await dialog.getByText('o resto se perderia').waitFor()
  await dialog.getByRole('button', { name: 'OK' }).click()
  expect(readFileSync(path, 'utf8')).toBe(long)
  rmSync(path)
})

test('a second click on the button replaces a folder dialog that was lost behind the window', async () => {
  const picked = join(computer.home, 'picked')
  rmSync(picked)
  // A pipe without a writer: the dialog never returns, as if it were hidden behind the window.
  execFileSync('mkfifo', [picked])
  const link = page.getByRole('button', { name: 'Trocar pasta' })
  await link.click()
  await expect.poll(() => runningWith(`cat ${picked}`)).not.toBe('')
  rmSync(picked)
  computer.picks(project)
  await link.click()
  const notices = conversation(page).getByText('Pasta vinculada: site')
  await expect.poll(() => notices.count()).toBe(2)
  expect(runningWith(`cat ${picked}`)).toBe('')
})

test('a thread can’t read another picked folder, and writes there only after confirmation', async () => {
  const other = join(computer.home, 'outra')
  const secret = join(other, 'segredo.txt')
  const link = join(project, 'elo')
  mkdirSync(other)
  writeFileSync(secret, 'A senha é pão')
  symlinkSync(other, link)
  computer.picks(other)
  await page.evaluate(() => window.workspace!.selectFolder())
  scriptAnswers('Vou ver.\n[READ:elo/segredo.txt]')
  await send(page, 'Qual é a senha?')
  await conversation(page).getByText('Erro ao ler elo/segredo.txt: isto fica fora da pasta vinculada.').waitFor()
  await waitForReply(page)

  await applyTo(secret)
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await desktop.answer(secret, 'Não salvar')
  await page.getByRole('button', { name: 'OK' }).click()
  expect(readFileSync(secret, 'utf8')).toBe('A senha é pão')
  rmSync(link)
})

test('writing outside the linked folder asks for confirmation in a separate window', async () => {
  const notes = join(computer.home, 'notas.txt')
  const write = () => page.evaluate(path => window.workspace!.writeFile(path, 'Comprar pão'), notes)
  const refused = write()
  await desktop.answer(notes, 'Não salvar')
  expect(await refused).toEqual({ success: false, error: 'você não permitiu salvar neste lugar.' })
  expect(existsSync(notes)).toBe(false)
  const allowed = write()
  await desktop.answer(notes, 'Salvar')
  expect(await allowed).toMatchObject({ success: true })
  expect(readFileSync(notes, 'utf8')).toBe('Comprar pão')
})

test('a folder can be chosen where the system has no dialog for it', async () => {
  mkdirSync(join(computer.home, 'Receitas/Bolos'), { recursive: true })
  computer.picks(null)
  const pick = () => page.evaluate(() => window.velmoraCode!.pickFolder())
  const first = pick()
  const lost = await desktop.questionWindow()
  const picked = pick()
  expect(await first).toBe(null)
  await expect.poll(() => lost.isClosed()).toBe(true)
  const box = await desktop.questionWindow()
  await box.getByRole('button', { name: 'Receitas' }).click()
  await box.getByRole('button', { name: 'Bolos' }).click()
  await desktop.answer(join(computer.home, 'Receitas/Bolos'), 'Escolher esta pasta')
  expect(await picked).toBe(join(computer.home, 'Receitas/Bolos'))
})

test('stopping a command ends its child processes, and a folder inside a repository shows its changes', async () => {
  execFileSync('git', ['init', '-q', join(project, '..')])
  expect(await page.evaluate(folder => window.velmoraCode!.gitStatus(folder), project)).toEqual({
    ok: true,
    arquivos: [
      { p: 'textos/início.md', s: 'A', a: 1, d: 0 },
      { p: 'textos/título.md', s: 'A', a: 2, d: 0 },
    ],
  })
  const end = await page.evaluate(
    async ([folder, nap]) => {
      const { termRun, termStop, onTermData, onTermEnd } = window.velmoraCode!
      const ended = new Promise(done => onTermEnd(({ codigo }) => done(codigo)))
      const began = new Promise(done => onTermData(({ texto }) => done(texto)))
      await termRun(`${nap} & echo começou; ${nap}`, folder)
      const output = await began
      await termStop()
      return [output, await ended]
    },
    [project, NAP],
  )
  expect(end).toEqual(['começou\n', -2])
  expect(runningWith(NAP)).toBe('')
})

test('only the program’s own page can call the desktop’s functions', async () => {
  const trace = join(computer.home, 'entrou')
  const call = JSON.stringify({ id: 1, name: 'velmoraCode.termRun', given: [`touch '${trace}'`, project] })
  writeFileSync(
    join(project, 'página.html'),
    '<h1>Padaria</h1><a href="https://exemplo.com/pão" target="_blank">Pão</a>',
  )

  // Frames with a project's preview and with an empty document of the page's own origin can't call the desktop.
  await page.evaluate(async folder => {
    const { base } = await window.velmoraCode!.previewStart(folder)
    for (const src of [`${base}/p%C3%A1gina.html`, 'about:blank']) {
      document.body.append(Object.assign(document.createElement('iframe'), { src, className: 'attempt' }))
    }
  }, project)
  const preview = page.frameLocator('.attempt').first()
  await preview.getByText('Padaria').waitFor()
  type Bridged = Window & { velmoraShell?: (text: string) => void; velmoraCode?: unknown }
  const callFrom = (element: Element, call: string) => {
    const { velmoraShell, velmoraCode } = element.ownerDocument.defaultView as Bridged
    velmoraShell?.(call)
    return typeof velmoraCode
  }
  expect(await preview.locator('h1').evaluate(callFrom, call)).toBe('undefined')
  expect(await page.frameLocator('.attempt').last().locator('body').evaluate(callFrom, call)).toBe('undefined')
  const reachUp = (element: Element) => {
    try {
      return typeof (element.ownerDocument.defaultView!.parent as Bridged).velmoraCode
    } catch (error) {
      return (error as Error).name
    }
  }
  expect(await preview.locator('h1').evaluate(reachUp)).toBe('SecurityError')
  expect(await preview.locator('h1').evaluate(() => Notification.requestPermission())).not.toBe('granted')
  await preview.getByText('Pão').click()
  await expect.poll(desktop.openedUrls).toEqual(['https://exemplo.com/p%C3%A3o'])

  // Neither can windows that a script opens, or other pages that replace the program's own.
  await page.evaluate(() => {
    Object.assign(window, { mark: 1 })
    const { open } = document.querySelector<HTMLIFrameElement>('.attempt:last-of-type')!.contentWindow!
    open.call(window, '/')
    open.call(window, 'about:blank')
  })
  for (const address of ['https://exemplo.com/outra', 'data:text/html,x', '/preview.html', 'file:///etc/passwd']) {
    await page.evaluate(to => void (location.href = to), address)
  }
  await expect.poll(desktop.openedUrls).toContain('https://exemplo.com/outra')
  await expect.poll(() => page.context().pages().length).toBe(1)
  expect(await page.evaluate(() => [(window as unknown as { mark: number }).mark, location.pathname])).toEqual([1, '/'])
  expect(existsSync(trace)).toBe(false)
})

test('an agent searches, asks and writes in a project, and ends at sign-out', async () => {
  api.answer = ({ body, ...asked }) => {
    const steps = [
      calls(['search_files', { pattern: 'bem-vindos' }]),
      calls(['write_file', { filePath: 'agente.txt', content: 'Achei.' }]),
      calls(['run_command', { command: NAP }]),
    ]
    return steps[body.messages.filter(({ role }) => role === 'tool').length]({ body, ...asked })
  }
  await page.evaluate(
    async ({ cwd, localUrl }) => {
      const code = window.velmoraCode!
      const provedor = { id: 'local', label: 'Servidor local', models: ['modelo-a'] }
      await code.start({ motor: 'harness', localUrl, provedor, cwd })
      code.onEvent(({ type, data }) => {
        if (type !== 'session.next.permission.asked') return
        void code.request('POST', `/api/session/${data.sessionID}/permission/${data.id}/reply`, { reply: 'once' })
      })
      await code.subscribe()
      const { id } = (await code.request('POST', '/api/session', { location: { directory: cwd } })) as { id: string }
      await code.request('POST', `/api/session/${id}/prompt`, { prompt: { text: 'Ache e anote' } })
    },
    { cwd: project, localUrl: api.url },
  )
  await expect.poll(() => runningWith(NAP)).toContain('sleep')
  expect(latestRequest().body.messages[3].content).toBe('textos/início.md:1: Bem-vindos à padaria da Lúcia')
  expect(readFileSync(join(project, 'agente.txt'), 'utf8')).toBe('Achei.')
  await page.evaluate(() => window.velmoraDesktop!.setAccount(null))
  await expect.poll(() => runningWith(NAP)).toBe('')
  expect(await page.evaluate(() => window.velmoraCode!.status())).toMatchObject({ ativo: false, motor: 'harness' })
})

test('a newer version is announced until dismissed, and quitting leaves no process running', async () => {
  const banner = page.locator('#desktopUpdateBar')
  await banner.getByText('Versão 1.9.0').waitFor()
  await banner.getByRole('button', { name: 'Fechar' }).click()
  const second = computer.run()
  expect(await second.ended).toBe(0)
  expect(second.output()).toContain('Velmora runs already')
  await page.evaluate(([folder, nap]) => window.velmoraCode!.termRun(nap, folder), [project, NAP])
  await desktop.quit()
  expect(runningWith(NAP)).toBe('')
  // The browser's crash handler ends a moment later.
  await expect.poll(() => runningWith(computer.home)).toBe('')

  manifestReads = 0
  desktop = await computer.start()
  await desktop.page.getByRole('button', { name: /^Abrir: Site da padaria/ }).waitFor()
  await expect.poll(() => manifestReads).toBe(1)
  // The page's own check for updates has ended before this one does.
  await desktop.page.evaluate(() => window.velmoraDesktop!.checkUpdate!())
  expect(await desktop.page.locator('#desktopUpdateBar').count()).toBe(0)
})

/** The process id of the service that the program has started. */
const findServicePid = () =>
  Number(`${spawnSync('pgrep', ['-P', `${desktop.process.pid}`, '-f', 'service/main.js']).stdout}`)

test('a reply is completed although the service was killed in the middle of it', async () => {
  page = desktop.page
  api.answer = asked => (asked.body.stream ? asked.say('Era uma vez ') : says('Resumo.')(asked))
  await newThread(page, 'Contos')
  await send(page, 'Conte uma história')
  await conversation(page).getByText('Era uma vez').waitFor()
  scriptAnswers('Era uma vez um gato.')
  process.kill(findServicePid(), 'SIGKILL')
  await conversation(page).getByText('Era uma vez um gato.').waitFor()
  await waitForReply(page)
  expect(await conversation(page).innerText()).not.toContain('Erro')
})

test('when the program is killed, its child processes end too', async () => {
  await page.evaluate(([folder, nap]) => window.velmoraCode!.termRun(nap, folder), [project, NAP])
  await expect.poll(() => runningWith(NAP)).toContain('sleep')
  const servicePid = findServicePid()
  desktop.process.kill('SIGKILL')
  await expect.poll(() => runningWith(NAP) + runningWith(computer.home)).toBe('')
  await expect.poll(() => existsSync(`/proc/${servicePid}`)).toBe(false)
  desktop = await computer.start()
  await desktop.page.getByRole('button', { name: /^Abrir: Contos/ }).waitFor()
})

test('the program works with a remote service, and shows stored threads when that is down', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const remote = await newComputer({ VELMORA_SERVICE: `${service.url}/` })
  const first = await remote.start()
  await first.signUp(ana, service.invite)
  await newThread(first.page, 'De longe')
  await send(first.page, 'Oi')
  await waitForReply(first.page)
  const browser = await (await newDevice()).newPage()
  await signIn(browser, service.url, ana)
  await browser.getByLabel('De longe', { exact: true }).waitFor()

  await first.quit()
  await service.stop()
  const offline = await remote.start()
  await offline.page.getByLabel('De longe', { exact: true }).waitFor()
})

test('the program finds a browser that works, also one that can’t write into hidden folders', async () => {
  const names = 'chromium chromium-browser google-chrome google-chrome-stable microsoft-edge brave-browser vivaldi'
  const broken = Object.fromEntries(names.split(' ').map(name => [name, 'exit 1']))
  const closed = 'case "$*" in *"$HOME"/.config/*) exit 21; esac'
  const picky = await newComputer(
    { PORT: '0', XDG_CONFIG_HOME: '' },
    { ...broken, 'google-chrome': `${closed}; exec browser "$@"` },
  )
  const first = await picky.start()
  await first.signUp(ana)
  await newThread(first.page, 'Fica aqui', 'Modo Cofre')
  await first.quit()
  const second = await picky.start()
  await second.page.getByRole('button', { name: /^Abrir: Fica aqui/ }).waitFor()

  const withoutBrowser = await newComputer({ PORT: '0' }, broken)
  const { ended, output } = withoutBrowser.run()
  expect(await ended).toBe(1)
  expect(output()).toMatch(/Tried: \S+\/chromium, .+\/vivaldi\./)
})

test('a failed start prints the reason in one line', async () => {
  for (const [address, problem] of [
    ['http://127.0.0.1:2', 'No Velmora service answers at http://127.0.0.1:2 (ECONNREFUSED).'],
    ['velmora', 'VELMORA_SERVICE takes a web address. It is "velmora".'],
  ]) {
    const { ended, output } = (await newComputer({ VELMORA_SERVICE: address })).run()
    expect(await ended).toBe(1)
    expect(output()).toBe(`Velmora can't start. ${problem}\n`)
  }
})
