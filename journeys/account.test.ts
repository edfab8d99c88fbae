import { cpSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { conversation, isStored, newThread, send } from './conversation'
import {
  ana,
  bruno,
  makeAccount,
  newDevice,
  newGate,
  nextFrame,
  register,
  signIn,
  signInNewAccount,
  signOut,
  signUp,
  skipQuestions,
  startVelmora,
  submitSignUp,
  temporaryFolder,
} from './kit'

test('the first administrator signs up with the printed code, another person sees none of their data, and a restart keeps everything', async () => {
  const VELMORA_DATA = temporaryFolder()
  const first = await startVelmora({ VELMORA_DATA })
  const device = await newDevice()
  const page = await device.newPage()
  await signUp(page, first.url, ana, first.invite)
  await page.getByTitle('Ana Prado').waitFor()

  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Aparência' }).click()
  await page.getByRole('button', { name: 'Oceano' }).click()
  await page.getByRole('button', { name: 'Fechar' }).click()
  await page.getByTitle('Alternar claro/escuro').click()
  // The theme is applied before the program has loaded, so that nothing flashes.
  await page.route('**/assets/*.js', route => route.abort())
  await page.reload()
  expect(await page.evaluate(() => document.documentElement.className)).toBe('themed theme-oceano dark dark-mode')
  await page.unroute('**/assets/*.js')
  await page.reload()
  await page.getByTitle('Ana Prado').waitFor()

  await page.getByRole('button', { name: 'Nova thread' }).first().click()
  await page.getByRole('button', { name: /^Sincronizada/ }).click()
  const title = page.getByLabel('Título da thread')
  await title.fill('Segredo da Ana')
  await title.press('Tab')
  await page.getByRole('button', { name: 'Voltar' }).first().click()
  await page.getByRole('article', { name: 'Segredo da Ana' }).waitFor()

  await signOut(page)
  await signUp(page, first.url, bruno, first.invite)
  await page.getByTitle('Bruno Melo').waitFor()
  await expect.poll(() => page.getByRole('article', { name: 'Segredo da Ana' }).count()).toBe(0)

  await first.stop('SIGKILL')
  const second = await startVelmora({ VELMORA_DATA, PORT: new URL(first.url).port })
  expect(second.invite).toBe('')
  await page.reload()
  await page.getByTitle('Bruno Melo').waitFor()
  await signOut(page)
  await signIn(page, second.url, ana)
  await page.getByRole('article', { name: 'Segredo da Ana' }).waitFor()

  // The thread syncs to Ana's other device. Only the first account administers the platform.
  const other = await (await newDevice()).newPage()
  await signIn(other, second.url, ana)
  await other.getByRole('article', { name: 'Segredo da Ana' }).waitFor()
  const { rows } = await roles(VELMORA_DATA)
  expect(rows.map(row => row.role).sort()).toEqual(['domestic', 'superadmin'])
})

const roles = async (folder: string) => {
  const { openStore } = await import('../service/store')
  const store = await openStore(folder)
  const answer = await store.execute('select role from members')
  store.close()
  return answer
}

test('people stay signed in when the service gets a new signing key', async () => {
  const VELMORA_DATA = temporaryFolder()
  const first = await startVelmora({ VELMORA_DATA })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, first.url, ana, first.invite)
  await newThread(page, 'Chave nova')
  await first.stop()
  rmSync(join(VELMORA_DATA, 'secrets/identity-key.pem'), { force: true })
  await startVelmora({ VELMORA_DATA, PORT: new URL(first.url).port })
  await send(page, 'Olá')
  await conversation(page).getByText('modelo de demonstração').waitFor()
})

test('after a backup is restored, people who joined later sign up again and keep the threads of their device', async () => {
  const [VELMORA_DATA, backup] = [temporaryFolder(), temporaryFolder()]
  const first = await startVelmora({ VELMORA_DATA })
  const { port: PORT } = new URL(first.url)
  await makeAccount(first.url, ana, first.invite)
  await first.stop()
  cpSync(VELMORA_DATA, backup, { recursive: true })
  const second = await startVelmora({ VELMORA_DATA, PORT })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, second.url, bruno, first.invite)
  await newThread(page, 'Minha viagem')
  await expect.poll(() => isStored(page, 'Minha viagem')).toBe(true)
  await second.stop()
  await startVelmora({ VELMORA_DATA: backup, PORT })
  await page.reload()
  await submitSignUp(page, { ...bruno, password: 'uma senha nova 3' }, first.invite)
  await page.getByRole('article', { name: 'Minha viagem', exact: true }).waitFor()
})

test('a failed sign-in or sign-up shows the reason in the form and keeps the fields', async () => {
  const VELMORA_DATA = temporaryFolder()
  const velmora = await startVelmora({ VELMORA_DATA })
  const page = await (await newDevice()).newPage()
  const showsError = (text: string) => page.getByRole('alert').getByText(text, { exact: true }).waitFor()

  await page.goto(velmora.url)
  await page.getByRole('button', { name: 'Entrar' }).click()
  await showsError('Preencha todos os campos.')
  await page.getByLabel('E-mail').fill('ana')
  await page.getByLabel('Senha', { exact: true }).fill('errada errada')
  await page.getByRole('button', { name: 'Entrar' }).click()
  await showsError('E-mail inválido.')
  await page.getByLabel('E-mail').fill(ana.email)
  await page.getByRole('button', { name: 'Entrar' }).click()
  await showsError('E-mail ou senha incorretos.')
  // For example when the identity service's disk is full.
  const broken = { status: 500, body: 'The identity service failed' }
  await page.route(/:signInWithPassword/, route => route.fulfill(broken), { times: 1 })
  await page.getByRole('button', { name: 'Entrar' }).click()
  await showsError('O serviço falhou. Tente de novo em instantes.')

  await submitSignUp(page, { ...ana, password: 'curta' }, velmora.invite)
  await showsError('Senha deve ter mínimo 8 caracteres.')
  await page.getByLabel('Senha', { exact: true }).fill(ana.password)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await showsError('As senhas não coincidem.')
  await page.getByLabel('Confirmar senha').fill(ana.password)
  await page.getByLabel('Código de convite').fill('CODIGO-DE-NINGUEM')
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await showsError('Código de convite inválido. Peça um convite ao administrador.')
  await page.getByLabel('Código de convite').fill(` ${velmora.invite.toLowerCase()} `)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await skipQuestions(page)

  await signOut(page)
  await submitSignUp(page, ana, velmora.invite)
  await showsError('Este e-mail já está cadastrado.')
})

test('without hosted services an account lives on the device, and a six-digit code confirms the sign-up', async () => {
  const velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    VELMORA_ACCOUNTS: 'device',
    LOCAL_INVITES: 'CASA-ABERTA, OUTRO',
    LOCAL_SALT: 'sal da casa',
  })
  const page = await (await newDevice()).newPage()
  const requests: string[] = []
  page.on('request', request => request.method() !== 'GET' && requests.push(request.url()))
  await page.goto(velmora.url)
  await submitSignUp(page, ana, 'casa-aberta')
  const code = await page.locator('.shown-code output').innerText()
  const typeCode = async (digits: string) => {
    await page.locator('[name=digit]').first().click()
    await page.keyboard.type(digits)
    await page.getByRole('button', { name: 'Verificar' }).click()
  }
  await typeCode(code === '123456' ? '654321' : '123456')
  await page.getByRole('alert').getByText('Código incorreto.').waitFor()
  // The right code is typed over the wrong one.
  await typeCode(code)
  await skipQuestions(page)
  await page.locator('.person .face').click()
  await page.getByRole('button', { name: 'Meu perfil' }).click()
  expect(await page.getByLabel('Sobre você').inputValue()).toBe('')
  await page.keyboard.press('Escape')
  await page.reload()
  await page.getByRole('button', { name: 'Pular tour' }).click()
  await signOut(page)
  await signIn(page, velmora.url, { ...ana, email: ana.email.toUpperCase() })
  expect(requests).toEqual([])

  // This edition stores tool servers only on the device, separately for each account.
  await page.route('https://notas.example/**', route => route.abort())
  const panel = page.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
  const openPanel = async () => {
    await page.getByRole('button', { name: 'Configurações' }).click()
    await page.getByRole('tab', { name: 'MCP' }).click()
    await page.getByRole('button', { name: 'Abrir painel MCP' }).click()
  }
  await openPanel()
  await panel.getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel.getByLabel('Cole a receita').fill('https://notas.example/mcp')
  await panel.getByRole('button', { name: 'Instalar' }).click()
  const server = panel.getByText('notas', { exact: true })
  await server.waitFor()
  await page.keyboard.press('Escape')
  await signOut(page)
  await submitSignUp(page, bruno, 'OUTRO')
  await typeCode(await page.locator('.shown-code output').innerText())
  await skipQuestions(page)
  await openPanel()
  await panel.getByText('Nenhum servidor MCP ainda.').waitFor()
  await page.keyboard.press('Escape')
  await signOut(page)
  await signIn(page, velmora.url, ana)
  await openPanel()
  await server.waitFor()
})

test('two windows of one account show each other’s threads, and a sign-out ends both', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const device = await newDevice()
  const left = await device.newPage()
  await signInNewAccount(left, velmora.url, ana, velmora.invite)
  const right = await device.newPage()
  await right.goto(velmora.url)
  await right.getByTitle('Ana Prado').waitFor()
  for (const [page, name] of [
    [left, 'Da esquerda'],
    [right, 'Da direita'],
  ] as const) {
    await page
      .getByRole('button', { name: /^Nova thread|^Criar minha primeira thread/ })
      .first()
      .click()
    await page.getByRole('button', { name: /^Sincronizada/ }).click()
    await page.getByLabel('Título da thread').fill(name)
    await page.getByLabel('Título da thread').press('Tab')
    await page.getByRole('button', { name: 'Voltar' }).first().click()
  }
  for (const page of [left, right]) {
    await page.getByRole('article', { name: 'Da direita' }).waitFor()
    await page.getByRole('article', { name: 'Da esquerda' }).waitFor()
  }
  await left.reload()
  await left.getByRole('article', { name: 'Da direita' }).waitFor()
  await left.getByRole('article', { name: 'Da esquerda' }).waitFor()
  await signOut(left)
  await right.getByLabel('E-mail').waitFor()
})

test('closing the window during a sign-out still signs out', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const device = await newDevice()
  const left = await device.newPage()
  let isHeld = false
  await left.routeWebSocket(/\.ws/, socket => {
    const service = socket.connectToServer()
    socket.onMessage(message => isHeld || service.send(message))
  })
  await signInNewAccount(left, velmora.url, ana, velmora.invite)
  const right = await device.newPage()
  await right.goto(velmora.url)
  await right.getByTitle('Ana Prado').waitFor()
  await newThread(left, 'Antes')
  await left.getByTitle('IA na nuvem').waitFor()
  isHeld = true
  await newThread(left, 'Depois')
  await left.locator('.person .face').click()
  await left.getByRole('button', { name: 'Sair' }).click()
  await left.getByText('Carregando…').waitFor()
  await left.close({ runBeforeUnload: true })
  await right.getByLabel('E-mail').waitFor()
  // A room's link would sign in anybody whose session still exists.
  await right.goto(`${velmora.url}/?coop=ABCD2345`)
  await right.getByRole('button', { name: 'Entrar como convidado' }).waitFor()
})

test('a full local storage stops neither the sign-up nor the sync', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await page.goto(velmora.url)
  await page.getByRole('button', { name: 'Entrar' }).waitFor()
  await page.evaluate(() => {
    for (let size = 5_000_000, at = 0; size >= 1; at++) {
      try {
        localStorage.setItem(`full${at}`, 'x'.repeat(size))
      } catch {
        size /= 2
      }
    }
  })
  // The vendor's client notices only at its start that it can't use the storage.
  await page.reload()
  await register(page, ana, velmora.invite)
  await newThread(page, 'Mesmo assim')
  const other = await (await newDevice()).newPage()
  await signIn(other, velmora.url, ana)
  await other.getByRole('article', { name: 'Mesmo assim' }).waitFor()
})

test('a sign-in works after the program behind it has failed to load twice', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  await makeAccount(velmora.url, ana, velmora.invite)
  const page = await (await newDevice()).newPage()
  await page.route('**/assets/inside-*', route => route.abort(), { times: 2 })
  await signIn(page, velmora.url, ana)
  await page.getByTitle('Ana Prado').waitFor()
})

test('changes to a profile are merged when one was made offline and another on a device with an old copy', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const device = await newDevice()
  const page = await device.newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  const other = await (await newDevice()).newPage()
  await signIn(other, velmora.url, ana)
  const openProfile = async (page: Page) => {
    await page.locator('.person .face').click()
    await page.getByRole('button', { name: 'Meu perfil' }).click()
    return page.getByLabel('Sobre você')
  }
  const save = async (page: Page) => {
    await page.getByRole('button', { name: 'Salvar' }).click()
    await page.locator('#profileForm').waitFor({ state: 'detached' })
  }
  await device.setOffline(true)
  await (await openProfile(page)).fill('Sou arquiteta.')
  await save(page)
  await page.close()
  await device.setOffline(false)
  const reopened = await device.newPage()
  await reopened.goto(velmora.url)
  await reopened.getByRole('button', { name: 'Admin', exact: true }).waitFor()

  const about = await openProfile(other)
  await expect.poll(() => about.inputValue()).toBe('Sou arquiteta.')
  await other.getByLabel('Nome de exibição').fill('Ana P.')
  await save(other)
  await reopened.reload()
  await reopened.getByTitle('Ana P.').waitFor()
  expect(await (await openProfile(reopened)).inputValue()).toBe('Sou arquiteta.')
})

test('if the profile arrives late on a new device, the page takes on the person’s name and language then', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  await makeAccount(velmora.url, ana, velmora.invite)
  const device = await newDevice({ locale: 'en-US' })
  await device.clock.install()
  const page = await device.newPage()
  const line = newGate()
  await page.routeWebSocket(/\.ws/, socket => {
    const service = socket.connectToServer()
    socket.onMessage(message => void line.opened.then(() => service.send(message)))
  })
  await page.goto(velmora.url)
  await page.getByLabel('Email').fill(ana.email)
  await page.getByLabel('Password', { exact: true }).fill(ana.password)
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  const name = page.getByTitle('ana', { exact: true })
  await vi.waitFor(
    async () => {
      await page.clock.runFor(1000)
      await name.waitFor({ timeout: 100 })
    },
    { timeout: 30_000 },
  )
  line.open()
  await page.getByTitle('Ana Prado').waitFor()
  await page.getByRole('button', { name: 'Configurações' }).waitFor()
})

test('changing the language translates all texts at once and keeps typed text', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await page.goto(velmora.url)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.getByLabel('Nome', { exact: true }).fill(ana.name)
  await page.getByLabel('Idioma').selectOption('English')
  await page.getByRole('button', { name: 'Create account' }).waitFor()
  await expect.poll(() => page.getByLabel('Name', { exact: true }).inputValue()).toBe(ana.name)
  await page.getByLabel('Language').selectOption('Português')

  await signUp(page, velmora.url, ana, velmora.invite)
  await page.getByRole('button', { name: 'Criar minha primeira thread' }).click()
  await page.getByPlaceholder('Digite seu prompt...').fill('um começo')
  const agent = page.getByRole('button', { name: /^Auto MCP/ })
  await agent.click()
  await page.getByText('Auto MCP ligado — mas').waitFor()
  const openProfile = async (buttonName: string, heading: string) => {
    await page.locator('.person .face').click()
    await page.getByRole('button', { name: buttonName }).click()
    await page.getByRole('heading', { name: heading }).waitFor()
  }
  await openProfile('Meu perfil', 'Meu Perfil')
  await page.getByLabel('Nome de exibição').fill('Ana P.')
  await page.getByLabel('Idioma').selectOption('Русский')
  await page.getByRole('heading', { name: 'Мой профиль' }).waitFor()
  await expect.poll(() => page.getByLabel('Отображаемое имя').inputValue()).toBe('Ana P.')
  // The language was only a preview, so the account's own one returns. Typed text is discarded only after a question.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Убрать', exact: true }).click()
  await page.getByRole('button', { name: 'Configurações' }).waitFor()

  // The account's language also stays if the texts of the previewed one arrive only after the dialog was closed.
  const late = newGate()
  await page.route('**/assets/zh-*.js', route => late.opened.then(() => route.continue()))
  await openProfile('Meu perfil', 'Meu Perfil')
  await page.getByLabel('Idioma').selectOption('中文（简体）')
  await page.keyboard.press('Escape')
  const words = page.waitForResponse('**/assets/zh-*.js')
  late.open()
  await (await words).finished()

  await openProfile('Meu perfil', 'Meu Perfil')
  await page.getByLabel('Nome de exibição').fill('Ana P.')
  await page.getByLabel('Idioma').selectOption('Español')
  await page.getByRole('button', { name: 'Guardar' }).click()
  await page.getByRole('button', { name: 'Configuración' }).waitFor()
  await expect.poll(() => page.locator('#promptInput').inputValue()).toBe('um começo')
  await agent.dblclick()
  await page.getByText('Auto MCP activado, pero').waitFor()

  // The account's language is used on all its devices.
  const other = await (await newDevice()).newPage()
  await signIn(other, velmora.url, ana)
  await other.getByRole('button', { name: 'Configuración' }).waitFor()

  // A preview of another language stays when the account's data arrives late.
  const connected = newGate()
  await page.route(/accounts:lookup/, route => connected.opened.then(() => route.continue()))
  await page.reload()
  await openProfile('Mi perfil', 'Mi perfil')
  await page.getByLabel('Idioma').selectOption('English')
  await page.getByRole('heading', { name: 'My profile' }).waitFor()
  const bootstrap = page.waitForRequest('**/admin/bootstrap')
  connected.open()
  await bootstrap
  await nextFrame(page)
  expect(await page.getByRole('heading', { name: 'My profile' }).count()).toBe(1)
  await other.getByTitle('Ana P.').waitFor()
})
