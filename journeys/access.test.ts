import axe from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { goToGrid, newThread, send, waitForReply } from './conversation'
import { ana, newDevice, signInNewAccount, startVelmora, submitSignUp, temporaryFolder } from './kit'

/** Finds serious accessibility problems on the current screen. */
const barriers = async (page: Page) => {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  // Colours can only be judged once transitions have ended. Animations that follow scrolling never end, and are left out.
  await page.evaluate(() => {
    const transitions = document.getAnimations().filter(({ timeline }) => timeline === document.timeline)
    return Promise.allSettled(transitions.map(({ finished }) => finished))
  })
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: typeof axe }).axe.run({ resultTypes: ['violations'] }),
  )
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ target, html }) => `${id}: ${target} ${html.slice(0, 200)}`))
}

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click()
const menu = (page: Page, name: string) => page.locator('.side').getByRole('button', { name, exact: true }).click()

// axe checks each screen, which takes long on a busy machine.
vi.setConfig({ testTimeout: 240_000 })

const DEVICES: [string, Parameters<typeof newDevice>[0]][] = [
  ['a computer', {}],
  ['a phone', { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }],
]

test.each(DEVICES)('no screen on %s has accessibility problems, in light or dark mode', async (_, device) => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice(device)).newPage()
  const isPhone = !!device?.isMobile
  const found: Record<string, string[]> = {}
  const check = async (name: string) => {
    const problems = await barriers(page)
    if (problems.length) found[name] = problems
  }
  const side = async (name: string) => {
    if (isPhone) await press(page, 'Abrir menu')
    await menu(page, name)
  }

  await page.goto(velmora.url)
  await page.getByLabel('E-mail').waitFor()
  await check('sign-in')
  await submitSignUp(page, ana, velmora.invite)
  await press(page, 'Designer')
  await check('first question')
  await press(page, 'Continuar')
  await press(page, /^Gerar/)
  await press(page, 'Concluir')
  await page.getByText('Quer um tour guiado rápido').click()
  await press(page, 'Próximo')
  await check('tour')
  await press(page, 'Pular tour')

  await newThread(page, 'Uma conversa')
  await send(page, 'Olá')
  await waitForReply(page)
  await check('thread')
  await send(page, '/estruturar Mudar de casa')
  await press(page, 'Trilha')
  await page.locator('.mermaid svg').waitFor()
  await check('trail')
  await page.keyboard.press('Escape')
  await check('plan')
  await page.getByTitle(/^Configurações da IA/).click()
  await check('models')
  await page.keyboard.press('Escape')
  await goToGrid(page)
  await check('grid')
  // Phones zoom in when a field with text below 16 px gets the focus.
  for (const field of isPhone ? await page.getByRole('article').getByRole('textbox').all() : []) {
    await field.focus()
    expect(await field.evaluate(one => Number.parseFloat(getComputedStyle(one).fontSize))).toBeGreaterThanOrEqual(16)
  }
  for (const filter of ['Favoritos', 'Tags', 'Arquivados', 'Threads']) {
    await side(filter)
    await check(filter)
  }
  await side('Configurações')
  for (const tab of await page.getByRole('tab').all()) {
    await tab.click()
    await check(`settings, ${await tab.innerText()}`)
  }
  await page.getByRole('tab', { name: 'MCP' }).click()
  await press(page, 'Abrir painel MCP')
  await page.getByText('Recomendados pelo Velmora').waitFor()
  await check('tool servers')
  await page.keyboard.press('Escape')
  await press(page, 'Ana Prado')
  await press(page, 'Meu perfil')
  await check('profile')
  await page.keyboard.press('Escape')

  if (isPhone) await press(page, 'Abrir menu')
  await press(page, 'Alternar claro/escuro')
  await check('dark grid')
  await page.getByRole('button', { name: 'Abrir: Uma conversa' }).click()
  await check('dark thread')
  expect(found).toEqual({})
})

test.each(DEVICES)('the admin console on %s has no accessibility problems', async (_, device) => {
  const { url, invite } = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice(device)).newPage()
  const found: Record<string, string[]> = {}
  const check = async (name: string) => {
    const problems = await barriers(page)
    if (problems.length) found[name] = problems
  }
  const openMenu = () => device?.isMobile && press(page, 'Abrir menu')
  await signInNewAccount(page, url, ana, invite)
  for (const tab of ['Admin', 'Convites', 'Organização']) {
    await openMenu()
    await menu(page, tab)
    await check(tab)
  }
  await openMenu()
  await menu(page, 'Plataforma')
  await menu(page, 'Usuários')
  await check('people')
  await press(page, /^Ana Prado.*@/)
  await check('one person')
  expect(found).toEqual({})
})
