import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { conversation, newThread, openThread, replyEnds, send } from './conversation'
import { ana, newDevice, signUp, startVelmora, temporaryFolder } from './kit'
import { type Asked, says, startScriptedApi } from './scripted-api'

const card = (page: Page) => page.locator('.estrutura-card')
const branchNames = (page: Page) =>
  card(page)
    .getByTitle('Nome do ramo')
    .evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value))

test('a plan is asked for, edited, and carried out by branch and as a whole', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signUp(page, service.url, ana, service.invite)
  await newThread(page, 'Lançamento')
  await page.keyboard.press('Control+Shift+M')
  await send(page, 'Lançar o app de leitura')
  await expect.poll(() => branchNames(page)).toEqual(['Objetivo', 'Caminhos', 'Riscos'])

  await card(page).getByTitle('Nome do ramo').nth(1).fill('Canais')
  await card(page).getByLabel('Próximo passo sugerido').first().fill('Escolher o canal')
  // The pause after the last letter is over.
  await page.waitForTimeout(1500)
  await page.reload()
  await expect.poll(() => branchNames(page)).toEqual(['Objetivo', 'Canais', 'Riscos'])

  await card(page).getByRole('button', { name: 'Responder só este ramo' }).nth(1).click()
  await card(page).getByText('executado: ramo: Canais').waitFor()
  await conversation(page).locator('summary', { hasText: '▶️ Responda SOMENTE o ramo "Canais"' }).click()
  await conversation(page).getByText('→ Escolher o canal').waitFor()
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  await card(page).getByText('executado: completa').waitFor()
})

test('a plan reaches the thread that asked, can be stopped, and counts as carried out only once an answer came', async () => {
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_A: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const page = await (await newDevice()).newPage()
  await signUp(page, service.url, ana, service.invite)
  const isPlan = ({ body }: Asked) => JSON.stringify(body.messages).includes('MODO ESTRUTURA')
  const plans: ((text: string) => void)[] = []
  const ended: Promise<void>[] = []
  api.answer = asked => {
    if (!isPlan(asked)) return says('Pronto.')(asked)
    ended.push(asked.hungUp)
    plans.push(text => says(text)(asked))
  }
  const nextPlan = async () => {
    await expect.poll(() => plans.length).toBe(1)
    return plans.pop()!
  }

  await newThread(page, 'Mudança')
  await send(page, '/estruturar mudar de casa')
  const stopped = await nextPlan()
  await page.getByRole('button', { name: 'Parar a resposta da IA' }).click()
  await ended[0]
  stopped('')
  await conversation(page).getByText('Resposta interrompida antes de começar.').waitFor()

  await page.getByRole('button', { name: 'Tentar novamente' }).click()
  ;(await nextPlan())('Claro! Aqui vai o plano.')
  // The model is told what it did wrong, while the person goes on elsewhere.
  const again = await nextPlan()
  expect(api.asked.at(-1)!.question).toMatch(/^A resposta acima não veio em JSON válido/)
  await newThread(page, 'Outro assunto')
  again('{"resumo": "Por partes", "ramos": ["Caixas", "Contratos"]}')
  await replyEnds(page)
  expect(await card(page).count()).toBe(0)
  await openThread(page, 'Mudança')
  await expect.poll(() => branchNames(page)).toEqual(['Caixas', 'Contratos'])

  api.answer = asked => asked.refuse(500, { error: { message: 'Sem fôlego' } })
  await card(page).getByRole('button', { name: 'Executar análise completa' }).click()
  const retry = page.getByRole('button', { name: 'Tentar novamente' })
  await retry.waitFor()
  expect(await card(page).getByText('executado').count()).toBe(0)
  api.answer = says('Feito.')
  await retry.click()
  await card(page).getByText('executado: completa').waitFor()
})
