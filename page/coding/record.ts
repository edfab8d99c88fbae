import { onAccount } from '../account/lifetime'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, storageKey } from '../threads/device'
import { bringUnsaved, type Unsaved, unsavedIn } from './files/unsaved'
import type { CodeMessage } from './message'
import { engineSays } from './moments'
import { type CodeProjectState, newProject } from './project'

/**
 * The fields of a project that this device stores until the person deletes the project. Together with the number of messages they
 * are its head record. Each message and each unsaved file has a record of its own, so that an event costs the same in a long
 * conversation as in a short one.
 */
const FIELDS = [
  ...(['texto', 'rascunhos', 'fila', 'sessionId', 'modeloId', 'modeloPedido'] as const),
  ...(['turno', 'ended', 'heard', 'turnoInicio', 'retentativas', 'abaAtiva'] as const),
]
type Head = Pick<CodeProjectState, (typeof FIELDS)[number]> & { length: number }

/** The storage key of a project, and what was last written there. */
interface Home {
  key: string
  head: string
  /** The field values of each record, by message number or file path: a record whose values differ has to be written. */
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

/** Records that have yet to be written, by their storage key. */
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
    // Written after the messages: if the device gets full, the head never counts any that are missing.
    unwritten.delete(home.key)
    unwritten.set(home.key, head)
  }
  home.head = head
  const files = new Map(unsavedIn(project).map(file => [file.caminho, file]))
  for (const path of home.records.keys()) if (typeof path === 'string' && !files.has(path)) note(home, path, {})
  for (const [path, file] of files) note(home, path, file)
}

/** Compares all projects with what was last written, and returns the records to write. So no change has to be reported. */
const takeChanges = () => {
  for (const project of state.codeProjetos.values()) noteChanges(project)
  return [...unwritten].map(([key, value]) => ({ key, value }))
}

const write = async () => {
  const records = takeChanges()
  if (!records.length) return
  try {
    await storage.put(records)
    // A record that has changed again meanwhile has to be written once more.
    for (const { key, value } of records) if (unwritten.get(key) === value) unwritten.delete(key)
  } catch (error) {
    failed(error)
  }
}

let last = Promise.resolve()
let next: Promise<void> | null = null

/** Writes all changes to the device. Resolves once that has been tried: if it fails, the person is told. */
export const keepProjects = () => {
  next ??= last.then(() => {
    next = null
    last = write()
    return last
  })
  return next
}

/** Like `keepProjects`, but looks for changes at once: the projects may leave `state` right after the call. */
export const keepNow = () => {
  takeChanges()
  return keepProjects()
}
engineSays.on((_, { type }) => type.endsWith('.delta') || keepProjects())
// For answers that are still growing, and for what the person is typing.
setInterval(keepProjects, 1000)
addEventListener('pagehide', () => storage.putNow(takeChanges()))
onAccount({ name: 'code-record', order: 70, end: keepNow })

/** All records of a project by storage key. Those that have yet to be written replace the stored ones. */
const recordsAt = async (key: string) => {
  const records = new Map((await storage.all(key)).map(({ key, value }) => [key, value]))
  for (const [place, value] of unwritten) if (place.startsWith(key)) records.set(place, value)
  return records
}

/** Reads a folder's project from the device; null if there is none. */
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

/** The folders whose stored projects hold something that the person could lose, by the same rules as `holdingsOf`. */
export const heldFolders = async () => {
  await keepProjects()
  const { length: from } = root()
  const { keys } = await storage.list(root())
  // Heads and unsaved files only: there may be very many messages, and the head has their number.
  const places = keys.filter(key => /\n(\/|$)/.test(key))
  const values = await storage.read(places)
  const held = places.filter((place, at) => {
    const { length, fila, texto, rascunhos, caminho } = parsed<Partial<Head & Unsaved>>(place, values[at]!) ?? {}
    return length || fila?.length || texto?.trim() || rascunhos?.length || caminho
  })
  return [...new Set(held.map(place => place.slice(from, place.indexOf('\n'))))]
}

/** Deletes a folder's project from the device. The project must be closed, or it would be written again. */
export const forgetProject = async (pasta: string) => {
  // A write that is under way would bring records back.
  await keepProjects()
  const places = [...(await recordsAt(keyOf(pasta))).keys()]
  await storage.change(places, () => places.map(() => null))
  for (const place of places) unwritten.delete(place)
}

/** Moves a stored project to another folder. Neither may have an open project. */
export const moveProject = async (pasta: string, to: string) => {
  await keepProjects()
  const key = keyOf(pasta)
  const records = [...(await recordsAt(key))]
  await storage.put(records.map(([place, value]) => ({ key: keyOf(to) + place.slice(key.length), value })))
  await forgetProject(pasta)
}
