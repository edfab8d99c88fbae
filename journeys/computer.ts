import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { vi } from 'vitest'
import { DESKTOP_ORIGIN } from '../common/desktop'
import { findBrowser } from '../service/browser'
import { atTheEnd, type Person, prepareContext, submitSignUp, temporaryFolder } from './kit'

/** Starts a virtual screen for real windows, and returns its DISPLAY. */
export const newScreen = () =>
  new Promise<string>((done, fail) => {
    const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'])
    screen.once('error', () => fail(new Error('A window needs a screen (Debian: apt-get install xvfb).')))
    screen.stdout.once('data', number => done(`:${`${number}`.trim()}`))
    atTheEnd(() => screen.kill())
  })
let screen: Promise<string> | undefined

/** The same timeout as in all journeys. */
const TIMEOUT = { timeout: 30_000 }

export interface Desktop {
  page: Page
  /** The separate window in which the program asks the person something. */
  questionWindow: () => Promise<Page>
  /** Presses a button in the window that asks this question, which then closes. */
  answer: (asked: string | RegExp, button: string) => Promise<void>
  process: ChildProcess
  /** Everything that the program has printed. */
  output: () => string
  /** The URLs that were opened in the person's own browser. */
  openedUrls: () => string[]
  /** Signs up, by default with the code that the program's own service printed. */
  signUp: (person: Person, invite?: string) => Promise<void>
  /** Resolves to the program's exit code. */
  ended: Promise<number | null>
  /** Ends the program, as Ctrl+C does. */
  quit(): Promise<void>
}

/** A computer on which the program can be started several times. `extraPrograms` are added to it, as shell scripts. */
export const newComputer = async (
  environment: Record<string, string> = {},
  extraPrograms: Record<string, string> = {},
) => {
  screen ??= newScreen()
  const home = temporaryFolder()
  const programs = join(home, 'programs')
  mkdirSync(programs)
  const script = (name: string, text: string) =>
    writeFileSync(join(programs, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  const profile = join(home, 'profile')
  // The debugging port is only for the test. The browser writes it into its profile folder, whose path this script notes.
  script(
    'browser',
    `case "$*" in *--remote-debugging-pipe*) for word; do case "$word" in --user-data-dir=*)
      rm -f "\${word#*=}/DevToolsActivePort"; echo "\${word#*=}" >'${profile}'
    esac; done; esac
    exec '${findBrowser()}' --remote-debugging-port=0 --accept-lang=pt-BR "$@"`,
  )
  script('chromium', 'exec browser "$@"')
  script('xdg-open', `echo "$1" >>'${home}/outside'`)
  // Replaces the system's dialog for folders, which tests can't use.
  script('zenity', `cat '${home}/picked' || exit 127`)
  for (const [name, text] of Object.entries(extraPrograms)) script(name, text)
  const env = {
    ...process.env,
    DISPLAY: await screen,
    HOME: home,
    XDG_CONFIG_HOME: home,
    PATH: `${programs}:${process.env.PATH}`,
    OLLAMA_HOST: '127.0.0.1:1',
    TASK_TOOLS_URL: 'http://127.0.0.1:1',
    VELMORA_DATA: join(home, 'service'),
    ...environment,
  }

  const run = (changes: Record<string, string> = {}) => {
    const program = spawn(process.execPath, [join(process.env.VELMORA_DIST ?? 'dist', 'desktop/main.js')], {
      env: { ...env, ...changes },
    })
    let output = ''
    for (const stream of [program.stdout, program.stderr]) stream.on('data', chunk => (output += chunk))
    const ended = new Promise<number | null>(done => program.once('exit', done))
    atTheEnd(async () => {
      program.kill()
      await ended
    })
    return { process: program, output: () => output, ended }
  }

  const start = async (changes?: Record<string, string>): Promise<Desktop> => {
    // The file names the profile of the previous browser, which may still be running.
    rmSync(profile, { force: true })
    const running = run(changes)
    const page = await vi.waitFor(
      async () => {
        const port = readFileSync(join(readFileSync(profile, 'utf8').trim(), 'DevToolsActivePort'), 'utf8')
        const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port.split('\n')[0]}`)
        const appPage = browser
          .contexts()[0]
          .pages()
          .find(one => one.url().startsWith(DESKTOP_ORIGIN))
        if (appPage) return appPage
        // A second connection would close the page's dialogs.
        await browser.close()
        throw new Error(`No window came:\n${running.output()}`)
      },
      { timeout: 60_000, interval: 100 },
    )
    await prepareContext(page.context())
    const outside = join(home, 'outside')
    const invite = () => vi.waitUntil(() => running.output().match(/administrator:\n(\S+)\n/)?.[1], TIMEOUT)
    const pages = () => page.context().pages()
    const questionWindow = () => vi.waitUntil(() => pages().find(one => one.url().includes('box-')), TIMEOUT)
    return {
      ...running,
      page,
      questionWindow,
      async answer(text, button) {
        const questionPage = await questionWindow()
        await questionPage.getByText(text).first().waitFor()
        // The window may close before the click has ended.
        const click = questionPage.getByRole('button', { name: button, exact: true }).click()
        await Promise.all([questionPage.waitForEvent('close'), click.catch(() => {})])
      },
      openedUrls: () => (existsSync(outside) ? readFileSync(outside, 'utf8').trim().split('\n') : []),
      async signUp(person, code) {
        await submitSignUp(page, person, code ?? (await invite()))
        await page.getByTitle(person.name).waitFor()
      },
      async quit() {
        running.process.kill('SIGINT')
        await running.ended
      },
    }
  }
  return {
    home: resolve(home),
    run,
    start,
    /** Sets the folder that the person chooses in the system's dialog. Null: there is no such dialog. */
    picks: (folder: string | null) =>
      folder ? writeFileSync(join(home, 'picked'), `${folder}\n`) : rmSync(join(home, 'picked')),
  }
}

export type Computer = Awaited<ReturnType<typeof newComputer>>
