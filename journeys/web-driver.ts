import { spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import { atTheEnd, temporaryFolder } from './basics'
import { newScreen } from './computer'

/** The same timeout as in all journeys. */
const TIMEOUT = { timeout: 30_000, interval: 50 }

interface CommandFields {
  url?: string
  script?: string
  args?: unknown[]
  id?: string
  text?: string
}

/** Runs a command of the WebDriver protocol. Commands must not overlap. */
type Command = (
  name: 'Navigate' | 'ExecuteScript' | 'ElementClick' | 'ElementSendKeys',
  given: CommandFields,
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
  }, TIMEOUT)
  const socket = connect(port, '127.0.0.1')
  atTheEnd(() => socket.destroy())
  let received = Buffer.alloc(0)
  const readMessage = async () => {
    for (;;) {
      const colon = received.indexOf(':')
      const end = colon + 1 + Number(received.toString('utf8', 0, colon))
      if (colon > 0 && received.length >= end) {
        const message = JSON.parse(received.toString('utf8', colon + 1, end))
        received = received.subarray(end)
        return message
      }
      received = Buffer.concat([received, await new Promise<Buffer>(done => socket.once('data', done))])
    }
  }
  // The first message is a greeting.
  await readMessage()
  const ask = async (name: string, fields: object) => {
    const message = JSON.stringify([0, 1, `WebDriver:${name}`, fields])
    socket.write(`${Buffer.byteLength(message)}:${message}`)
    const [, , error, answer] = await readMessage()
    if (error) throw new Error(`${name}: ${error.message}`)
    return answer?.value
  }
  await ask('NewSession', {})
  return ask
}

const freePort = () =>
  new Promise<number>(done => {
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address() as AddressInfo
      probe.close(() => done(port))
    })
  })

/** Starts WebKit. It takes commands over HTTP, through a separate driver. */
export const startWebKit = async (): Promise<Command> => {
  const port = await freePort()
  run('WebKitWebDriver', [`--port=${port}`], { DISPLAY: await newScreen(), HOME: temporaryFolder() })
  const ask = async (path: string, fields: object, method = 'POST') => {
    const answer = await fetch(`http://127.0.0.1:${port}/session${path}`, { method, body: JSON.stringify(fields) })
    const { value } = await answer.json()
    if (!answer.ok) throw new Error(`${path}: ${value.message}`)
    return value
  }
  const { sessionId } = await vi.waitFor(() => ask('', { capabilities: {} }), TIMEOUT)
  atTheEnd(() => ask(`/${sessionId}`, {}, 'DELETE'))
  const paths = {
    Navigate: () => 'url',
    ExecuteScript: () => 'execute/sync',
    ElementClick: ({ id }: CommandFields) => `element/${id}/click`,
    ElementSendKeys: ({ id }: CommandFields) => `element/${id}/value`,
  }
  return (name, fields) => ask(`/${sessionId}/${paths[name](fields)}`, fields)
}

/** Finds a control or a text by its name. Only visible elements count, without scrolling. */
const findVisible = (name: string, isControl: boolean) => {
  const textsOf = (element: Element) => {
    if (!isControl) return [...element.childNodes].map(node => (node instanceof Text ? node.data : ''))
    const labels = [...((element as HTMLInputElement).labels ?? [])].map(label => label.textContent)
    return [element.ariaLabel, ...labels, element.getAttribute('placeholder'), element.textContent]
  }
  const isInSight = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  }
  const visible = [...document.querySelectorAll(isControl ? 'button, input, textarea' : 'body *')].filter(isInSight)
  const findByText = (matches: (text: string) => boolean) =>
    visible.findLast(one => textsOf(one).some(text => matches(text?.trim() ?? '')))
  const one = findByText(text => text === name) ?? findByText(text => text.startsWith(name))
  return one && { one, place: JSON.stringify(one.getBoundingClientRect()) }
}

/** The actions of a person in a browser that Playwright can't drive. */
export const personAt = (command: Command) => {
  const evaluate = <Given extends unknown[], Answer>(read: (...given: Given) => Answer, ...args: Given) =>
    command('ExecuteScript', { script: `return (${read})(...arguments)`, args }) as Promise<Answer>
  /** The protocol returns an element as an object with its id. */
  const idOf = (element: unknown): string | undefined => Object.values(element ?? {})[0]
  const find = async (name: string, isControl: boolean) => {
    const match = await evaluate(findVisible, name, isControl)
    if (!match) throw new Error(`"${name}" is not in sight.`)
    return { id: idOf(match.one), place: match.place }
  }
  /** Clicks a control as soon as it no longer moves, or the click would miss it. */
  const click = (name: string) => {
    let lastPlace = ''
    return vi.waitFor(async () => {
      const { id, place } = await find(name, true)
      const isStill = place === lastPlace
      lastPlace = place
      if (!isStill) throw new Error(`"${name}" moves.`)
      await command('ElementClick', { id })
    }, TIMEOUT)
  }
  /** Opens a page. WebKit may report that it is loaded when only the page before was: the mark `isOld` tells them apart. */
  const goTo = async (url: string) => {
    await evaluate(() => Object.assign(window, { isOld: true }) && undefined)
    await command('Navigate', { url })
    const isThere = () => !('isOld' in window) && document.readyState === 'complete'
    await vi.waitFor(async () => expect(await evaluate(isThere)).toBe(true), TIMEOUT)
  }
  return {
    click,
    sees: (text: string) => vi.waitFor(() => find(text, false), TIMEOUT),
    findsControl: (name: string) => vi.waitFor(() => find(name, true), TIMEOUT),
    /** Opens the page in Portuguese, whatever the browser's language is. Errors in the page fail the test at the end. */
    async open(url: string) {
      await goTo(url)
      // At its first start on a device, the page clears its storage, and then sets this mark.
      await vi.waitUntil(() => evaluate(() => localStorage.getItem('velmora-install')), TIMEOUT)
      await evaluate(() => localStorage.setItem('velmora-lang', '{"lang":"pt","country":"BR"}'))
      await goTo(url)
      await evaluate(() => {
        const errors: string[] = []
        addEventListener('error', ({ message }) => errors.push(message))
        addEventListener('unhandledrejection', ({ reason }) => errors.push(`${reason}`))
        Object.assign(window, { errors })
      })
      atTheEnd(async () => expect(await evaluate(() => (window as unknown as { errors: string[] }).errors)).toEqual([]))
    },
    async write(name: string, text: string) {
      await click(name)
      await command('ElementSendKeys', { id: (await find(name, true)).id, text })
    },
    /** Presses a key in an element that isn't a control. */
    async press(text: string, selector: string) {
      await command('ElementSendKeys', {
        id: idOf(await evaluate(selector => document.querySelector(selector), selector)),
        text,
      })
    },
    /**
     * Scrolls the conversation smoothly up by half of its height. Returns the paragraphs that were in sight, and by which part
     * of that height the messages have moved.
     */
    readsUp: () =>
      evaluate(async () => {
        const list = document.querySelector('.messages')!
        const isInSight = (text: Element) => {
          const { x, y, width, height } = text.getBoundingClientRect()
          return text === document.elementFromPoint(x + width / 2, y + height / 2)
        }
        const texts = [...list.querySelectorAll('p')].filter(isInSight).map(text => text.textContent)
        const topOf = (element: Element) => element.getBoundingClientRect().top
        const lastLine = [...list.querySelectorAll('.line')].findLast(
          line => topOf(line) < topOf(list) + list.clientHeight,
        )!
        const place = topOf(lastLine)
        const start = list.scrollTop
        list.scrollBy({ top: -list.clientHeight / 2, behavior: 'smooth' })
        for (let last = start; last === start || last !== list.scrollTop; ) {
          last = list.scrollTop
          await new Promise(done => setTimeout(done, 150))
        }
        return { texts, moved: (topOf(lastLine) - place) / list.clientHeight }
      }),
    /** Chooses a file by a button that asks for one. The system's dialog is kept from opening, since tests can't use it. */
    async pick(name: string, path: string) {
      await evaluate(() => {
        HTMLInputElement.prototype.click = () => {}
      })
      await click(name)
      const id = await vi.waitUntil(
        async () => idOf(await evaluate(() => document.querySelector('input[type=file]'))),
        TIMEOUT,
      )
      await command('ElementSendKeys', { id, text: path })
    },
  }
}
