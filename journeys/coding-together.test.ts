import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { type Coder, environmentFor, OWN_ENGINE_BUTTON, startCoder, startPlannedModel } from './coder'
import { goToGrid, newThread, openThread, promptBox } from './conversation'
import {
  ana,
  bruno,
  makeAccount,
  newDevice,
  newGate,
  newTestSequence,
  type Person,
  type RunningService,
  signIn,
  startVelmora,
  temporaryFolder,
} from './kit'
import { calls, later, type ScriptedApi, type ScriptedRequest, says } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let plans: Record<string, ((asked: ScriptedRequest) => unknown)[]>
let service: RunningService
let host: Coder
let colleague: Coder
/** The code of the thread's room. */
let code = ''
/** Everything that the service has sent to the colleague's window. */
let received = ''

beforeAll(async () => {
  const model = await startPlannedModel()
  ;({ api, plans } = model)
  service = await startVelmora({ ...environmentFor(model.api), VELMORA_DATA: temporaryFolder() })
  const environment = { VELMORA_SERVICE: service.url }
  ;[host, colleague] = await Promise.all([ana, bruno].map(one => startCoder(one, environment, service)))
  colleague.page.on('websocket', socket => socket.on('framereceived', ({ payload }) => void (received += payload)))
  await colleague.page.reload()
  await colleague.page.getByTitle('Bruno Melo').waitFor()
  for (const { page } of [host, colleague]) await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
})

/** A project of the host in the list where the colleague chooses what to watch. */
const project = (name: string) => colleague.page.locator('#codeAssistidos').getByRole('button', { name })

/** The suggestions that the host hasn't handled yet. */
const suggestions = () => host.page.locator('.code-suggestions .row')

/** Signs in without a page. */
const signInAs = async (person: Person) => {
  const credentials = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(person) }
  const account = await fetch(
    `${service.url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword`,
    credentials,
  )
  return account.json()
}

const said = ({ page }: Coder, text: string) => page.locator('.said', { hasText: text })

test('a colleague watches the agent and suggests prompts, but gets no file’s content', async () => {
  await host.open('loja')
  await host.page.locator('#codeCoopBtn').click()
  const code = await host.page.locator('#shareLinkInput').inputValue()
  await host.page.getByText('também nos que você abrir depois').waitFor()
  await host.page.keyboard.press('Escape')

  // In a browser the agent can't be watched, and a notice says so.
  const carla = { name: 'Carla Nunes', email: 'carla@exemplo.com', password: 'mais uma senha boa 3' }
  await makeAccount(service.url, carla, service.invite)
  const browser = await (await newDevice()).newPage()
  await signIn(browser, service.url, carla)
  await newThread(browser, 'Nomes')
  await browser.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await browser.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const threadCode = browser.locator('#shareLinkInput')
  await expect.poll(() => threadCode.inputValue()).toMatch(/^\w{8}$/)
  const place = `coopInvites/${await threadCode.inputValue()}`
  await browser.goto(`${service.url}/?coop=${code}`)
  await browser.getByText(`Lá, entre com o código ${code}.`).waitFor()
  await browser.close()

  const enter = async () => {
    await colleague.page.getByTitle('Entrar em sala CO-OP').click()
    await colleague.page.getByPlaceholder('Ex.: ABC12345').fill(code)
    await colleague.page.keyboard.press('Enter')
  }
  await colleague.page.getByRole('banner').getByTitle('Fechar').click()
  // A session that opens slowly doesn't take the person away from what they are writing by then.
  await newThread(colleague.page, 'Diário')
  await goToGrid(colleague.page)
  await colleague.page.context().setOffline(true)
  await enter()
  await openThread(colleague.page, 'Diário')
  await promptBox(colleague.page).fill('Só para mim')
  await colleague.page.context().setOffline(false)
  await colleague.page.getByText('Você entrou na sessão de código').waitFor()
  expect(await promptBox(colleague.page).inputValue()).toBe('Só para mim')
  const leave = async () => {
    await colleague.page.getByRole('button', { name: 'Gerenciar sessão' }).click()
    await colleague.page.getByRole('button', { name: 'Sair da sessão' }).click()
    await goToGrid(colleague.page)
  }
  await leave()
  const watches = colleague.page.getByText('Assistindo à sessão do anfitrião…')
  await enter()
  await watches.waitFor()
  // An invitation leads somebody who is watching straight to the room of a thread.
  const { localId, idToken } = await signInAs(bruno)
  const invitation = { method: 'PUT', body: JSON.stringify({ deNome: 'Carla', titulo: 'Nomes' }) }
  await fetch(`${service.url}/users/${localId}/${place}.json?auth=${idToken}`, invitation)
  await colleague.page.getByRole('button', { name: 'Entrar na sala' }).click()
  await expect.poll(() => colleague.page.getByLabel('Título da thread').inputValue()).toBe('Nomes')
  await leave()

  await colleague.page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await colleague.open('caderno')
  await colleague.ask('Oi')
  await said(colleague, 'Pronto.').waitFor()
  await colleague.page.getByRole('banner').getByTitle('Fechar').click()
  await enter()
  await watches.waitFor()
  await colleague.page.locator('#codeFolderLabel').getByText('Ana Prado').waitFor()

  plans.Anote = [
    calls(['write_file', { filePath: 'cofre.txt', content: 'A senha é girassol' }]),
    says('Anotei no arquivo.'),
  ]
  await host.ask('Anote a senha')
  const card = colleague.page.locator('.chat-card', { hasText: 'Escrever o arquivo' })
  await card.getByText('cofre.txt').waitFor()
  expect(await card.getByRole('button').count()).toBe(0)
  await host.page.getByRole('button', { name: 'Permitir uma vez' }).click()
  await said(colleague, 'Anotei no arquivo.').waitFor()
  expect(await colleague.page.locator('.step').allInnerTexts()).toEqual([
    expect.stringMatching(/Escrevendo\s+cofre\.txt/),
  ])
  expect(received).toContain('cofre.txt')
  expect(received).not.toContain('girassol')

  // Invisible characters are made visible, since a model would read them.
  await colleague.ask('Guarde em outro lugar\u{e0041}')
  const visible = 'Guarde em outro lugar\\u{e0041}'
  const notice = host.page.getByText(`💡 Bruno Melo sugeriu: "${visible}" — clique para revisar`)
  await notice.waitFor({ state: 'attached' })
  // The suggestion stays in the list after the notice has disappeared.
  await suggestions().getByText('Guarde em outro lugar').click()
  expect(await host.page.locator('#codePrompt').inputValue()).toBe(visible)
  await colleague.ask('Apague o resto')
  await suggestions().getByTitle('Dispensar').click()
})

test('each project is shown separately, and a reload by the host ends neither it nor its open question', async () => {
  const { page } = host
  const watching = (text: string) => colleague.page.locator('#codeStatus').getByText(text).waitFor()
  plans.Rode = [calls(['run_command', { command: 'true' }]), says('Rodei.')]
  await host.ask('Rode')
  const card = colleague.page.locator('.asks-you', { hasText: 'Rodar o comando' })
  await card.waitFor()
  await host.open('escola')
  await host.ask('Oi')
  await expect.poll(() => host.page.getByRole('img', { name: 'Quem está na sala vê este projeto' }).count()).toBe(2)
  await project('escola').click()
  await said(colleague, 'Pronto.').waitFor()
  await host.idle()
  expect(await colleague.page.locator('.step, .asks-you').count()).toBe(0)
  await project('loja aguarda').click()
  await card.waitFor()
  expect(await said(colleague, 'Pronto.').count()).toBe(0)
  // A colleague who joins now sees the question too.
  await colleague.page.reload()
  await card.waitFor()

  // A slow network.
  const network = newGate()
  await page.route('**/bootstrap', route => network.opened.then(() => route.continue()))
  await page.reload()
  await watching('O anfitrião não está na sala agora.')
  network.open()
  await watching('Assistindo à sessão do anfitrião…')
  await page.locator('#codeRecentes').getByRole('button', { name: 'loja' }).first().click()
  await page.getByRole('button', { name: 'Permitir uma vez' }).click()
  await said(colleague, 'Rodei.').waitFor()
  await card.waitFor({ state: 'detached' })
  // Two reloads in a row don't end the shared session either.
  await page.reload({ waitUntil: 'commit' })
  await page.locator('#codeRecentes').waitFor()
  await page.reload()
  await colleague.ask('Rode de novo')
  await suggestions().getByText('Rode de novo').waitFor()
  expect(await suggestions().count()).toBe(1)
})

test('colleagues get what the agent did while the host’s page was reloading, once and in order', async () => {
  const { page } = host
  const [secondStep, lastStep] = [later(calls(['list_dir', {}])), later(says('Contei tudo.'))]
  plans.Conte = [
    asked => {
      asked.say('Vou contar.')
      calls(['read_file', { filePath: 'cofre.txt' }])(asked)
    },
    secondStep,
    lastStep,
  ]
  await host.ask('Conte')
  await said(colleague, 'Vou contar.').waitFor()
  const network = newGate()
  await page.route('**/bootstrap', route => network.opened.then(() => route.continue()))
  // Delays the reloaded page until the agent has finished.
  const scripts = newGate()
  await page.route('**/*.js', route => scripts.opened.then(() => route.continue()))
  const reloaded = page.reload()
  await colleague.page.locator('#codeStatus').getByText('O anfitrião não está na sala agora.').waitFor()
  const requestCount = api.requests.length
  secondStep.now()
  await expect.poll(() => api.requests.length).toBe(requestCount + 1)
  lastStep.now()
  scripts.open()
  await reloaded
  network.open()
  await said(colleague, 'Contei tudo.').waitFor()
  await host.idle()
  const shown = await colleague.page.locator('.said, .step').allInnerTexts()
  expect(shown.slice(-4).map(text => text.replace(/\s+/g, ' ').trim())).toEqual([
    'Vou contar.',
    'Lendo cofre.txt',
    expect.stringMatching(/^Listando/),
    'Contei tudo.',
  ])
  expect(shown.filter(text => text.includes('Vou contar.'))).toHaveLength(1)
})

test('whoever takes over a session learns that their agents will be shown, and works on in their own project', async () => {
  const [{ page }, { page: other }] = [host, colleague]
  await other.getByRole('button', { name: 'Encerrar' }).click()
  await said(colleague, 'Pronto.').waitFor()
  await other.getByRole('button', { name: 'Assistir CO-OP' }).click()
  await said(colleague, 'Rodei.').waitFor()

  await page.locator('#codeCoopBtn').click()
  await page.getByRole('button', { name: 'Passar a liderança para Bruno Melo' }).click()
  await page.getByRole('button', { name: 'Passar a liderança', exact: true }).click()
  await other.locator('#codePrompt').fill('Some tudo')
  const question = other.locator('#coopLeadQuestion')
  await question.getByText('vê o que o agente faz em todos os seus projetos').waitFor()
  await question.getByRole('button', { name: 'Aceitar' }).click()
  await said(colleague, 'Pronto.').waitFor()
  expect(await other.locator('#codePrompt').inputValue()).toBe('Some tudo')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Assistir CO-OP' }).click()
  plans.Some = [says('Somei.')]
  await colleague.ask('Some')
  await said(host, 'Somei.').waitFor()
  await colleague.idle()

  // At the end, colleagues return to their own project too.
  await other.locator('#codeCoopBtn').click()
  await other.getByRole('button', { name: 'Sair da sessão' }).click()
  await other.getByRole('dialog').last().getByRole('button', { name: 'Encerrar', exact: true }).click()
  await said(host, 'Contei tudo.').waitFor()
  expect(await page.getByRole('button', { name: 'Assistir CO-OP' }).count()).toBe(0)
})

test('a host who enters the session again, as from another computer, reads that its agents are shown too', async () => {
  const code = host.page.locator('#shareLinkInput')
  await host.page.locator('#codeCoopBtn').click()
  const typed = await code.inputValue()
  await host.desktop.quit()
  host.desktop = await host.computer.start()
  const { page } = host
  await page.getByTitle('Entrar em sala CO-OP').click()
  await page.getByPlaceholder('Ex.: ABC12345').fill(typed)
  await page.keyboard.press('Enter')
  await page.getByText('vê o que o agente faz em todos os seus projetos').waitFor()
  await page.getByRole('button', { name: 'Sair da sessão' }).click()
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await page.locator('#codeRecentes').getByRole('button', { name: 'loja' }).first().click()
  await said(host, 'Contei tudo.').waitFor()
})

test('people in a thread’s room see the host’s agents only while the host allows it', async () => {
  const button = ({ page }: Coder, name: string) => page.getByRole('button', { name, exact: true })
  const openCode = ({ page }: Coder) => page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  for (const { page } of [host, colleague]) await page.getByRole('banner').getByTitle('Fechar').click()
  await newThread(host.page, 'Mudança da loja')
  await button(host, 'Co-Op: colaborar nesta thread').click()
  await button(host, 'Iniciar nova sessão CO-OP').click()
  const field = host.page.locator('#shareLinkInput')
  await expect.poll(() => field.inputValue()).toMatch(/^\w{8}$/)
  code = await field.inputValue()
  await host.page.keyboard.press('Escape')
  await button(host, 'Voltar').click()
  await openCode(host)
  await host.page.locator('#codeCoopBtn').click()
  await host.page.getByRole('dialog').getByText('Mudança da loja').waitFor()
  await button(host, 'Mostrar à sala').click()

  // People join the thread's room as usual while agents are shown.
  const enter = async ({ page }: Coder) => {
    await page.getByTitle('Entrar em sala CO-OP').click()
    await page.getByPlaceholder('Ex.: ABC12345').fill(code)
    await page.keyboard.press('Enter')
    await page.locator('#coopPresenceBar').waitFor()
  }
  await enter(colleague)
  await button(colleague, 'Voltar').click()
  await openCode(colleague)
  await button(colleague, 'Assistir CO-OP').click()
  plans.Conte = [says('Para todos.')]
  await host.ask('Conte')
  await said(colleague, 'Para todos.').waitFor()
  await host.idle()
  await colleague.ask('Conte mais')
  await suggestions().getByText('Conte mais').waitFor()

  await button(host, 'Não mostrar mais seus agentes à sala').click()
  await colleague.page.getByText('O anfitrião não mostra mais o que os agentes dele fazem.').waitFor()
  plans.Segredo = [says('Só para mim.')]
  await host.ask('Segredo')
  await said(host, 'Só para mim.').waitFor()
  await host.idle()
  await said(colleague, 'Pronto.').waitFor()
  expect(await button(colleague, 'Assistir CO-OP').count()).toBe(0)
  expect(received).not.toContain('Só para mim.')

  // After a return to the room, showing the agents has to be switched on again, and colleagues can't watch until then.
  await host.page.locator('#codeCoopBtn').click()
  await button(host, 'Mostrar à sala').click()
  await button(colleague, 'Assistir CO-OP').click()
  await host.page.reload()
  await colleague.page.locator('#codeStatus').getByText('O anfitrião não está na sala agora.').waitFor()
  await host.page.getByRole('banner').getByTitle('Fechar').click()
  await enter(host)
  await said(colleague, 'Pronto.').waitFor()
  expect(await button(colleague, 'Assistir CO-OP').count()).toBe(0)
})

test('an agent’s events are deleted from the room when the host returns after a reload, or when somebody else becomes host', async () => {
  const [{ page }, { page: other }] = [host, colleague]
  const { idToken } = await signInAs(bruno)
  const storedEvents = async () => {
    const { events, session } = await (await fetch(`${service.url}/rooms/${code}/code.json?auth=${idToken}`)).json()
    return [!!events, !!session]
  }
  const showAgents = async () => {
    await page.getByRole('button', { name: 'Voltar', exact: true }).click()
    await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
    await page.locator('#codeCoopBtn').click()
    await page.getByRole('button', { name: 'Mostrar à sala' }).click()
  }
  const reopen = async (page: Page) => {
    await openThread(page, 'Mudança da loja')
    await page.getByRole('button', { name: 'Reabrir coop' }).click()
    await page.getByText('Sessão reaberta.').waitFor()
  }
  await showAgents()
  await host.ask('Rode')
  await expect.poll(storedEvents).toEqual([true, true])

  // The events stay when the host enters the room on another device.
  const browser = await (await newDevice()).newPage()
  await signIn(browser, service.url, ana)
  await reopen(browser)
  await browser.close()
  await page.getByRole('button', { name: 'Não mostrar mais seus agentes à sala' }).waitFor()
  await page.reload()
  await page.getByRole('banner').getByTitle('Fechar').click()
  await reopen(page)
  expect(await storedEvents()).toEqual([false, false])
  await showAgents()
  await expect.poll(storedEvents).toEqual([true, true])

  await page.getByRole('banner').getByTitle('Fechar').click()
  await openThread(page, 'Mudança da loja')
  await page.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await page.getByRole('button', { name: 'Passar a liderança para Bruno Melo' }).click()
  await page.getByRole('button', { name: 'Passar a liderança', exact: true }).click()
  await other.getByRole('button', { name: 'Aceitar' }).click()
  await expect.poll(storedEvents).toEqual([false, false])
})
