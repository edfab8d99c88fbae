import { expect, test } from 'vitest'
import { ana, bruno, newDevice, type Person, signUp, startVelmora, temporaryFolder } from './kit'

const clara: Person = { name: 'Clara Reis', email: 'clara@exemplo.com', password: 'mais uma senha 3' }

test('an organisation gets an admin, who invites a member by e-mail', async () => {
  const { url, invite } = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const founder = await (await newDevice()).newPage()
  await signUp(founder, url, ana, invite)
  const openConsole = async (page: typeof founder, tab: string) => {
    await page.getByRole('button', { name: 'Admin', exact: true }).click()
    await page.getByRole('navigation').getByRole('button', { name: tab, exact: true }).click()
  }

  // Bruno signs up with a typed code, and belongs to no organisation.
  await openConsole(founder, 'Convites')
  await founder.getByLabel('Código', { exact: true }).fill(' bem-vindo ')
  await founder.getByRole('button', { name: 'Criar convite' }).click()
  await founder.getByText('BEM-VINDO', { exact: true }).waitFor()
  const manager = await (await newDevice()).newPage()
  await signUp(manager, url, bruno, 'BEM-VINDO')
  expect(await manager.getByRole('button', { name: 'Admin', exact: true }).count()).toBe(0)

  // This unsaved text survives all the steps below.
  const instructions = founder.getByRole('textbox', { name: 'Instruções' })
  const openInstructions = async () => {
    await founder.getByRole('navigation').getByRole('button', { name: 'Plataforma' }).click()
    await founder.getByRole('button', { name: 'Instruções & apps' }).click()
  }
  await openInstructions()
  await instructions.fill('Responda com calma.')
  await founder.getByRole('navigation').getByRole('button', { name: 'Organização' }).click()
  await founder.getByLabel('Nome da empresa').fill('Aurora Editora')
  await founder.getByRole('button', { name: 'Criar empresa' }).click()
  await founder.getByRole('button', { name: /^Aurora Editora/ }).click()
  await founder.getByRole('button', { name: 'Definir admin' }).click()
  await founder.getByRole('dialog').getByRole('textbox').fill(bruno.email)
  await founder.getByRole('button', { name: 'Salvar', exact: true }).click()
  // Nothing proves whose e-mail address it is, so the SuperAdmin has to confirm it.
  await founder.getByRole('button', { name: 'Sim, é ela' }).click()
  await founder.getByText('Feito. Usuário definido como Admin de empresa.').waitFor()
  await founder.getByRole('button', { name: 'OK' }).click()

  // The preview as an organisation's admin is read-only: a change would apply to the SuperAdmin's own scope.
  await founder.getByRole('button', { name: 'Ver como admin' }).click()
  await founder.getByRole('navigation').getByRole('button', { name: 'Convites' }).click()
  await founder.getByLabel('Código', { exact: true }).fill('ENGANO')
  await founder.getByRole('button', { name: 'Convidar membro' }).click()
  await founder.getByText('Você está só olhando.').waitFor()
  await founder.getByRole('button', { name: 'OK' }).click()
  await founder.getByRole('button', { name: 'Voltar a ver como SuperAdmin' }).click()
  await founder.getByRole('navigation').getByRole('button', { name: 'Convites' }).click()
  await founder.getByText('BEM-VINDO', { exact: true }).waitFor()
  expect(await founder.getByText('ENGANO', { exact: true }).count()).toBe(0)
  await openInstructions()
  expect(await instructions.inputValue()).toBe('Responda com calma.')

  await manager.reload()
  await openConsole(manager, 'Usuários')
  const inviteAs = manager.getByLabel('Perfil de quem entrar')
  await manager.getByRole('button', { name: 'Convidar membro' }).click()
  await inviteAs.selectOption('orgadmin')
  await manager.getByLabel('E-mails').fill('vice@exemplo.com')
  await manager.getByRole('button', { name: 'Gerar convites' }).click()
  await manager.getByRole('button', { name: 'Fechar' }).last().click()
  // The next people aren't invited as admins, too.
  await manager.getByRole('button', { name: 'Convidar membro' }).click()
  expect(await inviteAs.inputValue()).toBe('member')
  await manager.getByLabel('E-mails').fill(`${clara.email}, sem-arroba`)
  await manager.getByRole('button', { name: 'Gerar convites' }).click()
  await manager.getByText('Digite um e-mail completo.').waitFor()
  const code = await manager.locator('.made-invites code').innerText()

  const member = await (await newDevice()).newPage()
  await signUp(member, url, clara, code)
  await manager.getByRole('navigation').getByRole('button', { name: 'Usuários' }).click()
  const row = manager.getByRole('row', { name: /Clara Reis/ })
  await row.waitFor()
  expect(await row.getByRole('combobox').inputValue()).toBe('member')

  // Saving a person's quotas unchanged stores nothing, so they still follow later changes of the role.
  const messages = manager.getByLabel('msgs/dia')
  for (const limit of ['5', '7']) {
    await manager.getByRole('button', { name: 'Perfis e cotas' }).click()
    await messages.fill(limit)
    await manager.getByRole('button', { name: 'Salvar perfil' }).click()
    await manager.getByText('Perfil salvo.').waitFor()
    await manager.getByRole('button', { name: 'Lista de usuários' }).click()
    await row.getByRole('button', { name: /^Clara Reis/ }).click()
    await manager.getByRole('button', { name: 'Ajustar cotas deste usuário' }).click()
    await expect.poll(() => messages.inputValue()).toBe(limit)
    await manager.getByRole('button', { name: 'Salvar cota' }).click()
    await messages.waitFor({ state: 'detached' })
  }

  // Another window creates a second organisation, with the same name. This one knows only the first, and still asks which one a
  // role is for.
  const other = await founder.context().newPage()
  await other.goto(url)
  await openConsole(other, 'Organização')
  await other.getByLabel('Nome da empresa').fill('Aurora Editora')
  await other.getByRole('button', { name: 'Criar empresa' }).click()
  const second = other.getByRole('button', { name: /^Aurora Editora/ }).nth(1)
  await second.click()
  // Bruno would leave the first organisation, so he stays its admin.
  await other.getByRole('button', { name: 'Definir admin' }).click()
  await other.getByRole('dialog').getByRole('textbox').fill(bruno.email)
  await other.getByRole('button', { name: 'Salvar', exact: true }).click()
  await other.getByRole('dialog', { name: 'já é da empresa' }).getByRole('button', { name: 'Cancelar' }).click()
  await founder.getByRole('navigation').getByRole('button', { name: 'Usuários' }).click()
  await founder
    .getByRole('row', { name: /Clara Reis/ })
    .getByRole('combobox')
    .selectOption('orgadmin')
  const offered = founder.getByRole('dialog').getByRole('option')
  await expect.poll(async () => new Set(await offered.allTextContents()).size).toBe(2)
  await founder.getByRole('dialog').getByRole('button', { name: 'Salvar' }).click()
  await founder.getByRole('dialog').waitFor({ state: 'detached' })
  // Bruno's list still shows Clara as a member. Removing her has to wait until he has seen that she is an admin now.
  await row.getByRole('combobox').selectOption('domestic')
  await manager.getByRole('dialog').getByRole('button', { name: 'Remover' }).click()
  await manager.getByText('O papel ou a empresa desta pessoa mudou há pouco.').waitFor()
  await manager.getByRole('button', { name: 'OK' }).click()
  await expect.poll(() => row.getByRole('combobox').inputValue()).toBe('orgadmin')

  // Bruno's open page still shows his organisation, although he now administers the platform.
  await founder.getByRole('navigation').getByRole('button', { name: 'SuperAdmins' }).click()
  await founder.getByLabel('E-mail').fill(bruno.email)
  for (const place of [founder, founder.getByRole('dialog')]) {
    await place.getByRole('button', { name: 'Promover a SuperAdmin' }).click()
  }
  await founder.getByRole('button', { name: 'Sim, é ela' }).click()
  await founder.getByText('Feito.').waitFor()
  await manager.getByRole('navigation').getByRole('button', { name: 'Convites' }).click()
  await manager.getByLabel('Código', { exact: true }).fill('AURORA')
  await manager.getByRole('button', { name: 'Convidar membro' }).click()
  await manager.getByText('Seu papel mudou desde que esta página foi aberta.').waitFor()
})
