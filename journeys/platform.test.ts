import { expect, test } from 'vitest'
import { startFakeVendors } from '../service/tasks/fake-vendors'
import { conversation, goToGrid, newThread, openThread, send, waitForReply } from './conversation'
import { ana, newDevice, newGate, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { startScriptedApi } from './scripted-api'

test('the platform’s instructions and web search results reach the model', async () => {
  const api = await startScriptedApi()
  const vendors = await startFakeVendors({
    'pt.wikipedia.org/w/api.php': {
      query: {
        search: [{ title: 'Lisboa', pageid: 7, snippet: '<b>Lisboa</b> tem 545 mil habitantes', timestamp: '' }],
      },
    },
  })
  const { url, invite } = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    TASK_TOOLS_URL: vendors.url,
    MODEL_API_X: JSON.stringify({ baseUrl: `${api.url}/v1`, models: api.models, shared: true }),
  })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, url, ana, invite)
  await page.getByRole('button', { name: 'Admin', exact: true }).click()
  await page.getByRole('navigation').getByRole('button', { name: 'Plataforma' }).click()
  await page.getByRole('button', { name: 'Instruções & apps' }).click()
  await page.getByPlaceholder(/^Ex.: Somos uma empresa/).fill('Termine cada resposta com um provérbio.')
  await page.getByLabel('Enviar estas instruções em todas as mensagens').check()
  await page.getByRole('button', { name: 'Salvar instruções' }).click()
  await page.getByText('Salvo e ATIVO (39 caracteres).').waitFor()
  await page.getByRole('button', { name: 'Voltar ao app' }).click()

  await newThread(page, 'Portugal')
  await send(page, 'Quantas pessoas moram em Lisboa?')
  await waitForReply(page)
  const [{ body }] = api.requests.filter(({ body }) => body.stream)
  const systemMessages = JSON.stringify(body.messages.filter(({ role }) => role === 'system'))
  expect(systemMessages).toContain('Termine cada resposta com um provérbio.')
  expect(systemMessages).toContain('Lisboa tem 545 mil habitantes')
  await conversation(page).getByRole('button', { name: 'Fontes' }).click()
  await page.getByRole('dialog').getByRole('link', { name: 'Lisboa' }).waitFor()
})

test('a reload opens the console again, unless the person has opened a thread before their role is known', async () => {
  const { url, invite } = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, url, ana, invite)
  await newThread(page, 'Portugal')
  await goToGrid(page)
  await page.getByRole('button', { name: 'Admin', exact: true }).click()
  const inConsole = page.getByRole('button', { name: 'Voltar ao app' })
  await inConsole.waitFor()
  await page.reload()
  await inConsole.waitFor()

  const signedIn = newGate()
  await page.route(/identitytoolkit|securetoken/, route => signedIn.opened.then(() => route.continue()))
  await page.reload()
  await openThread(page, 'Portugal')
  signedIn.open()
  await expect.poll(() => page.evaluate(() => sessionStorage.getItem('vx_resume_admin'))).toBeNull()
  expect(await page.getByLabel('Título da thread').inputValue()).toBe('Portugal')
})
