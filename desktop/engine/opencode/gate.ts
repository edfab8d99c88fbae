import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { realPath } from '../../folders'
import { serveHere } from '../../serve'
import type { Models } from '../models'
import { guideIn } from '../project'
import { passOn, refuse } from './bridge'
import type { Call } from './steps'

/** A call as the program's plugin brings it. */
export interface Brought extends Call {
  sessionID: string
  callID: string
}

/** What becomes of a call: nothing, for the reason that the agent reads, or all of it, perhaps with other arguments. */
export type Verdict = { refused: string } | { args?: Record<string, unknown> }

/** The arguments of a call that we have done ourselves. Only our tools can make anything of them. */
export const doneArgs = (done: string) => ({ done, filePath: '', patchText: '' })

/** What an agent reads of a file, as the program shows it. */
export interface Shown {
  path: string
  text: string
}

/** What the program tells a model of its earlier calls. */
interface Message {
  parts: { text?: string; state?: { input?: object } }[]
}

/** What the program makes of a call. */
interface Result {
  output: string
  /** The guides that it has read along with a file, and what it shows of that. */
  metadata: { loaded?: string[]; display?: object }
}

/** What the guides on the way to a file say, as the program tells it. */
const toldBy = async (project: string, guides: string[]) => {
  const texts = await Promise.all(guides.map(path => guideIn(project, path)))
  const told = guides.flatMap((path, at) => (texts[at] ? `Instructions from: ${path}\n${texts[at]}` : []))
  return told.length ? `\n\n<system-reminder>\n${told.join('\n\n')}\n</system-reminder>` : ''
}

/** Milliseconds between two signs that an answer will come: the person may think for hours. */
const PULSE = 20_000

/**
 * Runs inside the outside program, which loads it from its text alone, and lets none of its tools do anything before we have
 * said so. The program's own rules know neither links nor redirections, and hold for a whole turn.
 */
const plugin = async ({ directory }: { directory: string }) => {
  const { VELMORA_GATE = '', VELMORA_KEY } = process.env
  const ask = async (question: object) => {
    const headers = { Authorization: `Bearer ${VELMORA_KEY}` }
    // Its kind of fetch gives up after a while, unless it is told not to.
    const request = { method: 'POST', headers, body: JSON.stringify(question), timeout: false }
    return (await fetch(VELMORA_GATE, request)).json()
  }
  await ask({ directory, guides: [] })
  /** In the place of an @. Behind a letter, the program takes it for that of an e-mail address. */
  const HIDDEN = '\u2060_@'
  /** What models wrote, by what ran in its place: they read their own words again. */
  const written = new Map<string, object>()
  const writer = { description: '', args: {}, execute: async ({ done }: { done: string }) => done }
  const definitions = new Map<string, object>()
  return {
    // The program's own tools would also replace text that isn't quite there. These only tell what our gate has written.
    tool: { edit: writer, write: writer, apply_patch: writer },
    // The program describes its own tool first, and then ours of the same name, which takes over that description.
    'tool.definition': async ({ toolID }: { toolID: string }, definition: { description: string }) => {
      if (definition.description) definitions.set(toolID, { ...definition })
      else Object.assign(definition, definitions.get(toolID))
    },
    'tool.execute.before': async (call: { tool: string }, given: { args: Record<string, unknown> }) => {
      const { refused, args } = (await ask({ ...call, args: given.args })) as { refused?: string; args?: object }
      if (refused) throw new Error(refused)
      // The program would read every file that stands behind an @ by itself, wherever it is, and tell it to the helper.
      const forHelper = call.tool === 'task' && { prompt: `${given.args.prompt}`.replaceAll('@', HIDDEN) }
      const changed = forHelper || args
      if (changed) written.set(JSON.stringify({ ...given.args, ...changed }), { ...given.args })
      Object.assign(given.args, changed)
    },
    // It tells guides whatever they are links to. Ours take their place; the lines of the file itself have numbers before them.
    'tool.execute.after': async ({ tool, sessionID }: { tool: string; sessionID: string }, result: Result) => {
      if (tool !== 'read') return
      const { loaded = [], display } = result.metadata
      const { told } = await ask({ directory, guides: loaded, sessionID, display })
      result.output = result.output.replace(/(\n<\/content>)\n[\s\S]*/, '$1') + told
    },
    // Its commands would have its keys, and a model that asks for their variables too.
    'shell.env': async (_: unknown, { env }: { env: Record<string, string> }) => {
      for (const name of Object.keys(process.env)) if (/^(VELMORA|OPENCODE)_/.test(name)) env[name] = ''
    },
    'experimental.chat.messages.transform': async (_: unknown, { messages }: { messages: Message[] }) => {
      for (const part of messages.flatMap(({ parts }) => parts)) {
        const { state, text } = part
        if (state?.input) state.input = written.get(JSON.stringify(state.input)) ?? state.input
        if (text) part.text = text.replaceAll(HIDDEN, '@')
      }
    },
  }
}

/**
 * The door at which the program asks its models, and its plugin us: whatever goes wrong then refuses the call. Any program of this
 * machine can find it, so that it takes a secret of one start.
 */
export const openGate = async (
  models: Models,
  judge: (call: Brought) => Promise<Verdict>,
  hasShown: (sessionID: string, shown: Shown) => unknown,
) => {
  const key = `vlk_${randomUUID()}`
  const guarded = new Set<string | null>()
  /** Pages that wait to be taken, by their places here. */
  const pages = new Map<string, IncomingMessage>()

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const page = pages.get(request.url!)
    if (page) {
      pages.delete(request.url!)
      response.writeHead(page.statusCode!, { 'Content-Type': page.headers['content-type'] ?? 'text/plain' })
      return page.once('error', () => response.destroy()).pipe(response)
    }
    if (request.headers.authorization !== `Bearer ${key}`) return refuse(response, 401, 'credencial de sessao invalida')
    const body = await text(request)
    if (request.url!.startsWith('/v1/')) return passOn(models, request, body, response)
    // Behind the service's address, any other path could make another host of it.
    if (request.url !== '/') return refuse(response, 404, 'endereco desconhecido')
    const asked: Brought | { directory: string; guides: string[]; sessionID: string; display?: Shown } =
      JSON.parse(body)
    if ('guides' in asked) {
      guarded.add(realPath(asked.directory))
      if (asked.display) await hasShown(asked.sessionID, asked.display)
      return response.end(JSON.stringify({ told: await toldBy(asked.directory, asked.guides) }))
    }
    const pulse = setInterval(() => response.write(' '), PULSE)
    const verdict = await judge(asked).catch((error: Error) => ({ refused: error.message }))
    clearInterval(pulse)
    response.end(JSON.stringify(verdict))
  }
  const { address, close } = await serveHere(
    (request, response) => void answer(request, response).catch(() => response.destroy()),
  )
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  const file = join(folder, 'gate.mjs')
  writeFileSync(file, `export const velmora = ${plugin}`)
  return {
    plugin: pathToFileURL(file).href,
    address,
    env: { VELMORA_GATE: address, VELMORA_KEY: key },
    /** Whether the program asks before it does anything in a folder. */
    guards: (folder: string) => guarded.has(realPath(folder)),
    /** Where the program finds a page that we have opened for it. */
    lend(page: IncomingMessage) {
      const place = `/${randomUUID()}`
      pages.set(place, page)
      page.once('close', () => pages.delete(place))
      return address + place
    },
    close() {
      close()
      for (const page of pages.values()) page.destroy()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export type Gate = Awaited<ReturnType<typeof openGate>>
