import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { OWN_ENGINE_BUTTON } from './coder'
import { type Computer, newComputer } from './computer'
import { ana, newGate, newTestSequence } from './kit'
import { calls, type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let computer: Computer
let page: Page
let shop: string

const files = {
  'preço.js': '// O preço.\nexport const preço = 10\n',
  'notas.txt': 'um\r\ndois\r\n',
  'leia.md': '# Loja\n',
  'site/a página.html': '<p id="p"></p><script src="fala.js"></script>',
  'site/fala.js': 'document.getElementById("p").textContent = "Olá da página"',
}
const put = (path: string, text: string) => {
  mkdirSync(dirname(join(shop, path)), { recursive: true })
  writeFileSync(join(shop, path), text)
}
const onDisk = (path: string) => readFileSync(join(shop, path), 'utf8')

const button = (name: string) => page.getByRole('button', { name, exact: true })
const tab = (name: string) => page.getByRole('tab', { name })
const viewer = () => page.locator('#codeViewer')
const editor = () => viewer().locator('.cm-content')
const leaf = (name: string) => page.locator('#codeTree').getByRole('button', { name, exact: true })
const write = async (text: string) => {
  await editor().click()
  await page.keyboard.press('Control+Home')
  await page.keyboard.type(text)
}
const save = () => page.keyboard.press('Control+s')
/** Runs a command in the project's terminal, which has to be open. */
const run = async (command: string) => {
  await page.locator('#codeTermInput').fill(command)
  await page.keyboard.press('Enter')
}

/** Opens the coding screen with our own engine. */
const openScreen = () => page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()

beforeAll(async () => {
  api = await startScriptedApi()
  computer = await newComputer({
    PORT: '0',
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  shop = join(computer.home, 'loja')
  for (const [path, text] of Object.entries(files)) put(path, text)
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ana', '-c', 'user.email=ana@exemplo.com', ...words], { cwd: shop })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'Início')
  computer.picks(shop)
  const desktop = await computer.start()
  page = desktop.page
  await desktop.signUp(ana)
  await openScreen()
  await page.getByTitle('Escolher pasta').click()
  await page.getByText('Tudo pronto em').waitFor()
})

test('files that an agent changes are opened and shown as a diff', async () => {
  const answers = [
    calls(['edit_file', { filePath: 'preço.js', oldText: '10', newText: '12' }]),
    calls(['write_file', { filePath: './site/novo.css', content: 'p {}\n' }]),
    says('O preço subiu.'),
  ]
  api.answer = asked => answers.shift()?.(asked)
  await page.locator('#codePrompt').fill('Aumente o preço')
  await page.keyboard.press('Enter')
  await button('Permitir uma vez').click()
  await viewer().getByText('alterado pelo agente').waitFor()
  await editor().getByText('preço = 12').waitFor()
  await button('Permitir uma vez').last().click()
  await page.locator('.said', { hasText: 'O preço subiu.' }).waitFor()

  await tab('Alterações 2').click()
  await viewer().getByRole('button', { name: 'preço.js' }).click()
  await expect.poll(() => viewer().locator('.cm-line.deleted').allInnerTexts()).toEqual(['export const preço = 10'])
  expect(await viewer().locator('.cm-line.added').allInnerTexts()).toEqual(['export const preço = 12'])
  put('preço.js', files['preço.js'].replace('10', '13'))
  await button('Recarregar').click()
  await expect.poll(() => viewer().locator('.cm-line.added').allInnerTexts()).toEqual(['export const preço = 13'])

  await tab('Resumo').click()
  const steps = viewer().locator('.item.feito')
  expect(await steps.allInnerTexts()).toEqual([
    expect.stringMatching(/Editando\s+preço\.js/),
    expect.stringMatching(/Escrevendo\s+site\/novo\.css/),
  ])
  await steps.last().click()
  await editor().getByText('p {}').waitFor()
  expect(await tab('novo.css').count()).toBe(1)

  // A reload closes the tabs of saved files, and so removes their marks in the tree.
  await leaf('leia.md').click()
  await tab('leia.md').waitFor()
  await page.reload()
  await leaf('leia.md').waitFor()
  expect(await leaf('leia.md').getAttribute('aria-current')).toBe('false')
})

test('saving a file never overwrites a change that somebody else has made meanwhile', async () => {
  await leaf('notas.txt').click()
  await write('a')
  await viewer().getByText('● alterado').waitFor()
  await save()
  await viewer().getByText('salvo', { exact: true }).waitFor()
  expect(onDisk('notas.txt')).toBe('aum\r\ndois\r\n')

  await write('b')
  put('notas.txt', 'de outra pessoa')
  await save()
  await page.getByText('O arquivo mudou enquanto você escrevia.').waitFor()
  expect(onDisk('notas.txt')).toBe('de outra pessoa')
  await button('Salvar por cima').click()
  await expect.poll(() => onDisk('notas.txt')).toBe('baum\r\ndois\r\n')

  await write('c')
  put('notas.txt', 'novo')
  await save()
  await button('Ver o novo').click()
  // The file changes again while the question about the unsaved text is on the screen.
  put('notas.txt', 'mais novo')
  await page.getByRole('dialog').getByRole('button', { name: 'Descartar' }).click()
  await editor().getByText('mais novo').waitFor()

  rmSync(join(shop, 'notas.txt'))
  mkdirSync(join(shop, 'notas.txt'))
  await write('c')
  await save()
  await viewer().getByText('Erro ao salvar: isto é uma pasta.').waitFor()
  await page.locator('.trouble', { hasText: 'Erro ao salvar: isto é uma pasta.' }).waitFor()
})

test('unsaved text survives other tabs, previews and a reload, and is discarded only after a question', async () => {
  await leaf('leia.md').click()
  await write('Olá **você**\n\n')
  await button('Ver renderizado').click()
  await viewer().locator('b', { hasText: 'você' }).waitFor()
  await tab('Resumo').click()
  await tab('leia.md').click()
  await editor().getByText('Olá **você**').waitFor()
  for (const leave of [button('Fechar').last(), button('Recarregar')]) {
    await leave.click()
    await page.getByText('Descartar o que você digitou em').waitFor()
    await button('Cancelar').click()
  }
  await page.reload()
  await editor().getByText('Olá **você**').waitFor()
  await button('Recarregar').click()
  await button('Descartar').click()
  await expect.poll(() => editor().innerText()).not.toContain('você')
})

test('a web page is previewed with its scripts, and served only while the preview is open', async () => {
  await page.locator('#codeTreeBusca').fill('página')
  await leaf('site/a página.html').click()
  await button('Ver renderizado').click()
  const frame = viewer().locator('iframe')
  await frame.contentFrame().getByText('Olá da página').waitFor()
  const address = (await frame.getAttribute('src'))!
  expect((await fetch(address)).status).toBe(200)
  await tab('Resumo').click()
  await expect.poll(() => fetch(address).catch(() => 'nobody')).toBe('nobody')
  await page.locator('#codeTreeBusca').fill('')
  await leaf('leia.md').waitFor()
})

test('a command runs in the project’s folder, can be stopped, and stays in the history', async () => {
  await button('Terminal desta pasta').click()
  const output = page.locator('#codeTermSaida')
  await run('cat preço.js; git checkout -q .')
  await output.getByText('[concluído]').waitFor()
  expect(await output.innerText()).toContain('preço = 13')
  // The open file shows the change.
  await leaf('preço.js').click()
  await editor().getByText('preço = 10').waitFor()

  await run('echo começo; sleep 60')
  await output.getByText('começo', { exact: true }).waitFor()
  await button('Parar').click()
  await output.getByText('[interrompido]').waitFor()
  await page.locator('#codeTermInput').press('ArrowUp')
  await page.locator('#codeTermInput').press('ArrowUp')
  expect(await page.locator('#codeTermInput').inputValue()).toBe('cat preço.js; git checkout -q .')
  // A command that is entered while another runs waits for its end.
  await run('until [ -e pronto ]; do sleep 0.1; done; echo antes')
  await button('Parar').waitFor()
  await run('rm pronto; echo depois')
  put('pronto', '')
  await output.getByText('depois', { exact: true }).waitFor()
  expect(await output.innerText()).toMatch(/\santes\s+\[concluído\]\s+\$ rm pronto; echo depois\s+depois\s/)
  await run('sleep 60 & echo no ar')
  await output.getByText('O que ficou rodando em segundo plano foi encerrado').waitFor()

  // Each project has its own output.
  const school = join(computer.home, 'escola')
  mkdirSync(school)
  computer.picks(school)
  await page.getByTitle('Escolher pasta').click()
  await page.getByText('Tudo pronto em').waitFor()
  expect(await output.innerText()).toBe('')
  await page.locator('#codeRecentes').getByRole('button', { name: 'loja' }).first().click()
  await output.getByText('[interrompido]').waitFor()
})

test('Ctrl+C copies selected text or else stops the command, and a reload keeps the terminal’s output', async () => {
  const output = page.locator('#codeTermSaida')
  const stopped = output.getByText('[interrompido]')
  await button('Limpar saída').click()
  await run('echo aqui; sleep 60')
  await output.getByText('aqui', { exact: true }).dblclick()
  await page.keyboard.press('Control+c')
  await page.reload()
  await output.getByText('aqui', { exact: true }).waitFor()
  expect(await output.innerText()).toMatch(/^\$ echo aqui; sleep 60\s+aqui\s*$/)
  await button('Parar').waitFor()
  await page.locator('#codeTermInput').click()
  await page.keyboard.press('Control+c')
  await stopped.waitFor()

  // Waiting commands also run while the page is reloading.
  await run('until [ -e um ]; do sleep 0.1; done; touch fim')
  await run('until [ -e dois ]; do sleep 0.1; done; echo segundo')
  await run('echo terceiro')
  await page.locator('#codeTermInput').fill('rm um dois fim')
  const scripts = newGate()
  await page.route('**/*.js', route => scripts.opened.then(() => route.continue()))
  const reloaded = page.reload()
  await page.waitForRequest('**/*.js')
  put('um', '')
  await expect.poll(() => existsSync(join(shop, 'fim'))).toBe(true)
  scripts.open()
  await reloaded
  await output.getByText('$ until [ -e dois ]').waitFor()
  expect(await page.locator('#codeTermInput').inputValue()).toBe('rm um dois fim')
  await page.reload()
  await page.getByPlaceholder('1 na fila').waitFor()
  put('dois', '')
  await output.getByText('terceiro', { exact: true }).waitFor()
  expect(await output.innerText()).toMatch(/\ssegundo\s+\[concluído\]\s+\$ echo terceiro\s+terceiro\s/)
  await page.locator('#codeTermInput').press('Enter')

  // A long output is scrolled to its end.
  const showsEnd = () =>
    output.evaluate(({ scrollHeight, scrollTop, clientHeight }) => [
      scrollTop > 0,
      scrollHeight - scrollTop - clientHeight < 2,
    ])
  await run('seq 500')
  await expect.poll(showsEnd).toEqual([true, true])
  await page.reload()
  await expect.poll(showsEnd).toEqual([true, true])
})

test('changes by other programs appear when the window gets the focus again', async () => {
  await leaf('leia.md').click()
  await editor().getByText('# Loja').waitFor()
  const returnToWindow = () => page.evaluate(() => dispatchEvent(new Event('focus')))
  put('de fora.txt', 'x')
  put('leia.md', '# De fora\n')
  await returnToWindow()
  await leaf('de fora.txt').waitFor()
  await editor().getByText('# De fora').waitFor()
  await tab('Alterações').click()
  await viewer().getByTitle('leia.md — modificado').waitFor()
  put('leia.md', files['leia.md'])
  await returnToWindow()
  await viewer().getByTitle('leia.md — modificado').waitFor({ state: 'detached' })

  // If a deleted file is created again, undoing brings back the old text, which is nowhere else.
  await leaf('leia.md').click()
  rmSync(join(shop, 'leia.md'))
  await returnToWindow()
  await viewer().getByText('Este arquivo não existe mais na pasta.').waitFor()
  put('leia.md', 'De outra pessoa')
  await returnToWindow()
  await editor().getByText('De outra pessoa').click()
  await page.keyboard.press('Control+z')
  await editor().getByText('# Loja').waitFor()
  await save()
  await expect.poll(() => onDisk('leia.md')).toBe(files['leia.md'])
})

test('an open file tells when it was changed or deleted on disk, and a deleted one is written again only on request', async () => {
  await leaf('leia.md').click()
  // A single undo removes the letter.
  await write('x')
  const changed = page.getByText('O arquivo mudou enquanto você escrevia.')
  await run('echo PROVISORIO >leia.md')
  await changed.waitFor()
  await run('git checkout -q leia.md')
  await changed.waitFor({ state: 'detached' })
  await editor().click()
  await page.keyboard.press('Control+z')
  await viewer().getByText('● alterado').waitFor({ state: 'detached' })
  expect(await editor().innerText()).toMatch(/^# Loja\s*$/)

  await run('rm leia.md')
  await page.getByText('Este arquivo não existe mais na pasta.').waitFor()
  await write('x')
  await save()
  await button('Salvar').waitFor({ state: 'detached' })
  expect(existsSync(join(shop, 'leia.md'))).toBe(false)
  // What somebody has written there since isn't overwritten unasked, and doesn't replace the text either.
  put('leia.md', 'De outra pessoa')
  await button('Salvar de novo').click()
  await changed.waitFor()
  expect(onDisk('leia.md')).toBe('De outra pessoa')
  await editor().click()
  await page.keyboard.press('Control+z')
  put('leia.md', 'De mais alguém')
  await button('Salvar por cima').click()
  await expect.poll(() => onDisk('leia.md')).toBe('# Loja\n')
  await run('rm leia.md')
  await button('Salvar de novo').click()
  await expect.poll(() => existsSync(join(shop, 'leia.md')) && onDisk('leia.md')).toBe('# Loja\n')

  await page.locator('#codeTreeBusca').fill('página')
  await leaf('site/a página.html').click()
  await button('Ver renderizado').click()
  const shown = viewer().locator('iframe').contentFrame()
  await shown.getByText('Olá da página').waitFor()
  await run("echo '<p>Outra página' >'site/a página.html'")
  await shown.getByText('Outra página').waitFor()
  await run("echo '<script src=fala.js></script>' >'site/a página.html'; echo 'document.write(`Um`)' >site/fala.js")
  await shown.getByText('Um', { exact: true }).waitFor()
  await run("echo 'document.write(`Dois`)' >site/fala.js")
  await shown.getByText('Dois', { exact: true }).waitFor()
})

test('a read-only file is never written, even after it was deleted and created again', async () => {
  await run("printf 'a\\347\\343o' >latim.txt")
  await page.locator('#codeTreeBusca').fill('latim')
  await leaf('latim.txt').click()
  const notice = viewer().getByText('Só para ler: este texto não está em UTF-8')
  await notice.waitFor()
  await run('rm latim.txt')
  await viewer().getByText('Este arquivo não existe mais na pasta.').waitFor()
  const latin = Buffer.from('ação', 'latin1')
  writeFileSync(join(shop, 'latim.txt'), latin)
  await editor().click()
  await save()
  await button('Recarregar').click()
  await notice.waitFor()
  expect(readFileSync(join(shop, 'latim.txt'))).toEqual(latin)
})

test('the tab of the summary stays visible when many files are open', async () => {
  for (const name of ['fala.js', 'novo.css', 'a página.html']) {
    await page.locator('#codeTreeBusca').fill(name)
    await leaf(`site/${name}`).click()
  }
  const tabRow = viewer().locator('.opened')
  const scrolledBy = () => tabRow.evaluate(row => row.scrollLeft)
  await expect.poll(scrolledBy).toBeGreaterThan(0)
  const [summary, files] = [await tab('Resumo').boundingBox(), await tabRow.boundingBox()]
  expect(summary!.x + summary!.width).toBeLessThanOrEqual(files!.x)
  await tabRow.hover()
  await page.mouse.wheel(0, -5000)
  await expect.poll(scrolledBy).toBe(0)

  // Reopening the screen scrolls to the tab that was open.
  await page.getByRole('banner').getByRole('button', { name: 'Fechar' }).click()
  await openScreen()
  await expect.poll(scrolledBy).toBeGreaterThan(0)
})
