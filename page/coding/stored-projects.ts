import { addAccountHooks } from '../account/lifecycle'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { parseRecord, reportWriteFailure, storageKey } from '../threads/device'
import { restoreUnsaved, type UnsavedFile, unsavedIn } from './files/unsaved'
import type { CodeMessage } from './message'
import { type CodeProjectState, newProject } from './project'
import { engineEvents } from './project-events'

/**
 * The fields of a project that this device stores until the person deletes the project. Together with the number of messages they
 * are its head record. Each message and each unsaved file has a record of its own, so that an event writes no more to the device
 * in a long conversation than in a short one.
 */
const FIELDS = [
  ...(['texto', 'rascunhos', 'fila', 'sessionId', 'modeloId', 'modeloPedido'] as const),
  ...(['turno', 'ended', 'heard', 'turnoInicio', 'retentativas', 'abaAtiva'] as const),
]
type Head = Pick<CodeProjectState, (typeof FIELDS)[number]> & { length: number }

/** The storage key of a project, and what was last written there. */
interface StoredState {
  key: string
  head: string
  /** The field values of each record, by message number or file path: a record whose values differ has to be written. */
  records: Map<number | string, unknown[]>
}
const storedStates = new WeakMap<CodeProjectState, StoredState>()

const root = () => `${storageKey('pendrel-code')}/`
const keyOf = (pasta: string) => `${root()}${pasta}\n`

const storedStateOf = (project: CodeProjectState) => {
  const stored = storedStates.get(project) ?? { key: keyOf(project.pasta), head: '', records: new Map() }
  storedStates.set(project, stored)
  return stored
}

const recordKeyOf = (key: string, at: number | string) =>
  key + (typeof at === 'number' ? `${at}`.padStart(8, '0') : `/${at}`)

/** Records that have yet to be written, by their storage key. */
const unwritten = new Map<string, string>()

const queueRecord = ({ key, records }: StoredState, at: number | string, record: object) => {
  const fields = Object.values(record)
  const oldFields = records.get(at)
  if (oldFields?.length === fields.length && fields.every((value, field) => value === oldFields[field])) return
  records.set(at, fields)
  unwritten.set(recordKeyOf(key, at), JSON.stringify(record))
}

const queueChanges = (project: CodeProjectState) => {
  const stored = storedStateOf(project)
  for (const [at, message] of project.mensagens.entries()) queueRecord(stored, at, message)
  const fields = FIELDS.map(field => [field, project[field]])
  const head = JSON.stringify(Object.fromEntries([...fields, ['length', project.mensagens.length]]))
  if (head !== stored.head) {
    // Written after the messages: if the device gets full, the head never counts any that are missing.
    unwritten.delete(stored.key)
    unwritten.set(stored.key, head)
  }
  stored.head = head
  const files = new Map(unsavedIn(project).map(file => [file.caminho, file]))
  for (const path of stored.records.keys())
    if (typeof path === 'string' && !files.has(path)) queueRecord(stored, path, {})
  for (const [path, file] of files) queueRecord(stored, path, file)
}

/** Compares all projects with what was last written, and returns the records to write. So no code has to report its changes. */
const changedRecords = () => {
  for (const project of state.codeProjetos.values()) queueChanges(project)
  return [...unwritten].map(([key, value]) => ({ key, value }))
}

const write = async () => {
  const records = changedRecords()
  if (!records.length) return
  try {
    await storage.put(records)
    // A record that has changed again meanwhile has to be written once more.
    for (const { key, value } of records) if (unwritten.get(key) === value) unwritten.delete(key)
  } catch (error) {
    reportWriteFailure(error)
  }
}

let lastWrite = Promise.resolve()
let nextWrite: Promise<void> | null = null

/** Writes all changes to the device. Resolves once that has been tried: if it fails, the person is told. */
export const saveProjects = () => {
  nextWrite ??= lastWrite.then(() => {
    nextWrite = null
    lastWrite = write()
    return lastWrite
  })
  return nextWrite
}

/** Like `saveProjects`, but looks for changes at once: the projects may leave `state` right after the call. */
export const saveProjectsNow = () => {
  changedRecords()
  return saveProjects()
}
engineEvents.on((_, { type }) => type.endsWith('.delta') || saveProjects())
// For answers that are still growing, and for what the person is typing.
setInterval(saveProjects, 1000)
addEventListener('pagehide', () => storage.putNow(changedRecords()))
addAccountHooks({ name: 'code-record', order: 70, end: saveProjectsNow })

/** All records of a project by storage key. Those that have yet to be written replace the stored ones. */
const recordsAt = async (key: string) => {
  const records = new Map((await storage.all(key)).map(({ key, value }) => [key, value]))
  for (const [recordKey, value] of unwritten) if (recordKey.startsWith(key)) records.set(recordKey, value)
  return records
}

/** Reads a folder's project from the device; null if there is none. */
export const readProject = async (pasta: string): Promise<CodeProjectState | null> => {
  const project = newProject(pasta)
  const { key, records } = storedStateOf(project)
  const stored = await recordsAt(key)
  const read = <T extends object>(recordKey: string) => {
    const value = stored.get(recordKey)
    return value === undefined ? undefined : parseRecord<T>(recordKey, value)
  }
  const head = read<Head>(key)
  if (!head) return null
  const { length, ...fields } = head
  Object.assign(project, fields)
  for (let at = 0; at < length; at++) {
    const message = read<CodeMessage>(recordKeyOf(key, at))
    if (!message) continue
    records.set(at, Object.values(message))
    project.mensagens.push(message)
  }
  const files = [...stored.keys()].flatMap(
    fullKey => (fullKey.startsWith(recordKeyOf(key, '')) && read<UnsavedFile>(fullKey)) || [],
  )
  const unsaved = files.filter(({ caminho }) => caminho)
  for (const file of unsaved) records.set(file.caminho, Object.values(file))
  restoreUnsaved(project, unsaved)
  return project
}

/** The folders whose stored projects hold something that the person could lose, by the same rules as `possibleLosses`. */
export const foldersToKeep = async () => {
  await saveProjects()
  const { length: rootLength } = root()
  const { keys } = await storage.list(root())
  // Heads and unsaved files only: there may be very many messages, and the head has their number.
  const recordKeys = keys.filter(key => /\n(\/|$)/.test(key))
  const values = await storage.read(recordKeys)
  const filled = recordKeys.filter((recordKey, at) => {
    const { length, fila, texto, rascunhos, caminho } =
      parseRecord<Partial<Head & UnsavedFile>>(recordKey, values[at]!) ?? {}
    return length || fila?.length || texto?.trim() || rascunhos?.length || caminho
  })
  return [...new Set(filled.map(fullKey => fullKey.slice(rootLength, fullKey.indexOf('\n'))))]
}

/** Deletes a folder's project from the device. The project must be closed, or it would be written again. */
export const forgetProject = async (pasta: string) => {
  // A write that is under way would bring records back.
  await saveProjects()
  const recordKeys = [...(await recordsAt(keyOf(pasta))).keys()]
  await storage.change(recordKeys, () => recordKeys.map(() => null))
  for (const recordKey of recordKeys) unwritten.delete(recordKey)
}

/** Moves a stored project to another folder. Neither may have an open project. */
export const moveProject = async (pasta: string, to: string) => {
  await saveProjects()
  const key = keyOf(pasta)
  const records = [...(await recordsAt(key))]
  await storage.put(records.map(([recordKey, value]) => ({ key: keyOf(to) + recordKey.slice(key.length), value })))
  await forgetProject(pasta)
}
