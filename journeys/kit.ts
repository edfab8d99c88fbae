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
import { atTheEnd, type Running, startOne } from './ground'

export { atTheEnd, newGate, newStory, type Running, temporaryFolder } from './ground'

/** `VELMORA_COPIES=2` runs the journeys against two copies of the service, with stand-ins for the hosted project and database. */
const COPIES = Number(process.env.VELMORA_COPIES ?? 0)

export const startVelmora = async (environment: Record<string, string> = {}): Promise<Running> =>
  COPIES && environment.VELMORA_ACCOUNTS !== 'device'
    ? (await import('./copies/several')).startSeveral(environment, COPIES)
    : startOne(environment)

/** The headless shell takes half the time of the full browser, so it is preferred where it is installed. */
const browserPath = () => {
  const path = findProgram('chromium-headless-shell') ?? findBrowser()
  if (!path) throw new Error('The journeys need Chromium on the PATH (Debian: apt-get install chromium).')
  return path
}

let browser: Promise<Browser> | undefined

/** `LATE_FRAMES=250` delays each frame by 250 ms, to imitate an overloaded machine. */
const LATE = Number(process.env.LATE_FRAMES ?? 0)

const delayFrames = (late: number) => {
  const soon = window.requestAnimationFrame
  const ended = new Set<number>()
  window.requestAnimationFrame = draw => {
    const id = soon(() => setTimeout(() => ended.delete(id) || draw(performance.now()), late))
    return id
  }
  window.cancelAnimationFrame = id => void ended.add(id)
}

const drawLate = async (context: BrowserContext) => {
  if (!LATE) return
  await context.addInitScript(delayFrames, LATE)
  for (const page of context.pages()) await page.evaluate(delayFrames, LATE)
}

/** Resolves after the next frame, in which the page draws changes. Call it before reading something without waiting for it. */
export const drawn = (page: Page) => page.evaluate(() => new Promise<number>(requestAnimationFrame))

let looking = false

/** Makes each action wait for the next frame, since a person also sees the result of a click before doing the next thing. */
const lookAfterwards = (page: Page) => {
  if (looking) return
  looking = true
  const everyLocator: Locator = Object.getPrototypeOf(page.locator('html'))
  for (const name of ['click', 'press', 'fill', 'selectOption', 'setChecked', 'check'] as const) {
    const act: (...given: never[]) => Promise<unknown> = everyLocator[name]
    Object.assign(everyLocator, {
      async [name](this: Locator, ...given: never[]) {
        const answer = await act.apply(this, given)
        // The click may have closed the page, or opened another.
        await drawn(this.page()).catch(() => {})
        return answer
      },
    })
  }
}

/** Makes the pages of a browser context behave as if a person used them. */
export const usedByPerson = async (context: BrowserContext) => {
  context.setDefaultTimeout(30_000)
  context.on('page', lookAfterwards)
  context.pages().forEach(lookAfterwards)
  await drawLate(context)
}

/** Takes a page offline until others notice. Retries, since a page that is just reconnecting keeps its connection. */
export const cutOff = async (away: Page, seen: () => Promise<unknown>) => {
  for (let tries = 4; ; tries--) {
    await away.context().setOffline(true)
    try {
      return await seen()
    } catch (problem) {
      if (!tries) throw problem
    }
    await away.context().setOffline(false)
  }
}

const launching = () => ({
  executablePath: browserPath(),
  args: ['--disable-quic', '--disable-background-networking'],
})

/** Creates a context in the browser that all devices of a test file share. */
const newContext = async (options: BrowserContextOptions) => {
  if (!browser) {
    browser = chromium.launch(launching())
    atTheEnd(async () => (await browser)?.close())
  }
  return (await browser).newContext(options)
}

/** Starts a separate browser, which keeps its data in `folder`. */
const newContextIn = async (folder: string, options: BrowserContextOptions) => {
  const context = await chromium.launchPersistentContext(folder, { ...launching(), ...options })
  atTheEnd(() => context.close())
  return context
}

/** Creates a browser context, as the device of another person. Errors in its pages fail the test at the end. */
export const newDevice = async (more: BrowserContextOptions = {}, folder?: string): Promise<BrowserContext> => {
  const options: BrowserContextOptions = {
    locale: 'pt-BR',
    viewport: { width: 1440, height: 900 },
    // Tests can't watch or change requests that a service worker answers.
    serviceWorkers: 'block',
    ...more,
  }
  const context = await (folder ? newContextIn(folder, options) : newContext(options))
  await usedByPerson(context)
  if (COPIES) await (await import('./copies/hosted-project')).reachProjects(context)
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

export const fillSignUp = async (page: Page, person: Person, invite: string) => {
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.getByLabel('Nome', { exact: true }).fill(person.name)
  await page.getByLabel('E-mail').fill(person.email)
  await page.getByLabel('Senha', { exact: true }).fill(person.password)
  await page.getByLabel('Confirmar senha').fill(person.password)
  await page.getByLabel('Código de convite').fill(invite)
  await page.getByRole('button', { name: 'Criar conta' }).click()
}

const inside = (page: Page) => page.locator('#loginOverlay').waitFor({ state: 'detached' })

export const skipQuestions = (page: Page) => page.getByRole('button', { name: 'Pular', exact: true }).click()

/** Signs up in the page, skips the onboarding, and marks the tour as taken, which would start at the next load. */
export const register = async (page: Page, person: Person, invite: string) => {
  const account = page.waitForResponse(/accounts:signUp/)
  await fillSignUp(page, person, invite)
  const { localId, idToken } = await (await account).json()
  await skipQuestions(page)
  await tellProfile(page.url(), localId, idToken, { toured: true })
  await inside(page)
}

export const signUp = async (page: Page, url: string, person: Person, invite: string) => {
  await page.goto(url)
  await register(page, person, invite)
}

const ask = async (url: URL, body: object, token = '', method = 'POST') => {
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
  const answer = await fetch(url, { method, headers, body: JSON.stringify(body) })
  if (!answer.ok) throw new Error(`${url.pathname} answered ${answer.status}: ${await answer.text()}`)
  return answer.json()
}

const tellProfile = (service: string, uid: string, token: string, fields: object) =>
  ask(new URL(`/users/${uid}/profile.json?auth=${token}`, service), fields, '', 'PATCH')

/** Creates an account without the page, with onboarding and tour marked as done. */
export const makeAccount = async (service: string, { name, email, password }: Person, invite: string) => {
  const credentials = { email, password, returnSecureToken: true }
  const accounts = new URL('/identitytoolkit.googleapis.com/v1/accounts:signUp', service)
  const { localId, idToken } = await ask(accounts, credentials)
  const profile = { name, nickname: name, lang: 'pt', country: 'BR', onboarded: true, toured: true }
  await tellProfile(service, localId, idToken, profile)
  if (invite) await ask(new URL('/claim-invite', service), { code: invite }, idToken)
}

/** Creates an account and signs in, for journeys that aren't about the sign-up. */
export const enter = async (page: Page, url: string, person: Person, invite: string) => {
  await makeAccount(url, person, invite)
  await signIn(page, url, person)
}

export const signIn = async (page: Page, url: string, person: Person) => {
  await page.goto(url)
  await page.getByLabel('E-mail').fill(person.email)
  await page.getByLabel('Senha', { exact: true }).fill(person.password)
  await page.getByRole('button', { name: 'Entrar', exact: true }).click()
  await inside(page)
}

export const logOut = async (page: Page) => {
  await page.locator('.person .face').click()
  await page.getByRole('button', { name: 'Sair' }).click()
  await page.getByRole('button', { name: 'Entrar', exact: true }).waitFor()
}
