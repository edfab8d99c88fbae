import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Locator,
  type Page,
} from 'playwright-core'
import { expect } from 'vitest'
import { findBrowser, findProgram } from '../service/browser'
import { atTheEnd, type RunningService, startService } from './basics'

export { atTheEnd, newGate, newTestSequence, type RunningService, temporaryFolder } from './basics'

/** `VELMORA_COPIES=2` runs the journeys against two copies of the service, with stand-ins for the hosted project and database. */
const COPIES = Number(process.env.VELMORA_COPIES ?? 0)

export const startVelmora = async (environment: Record<string, string> = {}): Promise<RunningService> =>
  COPIES && environment.VELMORA_ACCOUNTS !== 'device'
    ? (await import('./copies/service-copies')).startCopies(environment, COPIES)
    : startService(environment)

/** The headless shell takes half the time of the full browser, so it is preferred where it is installed. */
const browserPath = () => {
  const path = findProgram('chromium-headless-shell') ?? findBrowser()
  if (!path) throw new Error('The journeys need Chromium on the PATH (Debian: apt-get install chromium).')
  return path
}

let browser: Promise<Browser> | undefined

/** `LATE_FRAMES=250` delays each frame by 250 ms, to imitate an overloaded machine. */
const FRAME_DELAY_MS = Number(process.env.LATE_FRAMES ?? 0)

const delayFrames = (delayMs: number) => {
  const requestFrame = window.requestAnimationFrame
  const cancelled = new Set<number>()
  window.requestAnimationFrame = draw => {
    const id = requestFrame(() => setTimeout(() => cancelled.delete(id) || draw(performance.now()), delayMs))
    return id
  }
  window.cancelAnimationFrame = id => void cancelled.add(id)
}

const applyFrameDelay = async (context: BrowserContext) => {
  if (!FRAME_DELAY_MS) return
  await context.addInitScript(delayFrames, FRAME_DELAY_MS)
  for (const page of context.pages()) await page.evaluate(delayFrames, FRAME_DELAY_MS)
}

/** Resolves after the next frame, in which the page draws changes. Call it before reading something without waiting for it. */
export const nextFrame = (page: Page) => page.evaluate(() => new Promise<number>(requestAnimationFrame))

let isPatched = false

/** Makes each action wait for the next frame, since a person also sees the result of a click before doing the next thing. */
const waitAfterActions = (page: Page) => {
  if (isPatched) return
  isPatched = true
  const everyLocator: Locator = Object.getPrototypeOf(page.locator('html'))
  for (const name of ['click', 'press', 'fill', 'selectOption', 'setChecked', 'check'] as const) {
    const act: (...args: never[]) => Promise<unknown> = everyLocator[name]
    Object.assign(everyLocator, {
      async [name](this: Locator, ...given: never[]) {
        const answer = await act.apply(this, given)
        // The click may have closed the page, or opened another.
        await nextFrame(this.page()).catch(() => {})
        return answer
      },
    })
  }
}

/** Makes tests use the pages of a browser context like a person, who sees the result of each action before the next one. */
export const prepareContext = async (context: BrowserContext) => {
  context.setDefaultTimeout(30_000)
  context.on('page', waitAfterActions)
  context.pages().forEach(waitAfterActions)
  await applyFrameDelay(context)
}

/** Takes a page offline, and returns once others notice. Retries, since a page that is reconnecting keeps its connection. */
export const goOffline = async (page: Page, untilNoticed: () => Promise<unknown>) => {
  for (let tries = 4; ; tries--) {
    await page.context().setOffline(true)
    try {
      return await untilNoticed()
    } catch (problem) {
      if (!tries) throw problem
    }
    await page.context().setOffline(false)
  }
}

const launchOptions = () => ({
  executablePath: browserPath(),
  args: ['--disable-quic', '--disable-background-networking'],
})

/** Creates a context in the browser that all devices of a test file share. */
const newContext = async (options: BrowserContextOptions) => {
  if (!browser) {
    browser = chromium.launch(launchOptions())
    atTheEnd(async () => (await browser)?.close())
  }
  return (await browser).newContext(options)
}

/** Starts a separate browser, which keeps its data in `folder`. */
const newContextIn = async (folder: string, options: BrowserContextOptions) => {
  const context = await chromium.launchPersistentContext(folder, { ...launchOptions(), ...options })
  atTheEnd(() => context.close())
  return context
}

/** Creates a browser context, which stands for a device of its own. Errors in its pages fail the test at the end. */
export const newDevice = async (extraOptions: BrowserContextOptions = {}, folder?: string): Promise<BrowserContext> => {
  const options: BrowserContextOptions = {
    locale: 'pt-BR',
    viewport: { width: 1440, height: 900 },
    // Tests can't watch or change requests that a service worker answers.
    serviceWorkers: 'block',
    ...extraOptions,
  }
  const context = await (folder ? newContextIn(folder, options) : newContext(options))
  await prepareContext(context)
  if (COPIES) await (await import('./copies/hosted-project')).redirectToStandIn(context)
  const errors: string[] = []
  context.on('weberror', error => errors.push(String(error.error().stack ?? error.error())))
  context.on('console', message => {
    if (/Content Security Policy/.test(message.text())) errors.push(message.text())
  })
  atTheEnd(() => expect(errors).toEqual([]))
  return context
}

export interface Person {
  name: string
  email: string
  password: string
}
export const ana: Person = { name: 'Ana Prado', email: 'ana@exemplo.com', password: 'uma senha boa 1' }
export const bruno: Person = { name: 'Bruno Melo', email: 'bruno@exemplo.com', password: 'outra senha boa 2' }

export const submitSignUp = async (page: Page, person: Person, invite: string) => {
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.getByLabel('Nome', { exact: true }).fill(person.name)
  await page.getByLabel('E-mail').fill(person.email)
  await page.getByLabel('Senha', { exact: true }).fill(person.password)
  await page.getByLabel('Confirmar senha').fill(person.password)
  await page.getByLabel('Código de convite').fill(invite)
  await page.getByRole('button', { name: 'Criar conta' }).click()
}

const waitForSignIn = (page: Page) => page.locator('#loginOverlay').waitFor({ state: 'detached' })

export const skipQuestions = (page: Page) => page.getByRole('button', { name: 'Pular', exact: true }).click()

/** Signs up in the page, skips the onboarding, and marks the tour as taken, which would start at the next load. */
export const register = async (page: Page, person: Person, invite: string) => {
  const account = page.waitForResponse(/accounts:signUp/)
  await submitSignUp(page, person, invite)
  const { localId, idToken } = await (await account).json()
  await skipQuestions(page)
  await updateProfile(page.url(), localId, idToken, { toured: true })
  await waitForSignIn(page)
}

export const signUp = async (page: Page, url: string, person: Person, invite: string) => {
  await page.goto(url)
  await register(page, person, invite)
}

export const callService = async (url: URL, body: object, token = '', method = 'POST') => {
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
  const answer = await fetch(url, { method, headers, body: JSON.stringify(body) })
  if (!answer.ok) throw new Error(`${url.pathname} answered ${answer.status}: ${await answer.text()}`)
  return answer.json()
}

const updateProfile = (service: string, uid: string, token: string, fields: object) =>
  callService(new URL(`/users/${uid}/profile.json?auth=${token}`, service), fields, '', 'PATCH')

/** Creates an account without the page, with onboarding and tour marked as done. */
export const makeAccount = async (service: string, { name, email, password }: Person, invite: string) => {
  const credentials = { email, password, returnSecureToken: true }
  const accounts = new URL('/identitytoolkit.googleapis.com/v1/accounts:signUp', service)
  const { localId, idToken } = await callService(accounts, credentials)
  const profile = { name, nickname: name, lang: 'pt', country: 'BR', onboarded: true, toured: true }
  await updateProfile(service, localId, idToken, profile)
  if (invite) await callService(new URL('/claim-invite', service), { code: invite }, idToken)
}

/** Creates an account and signs in, for journeys that aren't about the sign-up. */
export const signInNewAccount = async (page: Page, url: string, person: Person, invite: string) => {
  await makeAccount(url, person, invite)
  await signIn(page, url, person)
}

export const signIn = async (page: Page, url: string, person: Person) => {
  await page.goto(url)
  await page.getByLabel('E-mail').fill(person.email)
  await page.getByLabel('Senha', { exact: true }).fill(person.password)
  await page.getByRole('button', { name: 'Entrar', exact: true }).click()
  await waitForSignIn(page)
}

export const signOut = async (page: Page) => {
  await page.locator('.person .face').click()
  await page.getByRole('button', { name: 'Sair' }).click()
  await page.getByRole('button', { name: 'Entrar', exact: true }).waitFor()
}
