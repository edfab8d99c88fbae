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

/** `VELMORA_COPIES=2` runs the journeys against so many copies of the service, on stand-ins for what these share. */
const COPIES = Number(process.env.VELMORA_COPIES ?? 0)

export const startVelmora = async (environment: Record<string, string> = {}): Promise<Running> =>
  COPIES && environment.VELMORA_ACCOUNTS !== 'device'
    ? (await import('./copies/several')).startSeveral(environment, COPIES)
    : startOne(environment)

/** The same browser without the menus and bars of its windows takes half the time, where the machine has it. */
const browserPath = () => {
  const path = findProgram('chromium-headless-shell') ?? findBrowser()
  if (!path) throw new Error('The journeys need Chromium on the PATH (Debian: apt-get install chromium).')
  return path
}

let browser: Promise<Browser> | undefined

/** LATE_FRAMES=250 draws each frame so many milliseconds late, as an overloaded machine does. */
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

/** The page draws in its next frame. What is read at once, without waiting for it to appear, is read after this. */
export const drawn = (page: Page) => page.evaluate(() => new Promise<number>(requestAnimationFrame))

let looking = false

/** A person sees what a click or a choice did before doing the next thing. */
const lookAfterwards = (page: Page) => {
  if (looking) return
  looking = true
  const everyLocator: Locator = Object.getPrototypeOf(page.locator('html'))
  for (const name of ['click', 'press', 'fill', 'selectOption', 'setChecked', 'check'] as const) {
    const act: (...given: never[]) => Promise<unknown> = everyLocator[name]
    Object.assign(everyLocator, {
      async [name](this: Locator, ...given: never[]) {
        const answer = await act.apply(this, given)
        // The click may have closed the page, or led to another.
        await drawn(this.page()).catch(() => {})
        return answer
      },
    })
  }
}

/** Whoever uses the pages of this browser profile is a person before a screen. */
export const usedByPerson = async (context: BrowserContext) => {
  context.setDefaultTimeout(30_000)
  context.on('page', lookAfterwards)
  context.pages().forEach(lookAfterwards)
  await drawLate(context)
}

/** Cuts somebody off, which others are to see. A page that connects anew in the very moment keeps that connection. */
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

/** A context of the browser that all devices of a file share. */
const newContext = async (options: BrowserContextOptions) => {
  if (!browser) {
    browser = chromium.launch(launching())
    atTheEnd(async () => (await browser)?.close())
  }
  return (await browser).newContext(options)
}

/** The same with a browser of its own, which keeps everything in this folder. */
const newContextIn = async (folder: string, options: BrowserContextOptions) => {
  const context = await chromium.launchPersistentContext(folder, { ...launching(), ...options })
  atTheEnd(() => context.close())
  return context
}

/** A browser profile of its own, as another person or device has it. Errors of its pages fail the test at the end. */
export const newDevice = async (more: BrowserContextOptions = {}, folder?: string): Promise<BrowserContext> => {
  const options: BrowserContextOptions = {
    locale: 'pt-BR',
    viewport: { width: 1440, height: 900 },
    // Requests that a worker answers can't be watched or changed by a test.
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

/**
 * Fills in the sign-up, and skips the first questions. The tour, which would come with the next start of the page, counts
 * as taken on another device.
 */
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

/** Makes an account, as if its person had answered the first questions and taken the tour some time ago. */
export const makeAccount = async (service: string, { name, email, password }: Person, invite: string) => {
  const credentials = { email, password, returnSecureToken: true }
  const accounts = new URL('/identitytoolkit.googleapis.com/v1/accounts:signUp', service)
  const { localId, idToken } = await ask(accounts, credentials)
  const profile = { name, nickname: name, lang: 'pt', country: 'BR', onboarded: true, toured: true }
  await tellProfile(service, localId, idToken, profile)
  if (invite) await ask(new URL('/claim-invite', service), { code: invite }, idToken)
}

/** Brings in somebody new, for journeys that are about what comes after the sign-up. */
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
