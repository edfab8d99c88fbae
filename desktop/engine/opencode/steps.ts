import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { patternOf } from '../../../common/mcp/summary'
import { isWithin, realPath } from '../../folders'
import { MARK } from '../../process'
import type { Step } from '../asking'
import { editCard, presentText, runCard, serverCard, toolCard, writeCard } from '../cards'
import { changeOf } from '../change'
import { edited, inFormOf } from '../edit'
import { BROKEN, failure } from '../failure'
import { LEFT_BEHIND, leavesFolder } from '../leaving'
import { isOfGit, readWhole } from '../project'
import type { ToolServers } from '../servers'
import type { OutsideSession } from './session'

/** A call of one of the outside program's tools, before it runs. */
export interface Call {
  tool: string
  args: Record<string, unknown>
}

/** Its tools that look at files or at nothing, and a helper's work is a call of its own each time. */
const LOOKING = ['read', 'glob', 'grep', 'list', 'lsp']
const HARMLESS = ['todowrite', 'todoread', 'question', 'skill', 'task', 'invalid']
/** Those that change files or run something. */
export const CHANGING = ['edit', 'write', 'multiedit', 'patch', 'apply_patch', 'bash']

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** The files that a patch names, or only those that it makes. As for the program, only \n ends a line. */
const filesIn = (patch: string, line = /^\*\*\* (?:(?:Add|Update|Delete) File|Move to):(.*)$/s) =>
  patch.split('\n').flatMap(text => text.match(line)?.[1].trim() ?? [])
const madeBy = (patch: string) => filesIn(patch, /^\*\*\* (?:Add File|Move to):(.*)$/s)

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
  if (tool === 'apply_patch' || tool === 'patch')
    return filesIn(text(args.patchText)).map(file => resolve(project, file))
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

const step = (tool: string, pattern: string, ask: Step['ask'], isBeyond?: boolean): Step => ({
  action: tool,
  pattern,
  source: 'native',
  ask,
  isBeyond,
})

const editIn = ({ filePath, oldString, newString, replaceAll }: Call['args'], project: string) =>
  edited(project, { filePath: text(filePath), oldText: text(oldString), newText: text(newString) }, !!replaceAll)

/** What an edit makes of a file. One that changes many places shows them all. */
const editOf = async (args: Call['args'], project: string) => {
  if (!args.oldString) return changeOf('', text(args.newString))
  const { text: after, old, next } = await editIn(args, project)
  return args.replaceAll ? changeOf(await readWhole(project, text(args.filePath)), after) : changeOf(old, next)
}

/** A patch with the line ends of the files that it changes: the program also writes the lines around a change as it has them. */
const patchInForm = async (patch: string, project: string) => {
  const parts = patch.split(/(?<=\n)(?=\*\*\* (?:(?:Add|Update|Delete) File:|End Patch))/)
  const formed = parts.map(async part => {
    const [file] = part.startsWith('*** Update') ? filesIn(part) : []
    return file ? inFormOf(await presentText(project, file), part) : part
  })
  return (await Promise.all(formed)).join('')
}

/**
 * What a call gets in the place of what its model wrote, as our own engine understands it. The program would change also what is
 * only nearly that, in another way, which nobody has read then; and it gives every file that it writes the line ends of the model.
 */
export const understood = async ({ tool, args }: Call, project: string): Promise<Call['args'] | undefined> => {
  try {
    if (tool === 'write') {
      const content = inFormOf(await presentText(project, text(args.filePath)), text(args.content))
      return content === args.content ? undefined : { content }
    }
    if (tool === 'patch' || tool === 'apply_patch') {
      const patchText = await patchInForm(text(args.patchText), project)
      return patchText === args.patchText ? undefined : { patchText }
    }
    if (tool !== 'edit' || !args.oldString) return
    const { old, next } = await editIn(args, project)
    return old === args.oldString ? undefined : { oldString: old, newString: next }
  } catch {
    // What can't be done the program says itself.
  }
}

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

/** How the person is asked for a call; null for one that needs no asking. */
export const stepOf = (call: Call, { dir: project, own }: OutsideSession, servers: Server[]): Step | null => {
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
    case 'write':
      return step(tool, tool, () => writeCard(project, file, text(args.content)), isOfGit(project, file))
    case 'edit':
      return step(
        tool,
        tool,
        async () => editCard(project, [file], await editOf(args, project)),
        isOfGit(project, file),
      )
    case 'patch':
    case 'apply_patch': {
      const patch = text(args.patchText)
      const files = filesIn(patch)
      const ask = () => {
        const lost = madeBy(patch).find(file => existsSync(resolve(project, file)))
        // The program would write over it, and the patch doesn't show what it loses.
        if (lost) throw failure(BROKEN, `${lost} já existe, e nada foi feito. Mude-o com "Update File".`)
        return editCard(project, files, patch)
      }
      return step(
        tool,
        'edit',
        ask,
        files.some(file => isOfGit(project, file)),
      )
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
