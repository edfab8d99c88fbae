import type { BrowserContextOptions, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { newThread } from './conversation'
import {
  ana,
  bruno,
  newDevice,
  nextFrame,
  type RunningService,
  signIn,
  signUp,
  startVelmora,
  submitSignUp,
  temporaryFolder,
} from './kit'

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()

const tour = (page: Page) => page.locator('#onbTour')

/** Goes on to the tour's last step, where the kind of a thread is chosen. */
const toLastStep = async (page: Page) => {
  const next = page.getByRole('button', { name: 'Próximo', exact: true })
  await tour(page).waitFor()
  while (await next.count()) await next.click()
  return tour(page).getByRole('button', { name: /^Modo Cofre/ })
}

const PHONE: BrowserContextOptions = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

/** Reads an account's profile from the live database. */
const profile = async (page: Page, { url }: RunningService) => {
  const token = await page.evaluate(async () => {
    const database = await new Promise<IDBDatabase>(done => {
      const opening = indexedDB.open('firebaseLocalStorageDb')
      opening.onsuccess = () => done(opening.result)
    })
    const all = database.transaction('firebaseLocalStorage').objectStore('firebaseLocalStorage').getAll()
    await new Promise(done => {
      all.onsuccess = done
    })
    database.close()
    const { uid, stsTokenManager } = all.result[0].value
    return { uid, idToken: stsTokenManager.accessToken }
  })
  const answer = await page.request.get(`${url}/users/${token.uid}/profile.json?auth=${token.idToken}`)
  return answer.json()
}

test('a new account gets questions, a first thread and a tour, and an interrupted part starts again', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice(PHONE)).newPage()
  await page.goto(velmora.url)
  await submitSignUp(page, ana, velmora.invite)
  await press(page, 'Marketing')
  await press(page, 'Continuar')
  await page.getByText('Escolha um ou mais.').waitFor()

  await page.reload()
  const next = page.getByRole('button', { name: 'Continuar', exact: true })
  await page.getByLabel('Como gostaria de ser chamado(a)?').fill('   ')
  await press(page, 'Designer')
  await expect.poll(() => next.isDisabled()).toBe(true)
  await page.getByLabel('Como gostaria de ser chamado(a)?').fill('Aninha')
  await next.click()
  for (const goal of [/^Colaborar/, /^Programar/, /^Gerar/, /^Programar/]) await press(page, goal)
  await press(page, 'Concluir')

  const thread = page.getByLabel('Título da thread')
  await expect.poll(() => thread.inputValue()).toBe('Bem-vindo(a), Aninha!')
  const greeting = '• Papel: Designer\n• Objetivos: Colaborar com o time (CO-OP), Gerar imagens e criativos'
  await expect.poll(() => page.locator('.messages').innerText()).toContain(greeting)

  // The offer of the tour disappears after some seconds.
  await page.getByText('Quer um tour guiado rápido').click()
  await tour(page)
    .getByText(/^1 \/ /)
    .waitFor()
  await expect.poll(() => profile(page, velmora)).toMatchObject({ nickname: 'Aninha', onboarded: true })
  expect(await profile(page, velmora)).not.toHaveProperty('toured')
  await press(page, 'Próximo')
  await press(page, 'Próximo')
  await tour(page)
    .getByText(/^Três modos/)
    .waitFor()

  // An unfinished tour starts again by itself, and creates no second thread.
  await page.reload()
  await tour(page)
    .getByText(/^1 \/ /)
    .waitFor()
  const kind = await toLastStep(page)
  await kind.click()
  // A double click before the next frame.
  await page.getByRole('button', { name: 'Concluir tour' }).evaluate((button: HTMLElement) => {
    button.click()
    button.click()
  })
  await expect.poll(() => thread.inputValue()).toBe('Bem-vindo(a), Aninha!')
  await page.getByTitle(/^Privada: IA local/).waitFor()
  await expect.poll(() => profile(page, velmora)).toMatchObject({ toured: true, touredAt: expect.any(Number) })
  await tour(page).waitFor({ state: 'detached' })
  await press(page, 'Voltar')
  await expect.poll(() => page.getByRole('article').count()).toBe(1)
})

test('the onboarding works by keyboard and in English, and its answers are stored in Portuguese', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await page.goto(velmora.url)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.getByLabel('Idioma').selectOption('English')
  await page.getByLabel('Name', { exact: true }).fill(bruno.name)
  await page.getByLabel('Email').fill(bruno.email)
  await page.getByLabel('Password', { exact: true }).fill(bruno.password)
  await page.getByLabel('Confirm password').fill(bruno.password)
  await page.getByLabel('Invite code').fill(velmora.invite)
  await page.keyboard.press('Enter')

  const reach = async (name: string) => {
    const button = page.getByRole('button', { name, exact: true })
    await expect.poll(() => button.isEnabled()).toBe(true)
    await nextFrame(page)
    const isThere = () => button.evaluate(element => element === document.activeElement)
    for (let tab = 0; tab < 60 && !(await isThere()); tab++) await page.keyboard.press('Tab')
    expect(await isThere()).toBe(true)
    await page.keyboard.press('Enter')
  }
  await reach('Project manager')
  await reach('Continue')
  await reach('Generate images and creative assets')
  await reach('Finish')
  await expect.poll(() => page.getByLabel('Thread title').inputValue()).toBe('Welcome, Bruno Melo!')
  await expect
    .poll(() => profile(page, velmora))
    .toMatchObject({
      onboard: { role: 'Gestor(a) de Projetos', goal: ['Gerar imagens e criativos'] },
    })

  await reach('Want a quick guided tour of the interface? Just click here.')
  await tour(page)
    .getByText(/^Your conversations live here!/)
    .waitFor()
  await reach('Next')
  await reach('Skip tour')
  await expect.poll(() => page.getByLabel('Thread title').inputValue()).toBe('Welcome, Bruno Melo!')

  // The profile shows the answers, and saving keeps them.
  await page.locator('.person .face').click()
  await press(page, 'My profile')
  await expect.poll(() => page.getByLabel('About you').inputValue()).toContain('Project manager')
  await press(page, 'Save')
  await expect.poll(async () => (await profile(page, velmora)).context).toContain('Project manager')

  // Another device doesn't ask again.
  const other = await (await newDevice()).newPage()
  await signIn(other, velmora.url, bruno)
  await other.getByTitle('Bruno Melo').waitFor()
  // By then the page knows the account's profile. The tour would start within a second.
  await other.getByRole('button', { name: 'Admin', exact: true }).waitFor()
  await other.waitForTimeout(1000)
  expect(await other.locator('#onbOverlay, #onbTour').count()).toBe(0)
})

test('the tour waits until a new person has left the room to which they were invited', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const [host, page] = [await (await newDevice()).newPage(), await (await newDevice()).newPage()]
  await signUp(host, velmora.url, ana, velmora.invite)
  await newThread(host, 'Nomes')
  await press(host, 'Co-Op: colaborar nesta thread')
  await press(host, 'Iniciar nova sessão CO-OP')
  const link = host.locator('#shareInviteLinkInput')
  await expect.poll(() => link.inputValue()).toMatch(/coop=\w{8}$/)

  await page.goto(velmora.url)
  await submitSignUp(page, bruno, velmora.invite)
  await press(page, 'Designer')
  await press(page, 'Continuar')
  await press(page, /^Programar/)
  await press(page, 'Concluir')
  const thread = page.getByLabel('Título da thread')
  await expect.poll(() => thread.inputValue()).toBe('Bem-vindo(a), Bruno Melo!')
  await expect.poll(() => profile(page, velmora)).toMatchObject({ onboarded: true })
  await page.goto(await link.inputValue())
  await page.getByText('Você entrou na sala').waitFor()
  // The tour would start within a second.
  await page.waitForTimeout(1500)
  expect(await tour(page).count()).toBe(0)
  await press(page, 'Gerenciar sessão')
  await press(page, 'Sair da sessão')
  await toLastStep(page)
  await press(page, 'Concluir tour')
  await expect.poll(() => thread.inputValue()).toBe('Nomes')
})

test('a new account on the desktop gets no onboarding', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const desktop = await newDevice()
  await desktop.addInitScript('window.velmoraDesktop = { isDesktop: true }')
  const page = await desktop.newPage()
  await page.goto(velmora.url)
  await submitSignUp(page, ana, velmora.invite)
  await page.getByTitle('Ana Prado').waitFor()
  await expect.poll(() => profile(page, velmora)).toMatchObject({ onboarded: true, toured: true })
  expect(await page.locator('#onbOverlay, #onbTour').count()).toBe(0)
})

test('a SuperAdmin can replay the onboarding and the tour without changing their account', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signUp(page, velmora.url, ana, velmora.invite)
  const before = await profile(page, velmora)
  for (const name of ['Admin', 'Plataforma', 'SuperAdmins', 'Rever wizard de onboarding']) await press(page, name)
  await page.getByLabel('Como gostaria de ser chamado(a)?').fill('Outra')
  for (const name of ['Designer', 'Continuar', /^Programar/, 'Concluir']) await press(page, name)
  await page.getByText('Replay: nada foi salvo na sua conta.').waitFor()

  await press(page, 'Rever tour guiado')
  const kind = await toLastStep(page)
  await kind.click()
  await expect.poll(() => kind.getAttribute('aria-pressed')).toBe('true')
  await press(page, 'Concluir tour')
  await page.getByRole('heading', { name: 'SuperAdmins' }).waitFor()
  await press(page, 'Voltar ao app')
  await page.getByText('Bora começar sua primeira conversa?').waitFor()
  expect(await profile(page, velmora)).toEqual(before)
})
