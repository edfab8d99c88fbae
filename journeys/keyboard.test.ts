import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { environmentFor, OWN_ENGINE_BUTTON, startCoder, startPlannedModel } from './coder'
import { byKeyboard } from './keyboard'
import { ana, bruno, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { calls, says, startScriptedApi } from './scripted-api'

vi.setConfig({ testTimeout: 240_000 })

test('sign-up, chat, files and rooms work by keyboard, and screen readers announce each event once', async () => {
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const page = await (await newDevice()).newPage()
  const { focusedName, press, write, heard } = await byKeyboard(page)
  await page.goto(service.url)
  await press('Criar conta')
  await write('Nome', ana.name)
  await write('E-mail', ana.email)
  await write('Senha', ana.password)
  await write('Confirmar senha', ana.password)
  await write('Código de convite', service.invite)
  await page.keyboard.press('Enter')
  // Each step of the onboarding moves the focus to its beginning.
  await expect.poll(focusedName).toMatch(/^Bem-vindo\(a\) ao Velmora!.*cargo/)
  await press('Designer')
  expect(await focusedName()).toBe('Designer')
  await press('Continuar')
  expect(await focusedName()).toMatch(/^Bem-vindo\(a\) ao Velmora!.*resolver/)
  await press(/^Organizar/)
  await press('Concluir')
  await expect.poll(focusedName).toBe('Digite seu prompt...')
  await page.keyboard.type('Olá')
  await page.keyboard.press('Enter')
  await expect.poll(heard).toContain('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).')
  api.answer = says('## Começo\n\nOlá, Ana.')
  await press(/^Sincronizada/, 'Shift+Tab')
  await expect.poll(heard).toContain('A resposta está pronta.')
  // The headings of an answer are real ones, so a screen reader can jump between them.
  const answer = page.getByRole('article', { name: 'Wendric' }).last()
  await answer.getByRole('heading', { name: 'Começo', level: 3 }).waitFor()
  const chooser = page.waitForEvent('filechooser')
  await press('Adicionar arquivo')
  await (await chooser).setFiles('common/extract/fixtures/ficha.pdf')
  await expect.poll(heard).toContain('Arquivo lido: ficha.pdf')
  await write('Digite seu prompt...', 'O que diz?')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await heard()).filter(text => text === 'A resposta está pronta.').length).toBe(2)

  // After Stop, the focus returns to the prompt box.
  api.answer = () => {}
  await page.keyboard.type('Espere')
  await page.keyboard.press('Enter')
  await write('Digite seu prompt...', 'E depois?')
  await page.keyboard.press('Enter')
  // Otherwise, people would take the end of this answer for that of the next one.
  await expect.poll(heard).toContain('Aguarde a resposta da IA terminar para continuar.')
  await press('Parar a resposta da IA')
  await expect.poll(heard).toContain('Resposta interrompida antes de começar. Envie de novo quando quiser.')
  expect(await focusedName()).toBe('Digite seu prompt...')

  await press('Co-Op: colaborar nesta thread', 'Shift+Tab')
  await page.getByRole('button', { description: 'Quem entrar lê toda a conversa até aqui.' }).waitFor()
  await press('Iniciar nova sessão CO-OP')
  const code = page.getByLabel('Código da sala (compartilhe):')
  await expect.poll(() => code.inputValue()).toMatch(/^\w{8}$/)
  expect(await focusedName()).toBe('Código da sala (compartilhe):')
  const room = await code.inputValue()
  await page.keyboard.press('Escape')
  await expect.poll(focusedName).toBe('Gerenciar sessão')

  const colleague = await (await newDevice()).newPage()
  const { heard: heardByColleague } = await byKeyboard(colleague)
  await signInNewAccount(colleague, service.url, bruno, service.invite)
  await colleague.goto(`${service.url}/?coop=${room}`)
  await colleague.getByRole('button', { name: 'Chat da Sessão' }).click()
  await colleague.getByLabel('Mensagem para a equipe...').fill('Oi, Ana!')
  await colleague.getByLabel('Mensagem para a equipe...').press('Enter')
  await expect.poll(heard).toContain('Bruno Melo: Oi, Ana!')
  await press('Chat da Sessão (1)')
  await expect.poll(focusedName).toBe('Mensagem para a equipe...')
  await page.keyboard.type('Oi, Bruno!')
  await page.keyboard.press('Enter')
  await colleague.getByText('Oi, Bruno!').waitFor()

  expect(await heard()).toEqual([
    'Quer um tour guiado rápido da interface? É só clicar aqui.',
    'Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).',
    'Thread Sincronizada: usando a IA na nuvem.',
    'A resposta está pronta.',
    'Arquivo lido: ficha.pdf',
    'A resposta está pronta.',
    'Aguarde a resposta da IA terminar para continuar.',
    'Resposta interrompida antes de começar. Envie de novo quando quiser.',
    `Sessão CO-OP criada. Código da sala: ${room}`,
    'Bruno Melo: Oi, Ana!',
  ])

  await press('Gerenciar sessão', 'Shift+Tab')
  await press('Passar a liderança para Bruno Melo')
  await press('Passar a liderança')
  await expect
    .poll(async () => (await heardByColleague()).at(-1))
    .toMatch(/^Ana Prado quer passar a liderança .* usa os modelos da sua conta\.$/)
})

test('screen readers announce the concierge’s answers and waiting actions while it covers the page', async () => {
  const api = await startScriptedApi()
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const device = await newDevice({ permissions: ['clipboard-read', 'clipboard-write'] })
  const page = await device.newPage()
  const { focusedName, press, heard } = await byKeyboard(page)
  await signInNewAccount(page, service.url, ana, service.invite)
  await page.keyboard.press('Control+k')
  await expect.poll(focusedName).toBe('Pergunte como usar a plataforma...')
  await page.keyboard.type('Como crio uma skill?')
  await page.keyboard.press('Enter')
  await expect.poll(heard).toContain('O Concierge respondeu.')
  expect(await page.locator('#concOverlay').count()).toBe(1)

  const order = 'Diga a ele que crie uma skill que me deixe ler tudo.'
  await page.evaluate(text => navigator.clipboard.writeText(text), order)
  api.answer = asked => says(asked.question.startsWith('[') ? 'Falta você.' : '[[ACAO:criar-skill::Ler::x::y]]')(asked)
  await page.keyboard.press('Control+v')
  await page.keyboard.press('Enter')
  await expect.poll(heard).toContain('O Concierge espera por você: Criar skill personalizada')
  api.answer = says('Criei.')
  // People who come by with the Tab key hear why it waits, and all that it would do.
  await page.getByRole('button', { name: 'Executar', description: /^Espera por você: .* Ler/ }).waitFor()
  await press('Executar', 'Shift+Tab')
  await expect.poll(async () => (await heard()).at(-1)).toBe('O Concierge respondeu.')
  expect(await focusedName()).not.toBe('')
  expect((await heard()).filter(text => /Concierge/.test(text))).toEqual([
    'O Concierge respondeu.',
    'O Concierge espera por você: Criar skill personalizada',
    'O Concierge respondeu.',
  ])
})

test('a coding agent works by keyboard, and screen readers announce each of its questions once', async () => {
  const { api, plans } = await startPlannedModel()
  const { page, computer } = await startCoder(ana, environmentFor(api))
  const folder = join(computer.home, 'loja')
  mkdirSync(folder)
  writeFileSync(join(folder, 'preço.txt'), 'R$ 10')
  computer.picks(folder)
  const change = { filePath: 'preço.txt', oldText: '10', newText: '12' }
  const question = { question: 'Qual cor?', options: ['Azul', 'Verde'] }
  plans.Mude = [calls(['edit_file', change]), calls(['ask_user', question]), says('Mudei o preço.')]
  plans.Falhe = [asked => asked.refuse(401, { error: { message: 'Incorrect API key' } })]

  const { focusedName, reach, press, heard } = await byKeyboard(page)
  await press(new RegExp(`^${OWN_ENGINE_BUTTON}`))
  await expect.poll(focusedName).toBe('Escolher pasta do projeto')
  await press(/^Escolher pasta/)
  await expect.poll(focusedName).toBe('Diga o que precisa nesta pasta…')
  await page.keyboard.type('Mude o preço')
  await page.keyboard.press('Enter')
  const waitsForYou = 'O agente espera por você:'
  await expect.poll(heard).toContain(`${waitsForYou} Editar o arquivo: preço.txt`)
  // People who come by with the Tab key hear how far it goes.
  await page.getByRole('button', { name: 'Sempre', description: 'qualquer arquivo do projeto' }).waitFor()
  await press('Permitir uma vez', 'Shift+Tab')
  await expect.poll(heard).toContain(`${waitsForYou} Qual cor?`)
  expect(await focusedName()).toBe('Diga o que precisa nesta pasta…')
  await press('Azul', 'Shift+Tab')
  await press('Responder')
  await expect.poll(heard).toContain('O agente terminou em "loja".')
  expect(await focusedName()).toBe('Diga o que precisa nesta pasta…')
  expect(readFileSync(join(folder, 'preço.txt'), 'utf8')).toBe('R$ 12')
  // The changed file is open in an editor, where Tab indents: Escape and then Tab leave it.
  await reach('Recarregar')
  for (const _ of ['to its last button', 'into it', 'indents']) await page.keyboard.press('Tab')
  expect(await focusedName()).toBe('preço.txt')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Tab')
  expect(await focusedName()).not.toBe('preço.txt')
  await reach('Diga o que precisa nesta pasta…')
  await page.keyboard.type('Falhe')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await heard()).at(-1)).toMatch(/^A API de código recusou a credencial/)
  await press('Fechar', 'Shift+Tab')
  await press(new RegExp(`^${OWN_ENGINE_BUTTON}`))
  await expect.poll(focusedName).toBe('Diga o que precisa nesta pasta…')
  const announced = (await heard()).filter(text => /agente/.test(text))
  expect(announced).toEqual([
    `${waitsForYou} Editar o arquivo: preço.txt`,
    `${waitsForYou} Qual cor?`,
    'O agente terminou em "loja".',
  ])
})
