import { state } from '../kernel/state'
import { resetIfBehind } from './apply-event'
import { askEngine } from './engine'
import { codeAoEvento } from './handle-event'
import { type CodeProjectState, isBusy, projectOf, waitsForPerson } from './project'
import { checkSession } from './turn'

/** In ms: how often running turns are checked, and after how much silence the engine is asked about one. */
const CHECK_PERIOD_MS = 30_000
const CODE_SILENCIO_MAX = 150_000

/** Applies the events that the page has missed of a project, and checks whether the turn still runs. */
const applyMissedEvents = async (project: CodeProjectState) => {
  const { sessionId: id, heard } = project
  if (!id) return
  const request = askEngine('GET /api/session/{id}/events', { id, since: `${heard}` })
  // A desktop program that is older than this page may not know the route.
  for (const event of await request.catch(() => [])) {
    const isNew = project.sessionId === id && event.n! >= project.heard
    if (isNew && (!('delta' in event.data) || resetIfBehind(project, event.data))) codeAoEvento(project, event)
  }
  project.ultimoEvento = Date.now()
  await checkSession(project)
}

/** Projects whose missed events are being fetched, and whether to fetch once more after that. */
const catchingUp = new Map<CodeProjectState, boolean>()

/** Brings a project up to date with its engine, whatever the page has missed. */
export const codeReconciliar = async (project: CodeProjectState) => {
  const isRunning = catchingUp.has(project)
  catchingUp.set(project, true)
  if (isRunning) return
  try {
    while (catchingUp.get(project)) {
      catchingUp.set(project, false)
      await applyMissedEvents(project)
    }
  } finally {
    catchingUp.delete(project)
  }
}

window.velmoraCode!.onEvent(event => {
  const project = projectOf(event.data.sessionID)
  // The event has no session, or the session's project was closed or has another one by now.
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
}, CHECK_PERIOD_MS)

const catchUpAll = () => {
  if (!document.hidden) for (const project of projects()) if (isBusy(project)) void codeReconciliar(project)
}
addEventListener('focus', catchUpAll)
document.addEventListener('visibilitychange', catchUpAll)
