import { state } from '../kernel/state'
import { askEngine } from './engine'
import { beginsAnew } from './events'
import { codeAoEvento } from './listen'
import { type CodeProjectState, isBusy, projectOf, waitsForPerson } from './project'
import { checkSession } from './turn'

/** Milliseconds between two looks at the turns that run, and of silence after which the engine is asked about one. */
const PERIOD = 30_000
const CODE_SILENCIO_MAX = 150_000

/** Takes what the engine has said of a project since the page last heard it, and finds out whether it goes on. */
const askSince = async (project: CodeProjectState) => {
  const { sessionId: id, heard } = project
  if (!id) return
  const asked = askEngine('GET /api/session/{id}/events', { id, since: `${heard}` })
  // A program that was started before this page was built keeps none.
  for (const event of await asked.catch(() => [])) {
    const isNew = project.sessionId === id && event.n! >= project.heard
    if (isNew && (!('delta' in event.data) || beginsAnew(project, event.data))) codeAoEvento(project, event)
  }
  project.ultimoEvento = Date.now()
  await checkSession(project)
}

/** Projects whose engine is being asked, and whether it has to be asked again. */
const asking = new Map<CodeProjectState, boolean>()

/** Brings a project in step with its engine, whatever the page has missed. Silence ends nothing. */
export const codeReconciliar = async (project: CodeProjectState) => {
  const isAsked = asking.has(project)
  asking.set(project, true)
  if (isAsked) return
  try {
    while (asking.get(project)) {
      asking.set(project, false)
      await askSince(project)
    }
  } finally {
    asking.delete(project)
  }
}

window.velmoraCode!.onEvent(event => {
  const project = projectOf(event.data.sessionID)
  // A session that nobody has any more.
  if (!project) return
  const { n = project.heard } = event
  // What came before it got lost on the way, and comes first.
  if (n > project.heard) void codeReconciliar(project)
  else if (n === project.heard) codeAoEvento(project, event)
})

const projects = () => [...state.codeProjetos.values()]

setInterval(() => {
  for (const project of projects()) {
    // An agent that waits for the person has every right to be silent.
    const isSilent = Date.now() - project.ultimoEvento >= CODE_SILENCIO_MAX && !waitsForPerson(project)
    if (isBusy(project) && isSilent) void codeReconciliar(project)
  }
}, PERIOD)

const comeBack = () => {
  if (!document.hidden) for (const project of projects()) if (isBusy(project)) void codeReconciliar(project)
}
addEventListener('focus', comeBack)
document.addEventListener('visibilitychange', comeBack)
