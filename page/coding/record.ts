import { onAccount } from '../account/lifetime'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'
import { failed, parsed, storageKey } from '../threads/device'
import type { CodeMessage } from './message'
import { type CodeProjectState, newProject } from './project'

/**
 * What this device keeps of a project until the person ends it, whichever engine it works with: one small record with these
 * fields, and one for each message. So a step costs the same in a long conversation as in a short one.
 */
type Head = Pick<CodeProjectState, (typeof FIELDS)[number]>
const FIELDS = [
  ...(['texto', 'fila', 'sessionId', 'modeloId', 'modeloPedido'] as const),
  ...(['turno', 'ended', 'turnoInicio', 'retentativas'] as const),
]

/** Where a project stands on the device, and what was last written there. */
interface Home {
  key: string
  head: string
  /** The fields of each message: one that changes gets new values. */
  messages: unknown[][]
}
const homes = new WeakMap<CodeProjectState, Home>()

/** The messages stand behind the head, in their order. */
const placeOf = (key: string, at: number) => `${key}${`${at}`.padStart(8, '0')}`

const newHome = ({ pasta }: CodeProjectState): Home => ({
  key: `${storageKey('pendrel-code')}/${pasta}\n`,
  head: '',
  messages: [],
})

/** Writes down what has changed in a project. */
const keepProject = (project: CodeProjectState) => {
  const home = homes.get(project) ?? newHome(project)
  homes.set(project, home)
  const { key, messages } = home
  const set = (place: string, value: string, forget: () => void) =>
    storage.set(place, value).catch(error => {
      forget()
      failed(error)
    })
  project.mensagens.forEach((message, at) => {
    const fields = Object.values(message)
    const before = messages[at]
    if (before?.length === fields.length && fields.every((value, field) => value === before[field])) return
    messages[at] = fields
    void set(placeOf(key, at), JSON.stringify(message), () => (messages[at] = []))
  })
  const gone = messages.splice(project.mensagens.length)
  gone.forEach((_, at) => void storage.delete(placeOf(key, project.mensagens.length + at)))
  const head = JSON.stringify(Object.fromEntries(FIELDS.map(field => [field, project[field]])))
  if (head === home.head) return
  home.head = head
  void set(key, head, () => (home.head = ''))
}

/** The project of a folder as it was left here. */
export const readProject = async (pasta: string): Promise<CodeProjectState | null> => {
  const project = newProject(pasta)
  const home = newHome(project)
  const { key } = home
  const [head, ...records] = await storage.all(key)
  if (head?.key !== key) return null
  const messages = records.map(({ key, value }) => parsed<CodeMessage>(key, value)).filter(one => !!one)
  Object.assign(project, parsed<Head>(key, head.value), { mensagens: messages })
  // With one missing, all of them are written anew at their places.
  const isWhole = !records.length || records.at(-1)!.key === placeOf(key, messages.length - 1)
  home.messages = isWhole ? messages.map(message => Object.values(message)) : records.map(() => [])
  homes.set(project, home)
  return project
}

/** The person has ended it. */
export const forgetProject = async (project: CodeProjectState) => {
  const { key, messages } = homes.get(project) ?? newHome(project)
  homes.delete(project)
  const places = [key, ...messages.map((_, at) => placeOf(key, at))]
  await storage.change(places, () => places.map(() => null))
}

/** Nothing that changes a project has to say so. */
const keepAll = () => {
  for (const project of state.codeProjetos.values()) keepProject(project)
}
setInterval(keepAll, 1000)
addEventListener('pagehide', keepAll)
onAccount({ name: 'code-record', order: 70, end: keepAll })
