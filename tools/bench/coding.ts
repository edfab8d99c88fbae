import { chromium, type Page } from 'playwright-core'
import type { EngineEvent } from '../../common/coding'
import { startService } from './service'

const TOOL_LINES = 2000
const TOKENS = 1000
/** How many tokens arrive between two frames. */
const TOKENS_PER_FRAME = 5
const FRAMES = 200
const ROUNDS = 3

const ms = (time: number) => `${time.toFixed(2)} ms`

type EngineWindow = { tellEngine(event: EngineEvent | object): void }

/** Replaces the desktop's functions by an engine whose events the benchmark sends with `tellEngine`. */
const pretendDesktop = () => {
  const listeners: ((event: object) => void)[] = []
  const nothing = async () => ({ ok: true })
  const answers: [RegExp, unknown][] = [
    [/\/session$/, { id: 's' }],
    [/prompt$/, { ok: true, turno: 1 }],
    [/fs\.list|message/, []],
    [/trajectory/, { entradas: [], stats: null }],
  ]
  const code: Record<string, unknown> = {
    status: async () => ({ ativo: false, port: null, cwd: null, local: false, motor: 'harness', sessions: [] }),
    request: async (_: string, route: string) => answers.find(([known]) => known.test(route))?.[1] ?? { ok: true },
    onEvent: (listener: (event: object) => void) => void listeners.push(listener),
    tokenHas: async () => true,
    pickFolder: async () => '/home/ana/loja',
    logErros: async () => [],
    gitStatus: async () => ({ ok: false, semGit: true }),
  }
  Object.assign(window, {
    tellEngine: (event: object) => {
      for (const listener of listeners) listener(event)
    },
    velmoraDesktop: {
      platform: 'linux',
      version: '1.0.0',
      checkUpdate: async () => ({ tem: false }),
      setAccount: nothing,
    },
    velmoraCode: new Proxy(code, { get: (all, name: string) => all[name] ?? nothing }),
  })
}

const openProject = async (page: Page, url: string) => {
  await page.goto(url)
  await page.locator('#gate-email').fill('bench@exemplo.com')
  await page.locator('#gate-password').fill('uma senha boa')
  await page.getByRole('button', { name: 'Entrar' }).click()
  await page.locator('#loginOverlay').waitFor({ state: 'detached' })
  await page.waitForTimeout(2000)
  await page.keyboard.press('Escape')
  await page
    .getByRole('button', { name: /Código\/Terminal/ })
    .first()
    .click()
  await page.getByTitle('Escolher pasta').first().click()
  await page.getByText('Tudo pronto em').waitFor()
  await page.locator('#codePrompt').fill('Arrume tudo')
  await page.keyboard.press('Enter')
  await page.evaluate(async lines => {
    const { tellEngine } = window as unknown as EngineWindow
    for (let line = 0; line < lines; line++) {
      const data = { sessionID: 's', turno: 1, callID: `c${line}` }
      const input = { path: `src/parte${line}/arquivo.ts` }
      tellEngine({ type: 'session.next.tool.called', data: { ...data, tool: 'read_file', title: '', input, args: {} } })
      tellEngine({ type: 'session.next.tool.success', data })
      if (line % 100 === 0) await new Promise(requestAnimationFrame)
    }
  }, TOOL_LINES)
  await page.waitForTimeout(3000)
}

const PARTS = { all: 'TaskDuration', script: 'ScriptDuration', style: 'RecalcStyleDuration', layout: 'LayoutDuration' }
type Work = Record<keyof typeof PARTS, number>

/** Returns the work of the page's main thread for one of `many` things, in ms: the least of several rounds. */
const measure = async (page: Page, many: number, act: (round: number) => Promise<void>) => {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const read = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return Object.values(PARTS).map(name => metrics.find(one => one.name === name)!.value * 1000)
  }
  let best: number[] | undefined
  for (let round = 0; round < ROUNDS; round++) {
    const before = await read()
    await act(round)
    const work = (await read()).map((time, part) => (time - before[part]) / many)
    if (!best || work[0] < best[0]) best = work
  }
  return Object.fromEntries(Object.keys(PARTS).map((part, at) => [part, best![at]])) as Work
}

const showPlainTokens = async ([tokens, atOnce]: number[]) => {
  const text = document.querySelector('p')!
  text.textContent = ''
  for (let token = 0; token < tokens; token++) {
    text.textContent += ` palavra${token}`
    if (token % atOnce === atOnce - 1) await new Promise(requestAnimationFrame)
  }
}

const showAgentTokens = async ([tokens, atOnce, round]: number[]) => {
  const { tellEngine } = window as unknown as EngineWindow
  const data = { sessionID: 's', turno: 1, assistantMessageID: 'm', textID: `t${round}` }
  for (let token = 0; token < tokens; token++) {
    tellEngine({ type: 'session.next.text.delta', data: { ...data, delta: ` palavra${token}` } })
    if (token % atOnce === atOnce - 1) await new Promise(requestAnimationFrame)
  }
}

const scroll = async (frames: number) => {
  const list = document.querySelector('.messages')!
  list.scrollTop = list.scrollHeight
  for (let frame = 0; frame < frames; frame++) {
    list.scrollTop -= 200
    await new Promise(requestAnimationFrame)
  }
}

/** Measures what a token of an agent costs below thousands of tool lines, against plain text in an empty page. */
export default async () => {
  const service = await startService()
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const context = await browser.newContext({ locale: 'pt-BR', viewport: { width: 1440, height: 900 } })
    const empty = await context.newPage()
    await empty.setContent('<!doctype html><p style="width: 640px; font: 15px/1.65 sans-serif">')
    const plain = await measure(empty, TOKENS, () => empty.evaluate(showPlainTokens, [TOKENS, TOKENS_PER_FRAME]))
    await empty.close()

    await context.addInitScript(pretendDesktop)
    const page = await context.newPage()
    await openProject(page, service.url)
    const rows: Record<string, Work> = {
      'a token of plain text in an empty page': plain,
      'a token of the agent': await measure(page, TOKENS, round =>
        page.evaluate(showAgentTokens, [TOKENS, TOKENS_PER_FRAME, round]),
      ),
      'a frame while scrolling': await measure(page, FRAMES, () => page.evaluate(scroll, FRAMES)),
    }
    console.log(
      `A project with ${TOOL_LINES} tool lines; ${TOKENS} tokens in one paragraph, ${TOKENS_PER_FRAME} a frame`,
    )
    console.table(
      Object.entries(rows).map(([what, { all, script, style, layout }]) => ({
        what,
        'all work': ms(all),
        script: ms(script),
        style: ms(style),
        layout: ms(layout),
        'paint and the rest': ms(all - script - style - layout),
        'against plain text': (all / plain.all).toFixed(2),
      })),
    )
  } finally {
    await browser.close()
    await service.stop()
  }
}
