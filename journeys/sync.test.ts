import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect, vi } from 'vitest'
import { conversation, isStored, newThread, openThread, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  makeAccount,
  newDevice,
  newGate,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  signOut,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let velmora: RunningService
let home: BrowserContext
let desk: Page
let phone: Page

beforeAll(async () => {
  api = await startScriptedApi()
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  home = await newDevice()
  desk = await home.newPage()
  phone = await (await newDevice()).newPage()
  await makeAccount(velmora.url, ana, velmora.invite)
  await Promise.all([desk, phone].map(page => signIn(page, velmora.url, ana)))
})

const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true })
const back = (page: Page) => page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
const reads = (page: Page, text: string) => conversation(page).getByText(text).first().waitFor()
const rename = async (page: Page, title: string) => {
  await page.getByLabel('Título da thread').fill(title)
  await page.getByLabel('Título da thread').press('Enter')
}
const remove = async (page: Page, name: string) => {
  await card(page, name).getByRole('button', { name: 'Arquivar ou excluir' }).click()
  await card(page, name).getByRole('button', { name: 'Excluir permanentemente' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
}

test('a conversation continues on another device, and both show each other’s changes', async () => {
  await newThread(desk, 'Viagem')
  api.answer = says('Leve um casaco.')
  await send(desk, 'O que levo para o frio?')
  await waitForReply(desk)
  await card(phone, 'Viagem').waitFor()
  await openThread(phone, 'Viagem')
  await reads(phone, 'Leve um casaco.')
  api.answer = says('E botas.')
  await send(phone, 'Só isso?')
  await reads(desk, 'E botas.')
  await rename(phone, 'Viagem de julho')
  await expect.poll(() => desk.getByLabel('Título da thread').inputValue()).toBe('Viagem de julho')
})

test('messages written offline on two devices are merged', async () => {
  await Promise.all([desk, phone].map(page => page.context().setOffline(true)))
  await send(desk, 'Pergunta da mesa')
  await send(phone, 'Pergunta do telefone')
  await Promise.all([desk, phone].map(waitForReply))
  await rename(desk, 'Viagem de inverno')
  await Promise.all([desk, phone].map(page => page.context().setOffline(false)))
  for (const page of [desk, phone]) {
    await reads(page, 'Pergunta da mesa')
    await reads(page, 'Pergunta do telefone')
    await expect.poll(() => page.getByLabel('Título da thread').inputValue()).toBe('Viagem de inverno')
  }
  const [deskText, phoneText] = [desk, phone].map(page => () => conversation(page).innerText())
  // Either device may still be merging the other's messages.
  await vi.waitFor(async () => expect(await deskText()).toBe(await phoneText()), { timeout: 30_000 })
})

test('a new title is synced although the window closes at once', async () => {
  await desk.getByLabel('Título da thread').fill('Viagem de outono')
  await desk.close({ runBeforeUnload: true })
  await expect.poll(() => phone.getByLabel('Título da thread').inputValue()).toBe('Viagem de outono')
  desk = await home.newPage()
  await desk.goto(velmora.url)
})

test('a new project is synced although the window closes at once', async () => {
  const make = async (name: string) => {
    await desk.getByRole('button', { name: 'Novo projeto' }).click()
    await desk.getByLabel('Nome do projeto').fill(name)
    await desk.getByLabel('Nome do projeto').press('Enter')
  }
  const projects = phone.getByRole('navigation')
  await back(phone)
  // The first project only shows that this window is connected. Before that, it would send nothing.
  await make('Mudança')
  await projects.getByText('Mudança').waitFor()
  await make('Férias')
  await desk.close({ runBeforeUnload: true })
  await projects.getByText('Férias').waitFor()
  desk = await home.newPage()
  await desk.goto(velmora.url)
})

test('a thread is synced later if its window closed before sending it', async () => {
  await newThread(desk, 'Lista')
  await expect.poll(() => isStored(desk, 'Lista'), { interval: 5 }).toBe(true)
  await desk.close()
  desk = await home.newPage()
  await desk.goto(velmora.url)
  await card(phone, 'Lista').waitFor()
})

test('a thread deleted on another device disappears after its running answer, with a notice', async () => {
  await openThread(phone, 'Lista')
  let asked!: ScriptedRequest
  api.answer = one => {
    if (!one.body.stream) return says('Resumo.')(one)
    asked = one
    one.say('Pão, ')
  }
  await send(phone, 'O que compro?')
  await reads(phone, 'Pão,')
  await openThread(desk, 'Lista')
  await reads(desk, 'O que compro?')
  await back(desk)
  await remove(desk, 'Lista')
  await newThread(desk, 'Depois')
  // Deletions are sent first, so the phone knows of this one when the new thread arrives.
  await phone.getByRole('button', { name: 'Threads recentes' }).click()
  await phone.locator('#threadSubmenu').getByText('Depois').waitFor()
  await reads(phone, 'Pão,')
  asked.say('leite.')
  asked.end()
  await phone.getByText('A thread "Lista" foi excluída em outro aparelho ou janela.').waitFor()
  await card(phone, 'Depois').waitFor()
  await expect.poll(() => card(phone, 'Lista').count()).toBe(0)
})

test('two windows of one browser show the same threads and deletions', async () => {
  const second = await home.newPage()
  await second.goto(velmora.url)
  await openThread(second, 'Depois')
  api.answer = says('Na outra janela.')
  await send(second, 'Onde estou?')
  await reads(desk, 'Na outra janela.')
  let asked!: ScriptedRequest
  api.answer = one => {
    if (!one.body.stream) return says('Resumo.')(one)
    asked = one
    one.say('Ainda ')
  }
  await send(second, 'E agora?')
  // The other window writes the thread at the same moment, and would bring it back if it didn't know of the deletion.
  await reads(desk, 'Ainda')
  await desk.bringToFront()
  await back(desk)
  await remove(desk, 'Depois')
  // The other window has received the deletion, since later changes are there, and finishes its answer.
  await newThread(desk, 'Mais tarde')
  await second.getByRole('button', { name: 'Threads recentes' }).click()
  await second.locator('#threadSubmenu').getByText('Mais tarde').waitFor()
  await reads(second, 'Ainda')
  asked.end()
  await second.getByText('A thread "Depois" foi excluída').waitFor()
  await back(desk)
  await card(desk, 'Mais tarde').waitFor()
  expect(await card(desk, 'Depois').count()).toBe(0)
  await second.close()
})

test('a thread made private stays when its synced copy is deleted, and can be synced again', async () => {
  await newThread(desk, 'Contas')
  api.answer = says('Dez reais.')
  await send(desk, 'Quanto devo?')
  await waitForReply(desk)
  await back(desk)
  await openThread(phone, 'Contas')
  await phone.locator('.thread-kind-badge').click()
  await phone.locator('.thread-kind-badge').getByText('Modo Cofre').waitFor()
  await remove(desk, 'Contas')
  await newThread(desk, 'Prova')
  await phone.locator('#threadSubmenu').getByText('Prova').waitFor()
  await phone.locator('.thread-kind-badge').click()
  await phone.getByRole('dialog').getByRole('button', { name: 'Enviar para a nuvem' }).click()
  await back(desk)
  await card(desk, 'Contas').waitFor()
})

test('unsent changes wait for their own account and never reach another one', async () => {
  await phone.context().setOffline(true)
  await rename(phone, 'Contas da Ana')
  await phone.context().setOffline(false)
  await signOut(phone)
  await signInNewAccount(phone, velmora.url, bruno, velmora.invite)
  await newThread(phone, 'Do Bruno')
  await back(phone)
  await card(phone, 'Do Bruno').waitFor()
  await expect.poll(() => phone.getByRole('article').count()).toBe(1)
  await signOut(phone)
  await signIn(phone, velmora.url, ana)
  await card(phone, 'Contas da Ana').waitFor()
  await card(desk, 'Contas da Ana').waitFor()
  await expect.poll(() => card(desk, 'Do Bruno').count()).toBe(0)
})

let far: Page

test('threads have the same order on all devices, even if one’s clock is a day fast', async () => {
  const device = await newDevice({ serviceWorkers: 'allow' })
  await device.clock.install({ time: Date.now() + 86_400_000 })
  far = await device.newPage()
  await signIn(far, velmora.url, ana)
  const write = async (page: Page, title: string) => {
    await newThread(page, title)
    await send(page, 'Oi')
    await waitForReply(page)
    // Today's messages show only the time.
    expect(await page.locator('.bubble-time').last().innerText()).toMatch(/^\d\d:\d\d$/)
    await back(page)
    for (const one of [far, desk]) {
      await expect.poll(() => one.getByRole('article').first().getAttribute('aria-label')).toBe(title)
    }
  }
  await write(far, 'Longe')
  await write(desk, 'Perto')
})

/** Whether all files that the page has loaded are cached for offline use. */
const isCached = (page: Page) =>
  page.evaluate(async () => {
    const files = performance.getEntriesByType('resource').filter(({ name }) => name.includes('/assets/'))
    const found = await Promise.all(['/', ...files.map(({ name }) => name)].map(name => caches.match(name)))
    return found.every(Boolean)
  })

test('messages written offline, also after a reload, are synced as soon as the connection is back', async () => {
  await expect.poll(() => isCached(far)).toBe(true)
  await far.context().setOffline(true)
  await openThread(far, 'Longe')
  await send(far, 'Escrito no túnel')
  await waitForReply(far)
  await far.reload()
  await send(far, 'Escrito mais tarde')
  await waitForReply(far)

  // Waits until the next attempt to connect is minutes away. With several copies of the service, no attempts can be observed.
  let minutes = 0
  let isTried = false
  far.on('websocket', () => {
    isTried = minutes > 10
  })
  for (; !isTried && minutes < 20; minutes += 0.25) await far.clock.runFor(15_000)

  await far.context().setOffline(false)
  await openThread(desk, 'Longe')
  await reads(desk, 'Escrito no túnel')
  await reads(desk, 'Escrito mais tarde')
  // The time of the offline messages was already corrected, so this thread moves to the front.
  await openThread(desk, 'Perto')
  await send(desk, 'E agora')
  await waitForReply(desk)
  await back(desk)
  await expect.poll(() => desk.getByRole('article').first().getAttribute('aria-label')).toBe('Perto')
})

test('on a new device, a search and the archive wait until the threads have arrived', async () => {
  const page = await (await newDevice()).newPage()
  const threads = newGate()
  await page.routeWebSocket(/\.ws/, socket => {
    const service = socket.connectToServer()
    socket.onMessage(async message => {
      if (/\/threads\/vx_/.test(String(message))) await threads.opened
      service.send(message)
    })
  })
  await signIn(page, velmora.url, ana)
  await page.getByRole('searchbox').fill('Perto')
  await page.getByText('Lendo suas conversas…').waitFor()
  // The archived threads are among those to come, even if there is a new thread by now.
  await page.getByRole('searchbox').fill('')
  await page.getByRole('button', { name: 'Nova thread' }).first().click()
  await page.getByRole('button', { name: /^Sincronizada/ }).click()
  await page.getByLabel('Título da thread').fill('Enquanto isso')
  await page.getByLabel('Título da thread').press('Enter')
  await back(page)
  await page.getByRole('button', { name: 'Arquivados' }).click()
  await page.getByText('Lendo suas conversas…').waitFor()
  threads.open()
  await page.getByRole('navigation').getByRole('button', { name: 'Threads' }).first().click()
  await page.getByRole('searchbox').fill('Perto')
  await card(page, 'Perto').waitFor()
  await page.getByRole('searchbox').fill('Nada disso')
  await page.getByText('Não achei nada com isso').waitFor()
})

test('a laptop that wakes up with a dead connection reconnects and syncs at once, and notices a corrected clock', async () => {
  const device = await newDevice()
  await device.clock.install()
  const laptop = await device.newPage()
  let isAsleep = false
  let connections = 0
  await laptop.routeWebSocket(/\.ws/, socket => {
    connections++
    const isNew = isAsleep
    const service = socket.connectToServer()
    socket.onMessage(message => isNew === isAsleep && service.send(message))
    service.onMessage(message => isNew === isAsleep && socket.send(message))
  })
  await signIn(laptop, velmora.url, ana)
  await card(laptop, 'Perto').waitFor()
  isAsleep = true
  await newThread(desk, 'Da noite')
  await send(desk, 'Boa noite')
  await waitForReply(desk)
  await laptop.clock.fastForward('08:00:00')
  await card(laptop, 'Da noite').waitFor()

  // The clock is eight hours fast now. Once it is right again, messages must not be dated eight hours back.
  const before = connections
  await laptop.clock.setSystemTime(Date.now())
  await expect.poll(() => connections).toBeGreaterThan(before)
  await newThread(desk, 'Da manhã')
  await card(laptop, 'Da manhã').waitFor()
  await newThread(laptop, 'Do café')
  await send(laptop, 'Bom dia')
  await waitForReply(laptop)
  await back(desk)
  await card(desk, 'Do café').waitFor()
  await expect.poll(() => desk.getByRole('article').first().getAttribute('aria-label')).toBe('Do café')
})

test('after a journey, an open conversation and the list of its prompts show times in the new time zone', async () => {
  const device = await newDevice()
  const page = await device.newPage()
  const devtools = await device.newCDPSession(page)
  const travelTo = async (timezoneId: string) => {
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: '' })
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId })
  }
  await travelTo('America/Sao_Paulo')
  await signIn(page, velmora.url, ana)
  await newThread(page, 'Diário')
  api.answer = says('Anotado.')
  await send(page, 'Partida')
  await waitForReply(page)
  // One is in the conversation, the other in the list of prompts beside it.
  const times = [page.locator('.bubble-time').last(), page.getByText(/\d, \d\d:\d\d:\d\d$/).last()]
  const hours = () => Promise.all(times.map(async one => Number((await one.innerText()).match(/(\d\d):/)![1])))
  const [departure] = await hours()
  const arrival = (departure + 12) % 24
  await travelTo('Asia/Tokyo')
  await rename(page, 'Diário de viagem')
  await expect.poll(hours).toEqual([arrival, arrival])
})

test('reloading a window doesn’t make an answer in another one look interrupted on other devices', async () => {
  await newThread(desk, 'Longa')
  const second = await home.newPage()
  await second.goto(velmora.url)
  await openThread(second, 'Longa')
  let asked!: ScriptedRequest
  api.answer = one => {
    if (!one.body.stream) return says('Resumo.')(one)
    asked = one
    one.say('Uma parte ')
  }
  await send(second, 'Conte tudo')
  await reads(desk, 'Uma parte')
  await desk.reload()
  await reads(desk, 'Uma parte')
  await newThread(desk, 'Curta')
  await card(phone, 'Curta').waitFor()
  await openThread(phone, 'Longa')
  await reads(phone, 'Conte tudo')
  expect(await conversation(phone).getByText('interrompida').count()).toBe(0)
  asked.say('e o resto.')
  asked.end()
  await reads(phone, 'Uma parte e o resto.')
  await second.close()
})

test('while a device asks for a failed answer again, another one waits for it instead of offering the same', async () => {
  await Promise.all([desk, phone].map(back))
  await newThread(desk, 'Orçamento')
  api.answer = asked => asked.refuse(400, { error: { message: 'Sem fôlego' } })
  await send(desk, 'Quanto custa?')
  await card(phone, 'Orçamento').waitFor()
  await openThread(phone, 'Orçamento')
  const retryOn = (page: Page) => conversation(page).getByRole('button', { name: 'Tentar novamente' })
  await retryOn(phone).waitFor()

  // The desk's second try has failed too, when the phone asks. Closing the desk's page doesn't end the phone's answer.
  await retryOn(desk).click()
  await conversation(phone).getByText('gerando...').waitFor()
  await retryOn(phone).waitFor()
  const requests: ScriptedRequest[] = []
  api.answer = asked => (asked.body.stream ? requests.push(asked) : says('Resumo.')(asked))
  await retryOn(phone).click()
  await conversation(desk).getByText('gerando...').waitFor()
  await desk.reload()
  await conversation(desk).getByText('gerando...').waitFor()
  // A sign-out does.
  await signOut(phone)
  await retryOn(desk).waitFor()
  await signIn(phone, velmora.url, ana)
  await openThread(phone, 'Orçamento')

  requests.length = 0
  await retryOn(desk).click()
  await conversation(phone).getByText('gerando...').waitFor()
  expect(await retryOn(phone).count()).toBe(0)
  // The page closes before the answer is there: now the other device may ask.
  await desk.reload()
  await retryOn(phone).click()
  await conversation(desk).getByText('gerando...').waitFor()
  await expect.poll(() => requests.length).toBe(2)
  // The finished answer takes the place of "gerando...", without the old error in between.
  await desk.evaluate(() => {
    const offers: boolean[] = []
    Object.assign(window, { offers })
    new MutationObserver(() => offers.push(document.body.textContent.includes('Tentar novamente'))).observe(
      document.body,
      {
        childList: true,
        subtree: true,
        characterData: true,
      },
    )
  })
  requests[1].say('Cem reais.')
  requests[1].end()
  await reads(desk, 'Cem reais.')
  expect(await desk.evaluate(() => (window as unknown as { offers: boolean[] }).offers)).not.toContain(true)
})
