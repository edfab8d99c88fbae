import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { ToolServers } from '../../../common/mcp/summary'
import { patternOf } from '../../../common/mcp/summary'
import { isWithin, realPath } from '../../folders'
import { MARK } from '../../process'
import type { Step } from '../asking'
import { deleteCard, editCard, runCard, serverCard, toolCard, writeCard } from '../cards'
import { BROKEN, failure } from '../failure'
import { LEFT_BEHIND, leavesFolder } from '../leaving'
import { isOfGit } from '../project'
import { type Change, changesOf, type Known, newPiece, newWhole, type Plan } from '../writing'
import { newPatch, partsOf } from './patch'
import type { OutsideSession } from './session'

/** A call of one of the outside program's tools, before it runs. */
export interface Call {
  tool: string
  args: Record<string, unknown>
}

/** The tool that a model meant: of a call that the program can't make anything of, it makes one of a tool that only says so. */
export const meantBy = ({ tool, args }: Call) => (tool === 'invalid' ? `${args.tool}` : tool)

/** Its tools that look at files or at nothing, and a helper's work is a call of its own each time. */
const LOOKING = ['read', 'glob', 'grep', 'list', 'lsp']
const HARMLESS = ['todowrite', 'todoread', 'question', 'skill', 'task', 'invalid']
/** Those that change files or run something. */
export const CHANGING = ['edit', 'write', 'apply_patch', 'bash']

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** What the program reads along with a file, from each folder between it and the project's own. */
const guidesTo = (place: string, project: string) => {
  const guides: string[] = []
  for (let folder = dirname(place); folder !== project && isWithin(project, folder); folder = dirname(folder)) {
    guides.push(...['AGENTS.md', 'CLAUDE.md', 'CONTEXT.md'].map(name => join(folder, name)).filter(existsSync))
  }
  return guides
}

/** The files and folders that a call works on. A command names its own. */
const placesOf = ({ tool, args }: Call, project: string) => {
  if (tool === 'apply_patch')
    return partsOf(text(args.patchText)).flatMap(({ filePath, movesTo = filePath }) =>
      [filePath, movesTo].map(file => resolve(project, file)),
    )
  if (![...LOOKING, ...CHANGING].includes(tool) || tool === 'bash') return []
  // Each tool goes by one of these, and a model may give both.
  const given = [args.filePath, args.path].map(text).filter(Boolean)
  return (given.length ? given : ['.']).map(path => resolve(project, path))
}

/** Where a call would leave the project's folder, by whatever way. `lent` are files elsewhere that it may read. */
export const wayOut = (call: Call, project: string, lent: Set<string>) => {
  const root = realPath(project)
  for (const place of placesOf(call, project)) {
    const real = realPath(place)
    const isFine = root && real && (isWithin(root, real) || (LOOKING.includes(call.tool) && lent.has(real)))
    if (!isFine) return real ?? place
  }
}

/** What a call works on that is neither a file nor a folder. A pipe would be waited for, and the program's next calls with it. */
export const noFileOf = (call: Call, project: string) => {
  const places = placesOf(call, project)
  const guides = call.tool === 'read' ? places.flatMap(place => guidesTo(place, project)) : []
  return [...places, ...guides].find(place => {
    const found = statSync(place, { throwIfNoEntry: false })
    return found && !found.isFile() && !found.isDirectory()
  })
}

/** A tool server of the program's, with the tools that it has now. */
export type Server = ReturnType<ToolServers['resumo']>[number]

/** As the program writes the names of servers and of their tools. */
const written = (name: string) => name.replace(/[^\w-]/g, '_')

/** How the person is asked for something that the program does by itself. */
export const step = (tool: string, pattern: string, ask: Step['ask'], isBeyond?: boolean): Step => ({
  action: tool,
  pattern,
  source: 'native',
  ask,
  isBeyond,
})

/** How a call is asked for that may be a server's, whose tools come before the program's own of that name. */
const stepOfServer = ({ tool, args }: Call, servers: Server[]): Step | null => {
  if (!servers.some(({ nome }) => tool.startsWith(`${written(nome)}_`))) return null
  const all = servers.flatMap(server => server.tools.map(one => ({ server, one })))
  const found = all.filter(({ server, one }) => tool === `${written(server.nome)}_${written(one.nome)}`)
  // Nobody knows which one it is of two that are written alike, or what it is by now: "always" would hold for anything.
  if (found.length !== 1) return step(tool, tool, () => ({ ...toolCard(tool, args), always: undefined }), true)
  const [{ server, one }] = found
  return {
    action: tool,
    pattern: patternOf(server, one),
    source: 'mcp',
    ask: () => serverCard(server.nome, one.nome, args),
  }
}

/**
 * The same command, which ends with all that it has begun, as in our own engine: the program would let that go on for ever. One
 * whose time is over has left nothing behind, so that it ends by itself first.
 */
export const leavingNothing = (command: string, mark: string) =>
  process.platform === 'win32'
    ? command
    : `export ${MARK}=${mark}; trap 'exit 143' TERM; trap 'trap "" TERM; [ -z "$(jobs -pr 2>/dev/null)" ] || echo "${LEFT_BEHIND}"; kill -- -$$ 2>/dev/null' EXIT\n${command}`

/** How the person is asked for a call that writes no file; null for one that needs no asking. */
const stepOf = (call: Call, { dir: project, own }: OutsideSession, servers: Server[]): Step | null => {
  const { tool, args } = call
  const file = text(args.filePath)
  const ofServer = stepOfServer(call, servers)
  if (ofServer) return ofServer
  switch (tool) {
    case 'bash': {
      const command = text(args.command)
      const from = resolve(project, text(args.workdir))
      const real = realPath(from) ?? from
      // The same command does something else in another folder.
      const whole = real === realPath(project) ? command : `cd ${JSON.stringify(real)} && ${command}`
      return step(tool, tool, () => runCard(whole), leavesFolder(command, project, own, from))
    }
    case 'webfetch': {
      const url = text(args.url)
      const site = URL.canParse(url) ? new URL(url).host : url
      return step(tool, `${tool} ${site}`, () => ({
        words: { text: 'Abrir o endereço {alvo}', values: { alvo: url } },
        target: url,
        always: { text: 'abrir qualquer página de {site}', values: { site } },
      }))
    }
    case 'read': {
      if (!/\.env(\.(?!(example|sample|template)$)[^/\\]*)?$/.test(file)) return null
      return step(tool, tool, () => ({
        words: { text: 'Ler o arquivo {alvo}', values: { alvo: file } },
        target: file,
        always: { text: 'ler qualquer arquivo do projeto' },
      }))
    }
  }
  return [...LOOKING, ...HARMLESS].includes(tool) ? null : step(tool, tool, () => toolCard(tool, args))
}

/** Texts that a call can't do without. */
const needed = ({ args }: Call, ...names: string[]) =>
  names.map(name => {
    const given = args[name]
    if (typeof given === 'string') return given
    throw failure(BROKEN, `falta o argumento ${name}, e nada foi feito.`)
  })

/** What a call would write; nothing for one that writes no file. */
export const planOf = (call: Call, project: string, servers: Server[]) => {
  if (stepOfServer(call, servers)) return
  switch (call.tool) {
    case 'write': {
      const [filePath, content] = needed(call, 'filePath', 'content')
      return newWhole(filePath, content)
    }
    case 'edit': {
      const [filePath, oldText, newText] = needed(call, 'filePath', 'oldString', 'newString')
      // An edit without an old text makes a new file.
      const isNew = !oldText && !existsSync(resolve(project, filePath))
      return isNew ? newWhole(filePath, newText) : newPiece({ filePath, oldText, newText }, !!call.args.replaceAll)
    }
    case 'apply_patch':
      return newPatch(needed(call, 'patchText')[0])
  }
}

/** How the person is asked for what a call writes. What deletes files is a question of its own. */
const stepsToWrite = (call: Call, project: string, known: Known, plan: Plan) => {
  const { tool, args } = call
  const isBeyond = placesOf(call, project).some(place => isOfGit(project, place))
  const about = (pattern: string, card: typeof editCard) =>
    step(
      tool,
      pattern,
      async () => {
        const changes = await changesOf(project, known, plan)
        const isAsked = ({ after }: Change) => (card === deleteCard) === (after === null)
        return card(project, changes.filter(isAsked))
      },
      isBeyond,
    )
  if (tool !== 'apply_patch') return [tool === 'write' ? about(tool, writeCard) : about(tool, editCard)]
  const deletes = partsOf(text(args.patchText)).map(({ kind }) => kind === 'Delete')
  // Deleted files are asked about last, and so are shown as they are right before.
  return [
    ...(deletes.includes(false) ? [about('edit', editCard)] : []),
    ...(deletes.includes(true) ? [about('delete', deleteCard)] : []),
  ]
}

/** How the person is asked for a call, for one thing after the other. */
export const stepsOf = (call: Call, session: OutsideSession, servers: Server[], known: Known) => {
  const plan = planOf(call, session.dir, servers)
  return plan ? stepsToWrite(call, session.dir, known, plan) : [stepOf(call, session, servers) ?? []].flat()
}
