import { state } from '../kernel/state'
import { askEngine } from './engine'
import { beginsAnew } from './events'
import { codeAoEvento } from './listen'
import { type CodeProjectState, isBusy, projectOf, waitsForPerson } from './project'
import { checkSession } from './turn'

/** In ms: how often running turns are checked, and after how much silence the engine is asked about one. */
const PERIOD = 30_000
const CODE_SILENCIO_MAX = 150_000

/** Applies the events that the page has missed of a project, and checks whether the turn still runs. */
const askSince = async (project: CodeProjectState) => {
  const { sessionId: id, heard } = project
  if (!id) return
  const asked = askEngine('GET /api/session/{id}/events', { id, since: `${heard}` })
  // A desktop program that is older than this page may not know the route.
  for (const event of await asked.catch(() => [])) {
    const isNew = project.sessionId === id && event.n! >= project.heard
    if (isNew && (!('delta' in event.data) || beginsAnew(project, event.data))) codeAoEvento(project, event)
  }
  project.ultimoEvento = Date.now()
  await checkSession(project)
}

/** Projects whose missed events are being fetched, and whether to fetch once more after that. */
const asking = new Map<CodeProjectState, boolean>()

/** Brings a project up to date with its engine, whatever the page has missed. */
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
  // The session's project was closed.
  if (!project) return
  const { n = project.heard } = event
  // Earlier events were lost: fetch them, and with them this one.
  if (n > project.heard) void codeReconciliar(project)
  else if (n === project.heard) codeAoEvento(project, event)
})

const projects = () => [...state.codeProjetos.values()]

setInterval(() => {
  for (const project of projects()) {
    // An agent that waits for the person is silent without being stuck.
    const isSilent = Date.now() - project.ultimoEvento >= CODE_SILENCIO_MAX && !waitsForPerson(project)
    if (isBusy(project) && isSilent) void codeReconciliar(project)
  }
}, PERIOD)

const catchUpAll = () => {
  if (!document.hidden) for (const project of projects()) if (isBusy(project)) void codeReconciliar(project)
}
addEventListener('focus', catchUpAll)
document.addEventListener('visibilitychange', catchUpAll)
