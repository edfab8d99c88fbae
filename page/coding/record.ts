import { onAccount } from '../account/lifetime'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, storageKey } from '../threads/device'
import { bringUnsaved, type Unsaved, unsavedIn } from './files/unsaved'
import type { CodeMessage } from './message'
import { engineSays } from './moments'
import { type CodeProjectState, newProject } from './project'

/**
 * What this device keeps of a project until the person deletes it, whichever engine it works with: a head with these fields and
 * the number of its messages, and behind it each message and each file that isn't saved. So a step costs the same in a long
 * conversation as in a short one.
 */
const FIELDS = [
  ...(['texto', 'rascunhos', 'fila', 'sessionId', 'modeloId', 'modeloPedido'] as const),
  ...(['turno', 'ended', 'heard', 'turnoInicio', 'retentativas', 'abaAtiva'] as const),
]
type Head = Pick<CodeProjectState, (typeof FIELDS)[number]> & { length: number }

/** Where a project stands on the device, and what stands there. */
interface Home {
  key: string
  head: string
  /** The values of each record's fields, by a message's number or a file's path. One that changes has others. */
  records: Map<number | string, unknown[]>
}
const homes = new WeakMap<CodeProjectState, Home>()

const root = () => `${storageKey('pendrel-code')}/`
const keyOf = (pasta: string) => `${root()}${pasta}\n`

const homeOf = (project: CodeProjectState) => {
  const home = homes.get(project) ?? { key: keyOf(project.pasta), head: '', records: new Map() }
  homes.set(project, home)
  return home
}

const placeOf = (key: string, at: number | string) =>
  key + (typeof at === 'number' ? `${at}`.padStart(8, '0') : `/${at}`)

/** What isn't on the device yet, by its place. */
const unwritten = new Map<string, string>()

const note = ({ key, records }: Home, at: number | string, record: object) => {
  const fields = Object.values(record)
  const before = records.get(at)
  if (before?.length === fields.length && fields.every((value, field) => value === before[field])) return
  records.set(at, fields)
  unwritten.set(placeOf(key, at), JSON.stringify(record))
}

const noteChanges = (project: CodeProjectState) => {
  const home = homeOf(project)
  for (const [at, message] of project.mensagens.entries()) note(home, at, message)
  const fields = FIELDS.map(field => [field, project[field]])
  const head = JSON.stringify(Object.fromEntries([...fields, ['length', project.mensagens.length]]))
  if (head !== home.head) {
    // A full device may take only the first ones: no head says more than there is.
    unwritten.delete(home.key)
    unwritten.set(home.key, head)
  }
  home.head = head
  const files = new Map(unsavedIn(project).map(file => [file.caminho, file]))
  for (const path of home.records.keys()) if (typeof path === 'string' && !files.has(path)) note(home, path, {})
  for (const [path, file] of files) note(home, path, file)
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

/** The same, and the projects may go from the page right after. */
export const keepNow = () => {
  takeChanges()
  return keepProjects()
}
engineSays.on((_, { type }) => type.endsWith('.delta') || keepProjects())
/** What grows, and what the person is typing. */
setInterval(keepProjects, 1000)
addEventListener('pagehide', () => storage.putNow(takeChanges()))
onAccount({ name: 'code-record', order: 70, end: keepNow })

/** All that is kept under a project's key, by its place: what the device has yet to take is newer. */
const recordsAt = async (key: string) => {
  const records = new Map((await storage.all(key)).map(({ key, value }) => [key, value]))
  for (const [place, value] of unwritten) if (place.startsWith(key)) records.set(place, value)
  return records
}

/** The project of a folder as it was left here. */
export const readProject = async (pasta: string): Promise<CodeProjectState | null> => {
  const project = newProject(pasta)
  const { key, records } = homeOf(project)
  const found = await recordsAt(key)
  const read = <T extends object>(place: string) => {
    const value = found.get(place)
    return value === undefined ? undefined : parsed<T>(place, value)
  }
  const head = read<Head>(key)
  if (!head) return null
  const { length, ...fields } = head
  Object.assign(project, fields)
  for (let at = 0; at < length; at++) {
    const message = read<CodeMessage>(placeOf(key, at))
    if (!message) continue
    records.set(at, Object.values(message))
    project.mensagens.push(message)
  }
  const files = [...found.keys()].flatMap(place => (place.startsWith(placeOf(key, '')) && read<Unsaved>(place)) || [])
  const unsaved = files.filter(({ caminho }) => caminho)
  for (const file of unsaved) records.set(file.caminho, Object.values(file))
  bringUnsaved(project, unsaved)
  return project
}

/** The folders of all projects that would be missed, for what `holdingsOf` tells of an open one. */
export const heldFolders = async () => {
  await keepProjects()
  const { length: from } = root()
  const { keys } = await storage.list(root())
  // Of the messages, which are many, the head tells the number.
  const places = keys.filter(key => /\n(\/|$)/.test(key))
  const values = await storage.read(places)
  const held = places.filter((place, at) => {
    const { length, fila, texto, rascunhos, caminho } = parsed<Partial<Head & Unsaved>>(place, values[at]!) ?? {}
    return length || fila?.length || texto?.trim() || rascunhos?.length || caminho
  })
  return [...new Set(held.map(place => place.slice(from, place.indexOf('\n'))))]
}

/** Deletes all that is kept of a folder's project, which isn't open any more. */
export const forgetProject = async (pasta: string) => {
  // What is being written would come after it.
  await keepProjects()
  const places = [...(await recordsAt(keyOf(pasta))).keys()]
  await storage.change(places, () => places.map(() => null))
  for (const place of places) unwritten.delete(place)
}

/** Gives it to another folder, whose own isn't open either. */
export const moveProject = async (pasta: string, to: string) => {
  await keepProjects()
  const key = keyOf(pasta)
  const records = [...(await recordsAt(key))]
  await storage.put(records.map(([place, value]) => ({ key: keyOf(to) + place.slice(key.length), value })))
  await forgetProject(pasta)
}
