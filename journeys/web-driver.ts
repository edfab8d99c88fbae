import { spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import { atTheEnd, temporaryFolder } from './ground'
import { newScreen } from './window'

/** The same timeout as in all journeys. */
const SOON = { timeout: 30_000, interval: 50 }

interface Given {
  url?: string
  script?: string
  args?: unknown[]
  id?: string
  text?: string
}

/** Runs a command of the WebDriver protocol. Commands must not overlap. */
type Command = (
  name: 'Navigate' | 'ExecuteScript' | 'ElementClick' | 'ElementSendKeys',
  given: Given,
) => Promise<unknown>

const run = (program: string, args: string[], environment: NodeJS.ProcessEnv) => {
  const running = spawn(program, args, { env: { ...process.env, ...environment }, stdio: 'ignore' })
  const ended = new Promise(done => running.once('exit', done))
  atTheEnd(() => {
    running.kill()
    return ended
  })
}

/** Starts Firefox. It takes commands over TCP, each message after its length. */
export const startFirefox = async (): Promise<Command> => {
  const profile = temporaryFolder()
  writeFileSync(join(profile, 'user.js'), 'user_pref("marionette.port", 0);')
  run('firefox-esr', ['--headless', '--marionette', '--profile', profile], { HOME: profile })
  const port = await vi.waitFor(() => {
    const written = readFileSync(join(profile, 'MarionetteActivePort'), 'utf8')
    // The file exists before it has content.
    expect(written).not.toBe('')
    return Number(written)
  }, SOON)
  const line = connect(port, '127.0.0.1')
  atTheEnd(() => line.destroy())
  let received = Buffer.alloc(0)
  const next = async () => {
    for (;;) {
      const colon = received.indexOf(':')
      const end = colon + 1 + Number(received.toString('utf8', 0, colon))
      if (colon > 0 && received.length >= end) {
        const message = JSON.parse(received.toString('utf8', colon + 1, end))
        received = received.subarray(end)
        return message
      }
      received = Buffer.concat([received, await new Promise<Buffer>(done => line.once('data', done))])
    }
  }
  // The first message is a greeting.
  await next()
  const ask = async (name: string, given: object) => {
    const message = JSON.stringify([0, 1, `WebDriver:${name}`, given])
    line.write(`${Buffer.byteLength(message)}:${message}`)
    const [, , error, answer] = await next()
    if (error) throw new Error(`${name}: ${error.message}`)
    return answer?.value
  }
  await ask('NewSession', {})
  return ask
}

const freePort = () =>
  new Promise<number>(done => {
    const taken = createServer().listen(0, '127.0.0.1', () => {
      const { port } = taken.address() as AddressInfo
      taken.close(() => done(port))
    })
  })

/** Starts WebKit. It takes commands over HTTP, through a separate driver. */
export const startWebKit = async (): Promise<Command> => {
  const port = await freePort()
  run('WebKitWebDriver', [`--port=${port}`], { DISPLAY: await newScreen(), HOME: temporaryFolder() })
  const ask = async (path: string, given: object, method = 'POST') => {
    const answer = await fetch(`http://127.0.0.1:${port}/session${path}`, { method, body: JSON.stringify(given) })
    const { value } = await answer.json()
    if (!answer.ok) throw new Error(`${path}: ${value.message}`)
    return value
  }
  const { sessionId } = await vi.waitFor(() => ask('', { capabilities: {} }), SOON)
  atTheEnd(() => ask(`/${sessionId}`, {}, 'DELETE'))
  const paths = {
    Navigate: () => 'url',
    ExecuteScript: () => 'execute/sync',
    ElementClick: ({ id }: Given) => `element/${id}/click`,
    ElementSendKeys: ({ id }: Given) => `element/${id}/value`,
  }
  return (name, given) => ask(`/${sessionId}/${paths[name](given)}`, given)
}

/** Finds a control or a text by its name. Only visible elements count, without scrolling. */
const find = (name: string, isControl: boolean) => {
  const textsOf = (one: Element) => {
    if (!isControl) return [...one.childNodes].map(node => (node instanceof Text ? node.data : ''))
    const labels = [...((one as HTMLInputElement).labels ?? [])].map(label => label.textContent)
    return [one.ariaLabel, ...labels, one.getAttribute('placeholder'), one.textContent]
  }
  const isInSight = (one: Element) => {
    const { x, y, width, height } = one.getBoundingClientRect()
    return one.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  }
  const all = [...document.querySelectorAll(isControl ? 'button, input, textarea' : 'body *')].filter(isInSight)
  const called = (isSo: (text: string) => boolean) =>
    all.findLast(one => textsOf(one).some(text => isSo(text?.trim() ?? '')))
  const one = called(text => text === name) ?? called(text => text.startsWith(name))
  return one && { one, place: JSON.stringify(one.getBoundingClientRect()) }
}

/** The actions of a person in a browser that Playwright can't drive. */
export const before = (command: Command) => {
  const look = <Given extends unknown[], Answer>(read: (...given: Given) => Answer, ...args: Given) =>
    command('ExecuteScript', { script: `return (${read})(...arguments)`, args }) as Promise<Answer>
  /** The protocol returns an element as an object with its id. */
  const idOf = (element: unknown): string | undefined => Object.values(element ?? {})[0]
  const found = async (name: string, isControl: boolean) => {
    const seen = await look(find, name, isControl)
    if (!seen) throw new Error(`"${name}" is not in sight.`)
    return { id: idOf(seen.one), place: seen.place }
  }
  /** Clicks a control as soon as it no longer moves, or the click would miss it. */
  const click = (name: string) => {
    let before = ''
    return vi.waitFor(async () => {
      const { id, place } = await found(name, true)
      const isStill = place === before
      before = place
      if (!isStill) throw new Error(`"${name}" moves.`)
      await command('ElementClick', { id })
    }, SOON)
  }
  /** Opens a page. WebKit may report that it is loaded when only the page before was: the mark `isOld` tells them apart. */
  const goTo = async (url: string) => {
    await look(() => Object.assign(window, { isOld: true }) && undefined)
    await command('Navigate', { url })
    const isThere = () => !('isOld' in window) && document.readyState === 'complete'
    await vi.waitFor(async () => expect(await look(isThere)).toBe(true), SOON)
  }
  return {
    click,
    sees: (text: string) => vi.waitFor(() => found(text, false), SOON),
    findsControl: (name: string) => vi.waitFor(() => found(name, true), SOON),
    /** Opens the page in Portuguese, whatever the browser's language is. Errors in the page fail the test at the end. */
    async open(url: string) {
      await goTo(url)
      // At its first start on a device, the page clears its storage, and then sets this mark.
      await vi.waitUntil(() => look(() => localStorage.getItem('velmora-install')), SOON)
      await look(() => localStorage.setItem('velmora-lang', '{"lang":"pt","country":"BR"}'))
      await goTo(url)
      await look(() => {
        const errors: string[] = []
        addEventListener('error', ({ message }) => errors.push(message))
        addEventListener('unhandledrejection', ({ reason }) => errors.push(`${reason}`))
        Object.assign(window, { errors })
      })
      atTheEnd(async () => expect(await look(() => (window as unknown as { errors: string[] }).errors)).toEqual([]))
    },
    async write(name: string, text: string) {
      await click(name)
      await command('ElementSendKeys', { id: (await found(name, true)).id, text })
    },
    /** Presses a key in an element that isn't a control. */
    async press(text: string, part: string) {
      await command('ElementSendKeys', { id: idOf(await look(part => document.querySelector(part), part)), text })
    },
    /** Chooses a file by a button that asks for one. The system's dialog is kept from opening, since tests can't use it. */
    async pick(name: string, path: string) {
      await look(() => {
        HTMLInputElement.prototype.click = () => {}
      })
      await click(name)
      const id = await vi.waitUntil(
        async () => idOf(await look(() => document.querySelector('input[type=file]'))),
        SOON,
      )
      await command('ElementSendKeys', { id, text: path })
    },
  }
}
