import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { Words } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { isWithin, realPath } from '../../folders'
import type { Asking, Step } from '../asking'
import { changeOf } from '../harness/tools/change'
import { ANY_COMMAND } from '../harness/tools/command'
import { writingOf } from '../harness/tools/files'
import { leavesFolder } from '../leaving'
import type { ToolServers } from '../servers'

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

/** The files that a patch names. */
const filesIn = (patch: string) =>
  [...patch.matchAll(/^\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+)$/gm)].map(([, file]) => file.trim())

/** What the program reads along with a file, from each folder above it. */
const guidesTo = (place: string, project: string) => {
  const guides: string[] = []
  for (let folder = place; isWithin(project, folder); folder = dirname(folder)) {
    guides.push(...['AGENTS.md', 'CLAUDE.md', 'CONTEXT.md'].map(name => join(folder, name)).filter(existsSync))
    if (folder === project) break
  }
  return guides
}

/** The files and folders that a call works on. A command names its own. */
const placesOf = ({ tool, args }: Call, project: string) => {
  if (tool === 'apply_patch' || tool === 'patch')
    return filesIn(text(args.patchText)).map(file => resolve(project, file))
  const place = resolve(project, text(args.filePath) || text(args.path))
  if (tool === 'read') return [place, ...guidesTo(place, project)]
  return [...LOOKING, ...CHANGING].includes(tool) && tool !== 'bash' ? [place] : []
}

/** Where a call would leave the project's folder, by whatever way. `lent` are files elsewhere that it may read. */
export const wayOut = (call: Call, project: string, lent: Set<string>) => {
  const root = realPath(project)
  return placesOf(call, project).find(place => {
    const real = realPath(place)
    return !root || !real || !(isWithin(root, real) || (LOOKING.includes(call.tool) && lent.has(real)))
  })
}

/** As the program writes the names of servers and of their tools. */
const written = (name: string) => name.replace(/[^\w-]/g, '_')

const step = (tool: string, key: string, ask: Step['ask'], isBeyond?: boolean): Step => ({
  ...{ action: tool, pattern: key, key, source: 'native', ask, isBeyond },
})

const editing = (filePath: string, change: string): Asking => ({
  words: { text: 'Editar o arquivo {alvo}', values: { alvo: filePath } },
  target: filePath,
  always: { text: 'editar qualquer arquivo do projeto' },
  change,
})

/** How the person is asked for a call; null for one that needs no asking. */
export const stepOf = ({ tool, args }: Call, project: string, servers: ToolServers): Step | null => {
  const asking = (words: Words, target: string, always: Words) => () => ({ words, target, always })
  const file = text(args.filePath)
  switch (tool) {
    case 'bash': {
      const command = text(args.command)
      const from = resolve(project, text(args.workdir))
      const words = { text: 'Rodar o comando: {alvo}', values: { alvo: command } }
      const isBeyond = leavesFolder(command, project) || leavesFolder(from, project)
      return step(tool, tool, asking(words, command, ANY_COMMAND), isBeyond)
    }
    case 'write':
      return step(tool, tool, () => writingOf(project, file, text(args.content)))
    case 'edit':
      return step(tool, 'edit', () => editing(file, changeOf(text(args.oldString), text(args.newString))))
    case 'patch':
    case 'apply_patch': {
      const patch = text(args.patchText)
      return step(tool, 'edit', () => editing(filesIn(patch).join(', '), patch))
    }
    case 'webfetch': {
      const url = text(args.url)
      const site = URL.canParse(url) ? new URL(url).host : url
      const words = { text: 'Abrir o endereço {alvo}', values: { alvo: url } }
      return step(
        tool,
        `${tool} ${site}`,
        asking(words, url, { text: 'abrir qualquer página de {site}', values: { site } }),
      )
    }
    case 'read': {
      if (!/\.env(\.[^/\\]*)?$/.test(file)) return null
      const words = { text: 'Ler o arquivo {alvo}', values: { alvo: file } }
      return step(tool, tool, asking(words, file, { text: 'ler qualquer arquivo do projeto' }))
    }
  }
  if ([...LOOKING, ...HARMLESS].includes(tool)) return null
  const target = beginning(JSON.stringify(args), 200)
  // Only what a server really has counts, since any name can look like one.
  for (const { nome: server, tools } of servers.resumo()) {
    for (const { nome } of tools) {
      if (tool !== `${written(server)}_${written(nome)}`) continue
      const values = { servidor: server, tool: nome }
      const ask = asking({ text: 'Plugin {servidor} → {tool}', values }, target, {
        text: 'usar {tool} de {servidor}',
        values,
      })
      return { ...step(tool, JSON.stringify([server, nome]), ask), pattern: `${server}_${nome}`, source: 'mcp' }
    }
  }
  return step(
    tool,
    tool,
    asking({ text: 'Executar {tool}', values: { tool } }, target, { text: 'usar {tool}', values: { tool } }),
  )
}
