import { onAccount } from '../account/lifetime'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, storageKey } from '../threads/device'
import type { CodeMessage } from './message'
import { engineSays } from './moments'
import { type CodeProjectState, newProject } from './project'

/**
 * What this device keeps of a project until the person ends it, whichever engine it works with: a head with these fields and
 * the number of its messages, and behind it each message. So a step costs the same in a long conversation as in a short one.
 */
const FIELDS = [
  ...(['texto', 'fila', 'sessionId', 'modeloId', 'modeloPedido'] as const),
  ...(['turno', 'ended', 'turnoInicio', 'retentativas'] as const),
]
type Head = Pick<CodeProjectState, (typeof FIELDS)[number]> & { length: number }

/** Where a project stands on the device, and what stands there. */
interface Home {
  key: string
  head: string
  /** The values of each message's fields. A message that changes has others. */
  messages: unknown[][]
}
const homes = new WeakMap<CodeProjectState, Home>()

const homeOf = (project: CodeProjectState) => {
  const home = homes.get(project) ?? {
    key: `${storageKey('pendrel-code')}/${project.pasta}\n`,
    head: '',
    messages: [],
  }
  homes.set(project, home)
  return home
}

const placeOf = ({ key }: Home, at: number) => `${key}${`${at}`.padStart(8, '0')}`

/** What isn't on the device yet, by its place. */
const unwritten = new Map<string, string>()

const noteChanges = (project: CodeProjectState) => {
  const home = homeOf(project)
  project.mensagens.forEach((message, at) => {
    const fields = Object.values(message)
    const before = home.messages[at]
    if (before?.length === fields.length && fields.every((value, field) => value === before[field])) return
    home.messages[at] = fields
    unwritten.set(placeOf(home, at), JSON.stringify(message))
  })
  const fields = FIELDS.map(field => [field, project[field]])
  const head = JSON.stringify(Object.fromEntries([...fields, ['length', project.mensagens.length]]))
  if (head !== home.head) unwritten.set(home.key, head)
  home.head = head
}

/** What has changed in all projects. Nothing that changes one has to say so. */
const takeChanges = () => {
  for (const project of state.codeProjetos.values()) noteChanges(project)
  return [...unwritten].map(([key, value]) => ({ key, value }))
}

const write = async () => {
  const records = takeChanges()
  if (!records.length) return
  try {
    await storage.put(records)
    // Some may have changed again meanwhile.
    for (const { key, value } of records) if (unwritten.get(key) === value) unwritten.delete(key)
  } catch (error) {
    failed(error)
  }
}

let last = Promise.resolve()
let next: Promise<void> | null = null

/** Done once what has changed until now is on the device. */
export const keepProjects = () => {
  next ??= last.then(() => {
    next = null
    last = write()
    return last
  })
  return next
}
engineSays.add({ name: 'record', follow: (_, { type }) => !type.endsWith('.delta') && keepProjects() })
/** What grows, and what the person is typing. */
setInterval(keepProjects, 1000)
addEventListener('pagehide', () => storage.putNow(takeChanges()))
onAccount({
  name: 'code-record',
  order: 70,
  end() {
    // Its projects go now.
    takeChanges()
    return keepProjects()
  },
})

/** The project of a folder as it was left here. */
export const readProject = async (pasta: string): Promise<CodeProjectState | null> => {
  const project = newProject(pasta)
  const home = homeOf(project)
  const [first, ...rest] = await storage.all(home.key)
  const head = first?.key === home.key && parsed<Head>(first.key, first.value)
  if (!head) return null
  const { length, ...fields } = head
  const messages = rest.map(({ key, value }) => parsed<CodeMessage>(key, value))
  home.messages = messages.map(message => Object.values(message ?? {}))
  return Object.assign(project, fields, { mensagens: messages.slice(0, length).filter(one => !!one) })
}

/** The person has ended it. */
export const forgetProject = async (project: CodeProjectState) => {
  const home = homeOf(project)
  const places = [home.key, ...home.messages.map((_, at) => placeOf(home, at))]
  for (const place of places) unwritten.delete(place)
  await storage.change(places, () => places.map(() => null))
}
