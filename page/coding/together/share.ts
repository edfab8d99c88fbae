import type { EngineEvent } from '../../../common/coding'
import { hashOf } from '../../../common/hash'
import { revealHidden } from '../../../common/text'
import { sharingProgress } from '../../coop/guests/tab-values'
import { hideAgents, type Room } from '../../coop/room/room'
import { coopIsHost, coopParticipant, type Session } from '../../coop/room/session'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { showScreen } from '../../kernel/screen'
import { ownState, state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { setPromptText } from '../composer'
import { askEngine } from '../engine'
import { codeMotorEscolhido, isOnPrivateChannel } from '../engine-choices'
import { type CodeProjectState, isBusy, projectOf } from '../project'
import { engineEvents, sessionStarts } from '../project-events'
import { codeNomeCurto, projectName } from '../recent-folders'
import { eventForColleagues } from './event'
import { openIds } from './show-event'
import { MAX_SUGGESTION_CHARS } from './watch'

/** A prompt that a colleague suggests. It waits until the host takes or dismisses it. */
interface Suggestion {
  id: string
  by: string
  nome: string
  text: string
}

export const suggestions = ownState('codeSugestoes', () => ({ all: [] as Suggestion[] }))

declare module '../../coop/room/session' {
  interface Session {
    /** In the room of a thread: whether the host shows their agents there; absent until they first choose to. */
    showsAgents?: boolean
  }
}

const hostedRoom = () => {
  const { room, thread, meta, showsAgents } = state.coopSession ?? {}
  const isShown = !thread || (showsAgents && meta?.code)
  return room && isShown && !room.ended && coopIsHost() ? room : null
}

/** The room in which colleagues watch this window's agents; null if there is none, or on the private channel. */
export const sharingRoom = () => (state.codeUsandoLocal ? null : hostedRoom())

const warn = (error: Error) => console.warn('[coop] código:', error.message)

/** How much of a session the room has received. */
interface Progress {
  /** The turn that is being sent, or the next one. */
  turno: number
  /** The number of the next event to send. */
  next: number
  /** The keys in the database of the events of a turn that is still running. */
  places: string[]
}
const sessions = new Map<string, Progress>()

/** How much the room has received of a project's session, which must exist. */
const progressOf = (project: CodeProjectState) => {
  const { heard, ended } = project
  const id = project.sessionId!
  // A turn that is running is sent from its beginning.
  const progress = sessions.get(id) ?? { turno: ended + 1, next: isBusy(project) ? 0 : heard, places: [] }
  sessions.set(id, progress)
  return progress
}

/** The projects with a turn whose end the room hasn't received yet. */
const unsentProjects = () =>
  [...state.codeProjetos.values()].filter(project => {
    if (!project.sessionId) return false
    const { places, next } = progressOf(project)
    return isBusy(project) || places.length > 0 || next < project.heard
  })

const forgetProgress = () => {
  sessions.clear()
  sharingProgress.set('')
}

/** A project's state, sent beside its events. Some versions of the program don't read it. */
interface SharedProject {
  /** The project's name, as the host sees it. */
  name: string
  /** The session whose events are the project's. */
  session: string
  isBusy: boolean
  /** The ids of open cards and running tool calls. */
  open: string[]
}

const NO_PROJECTS: Record<string, SharedProject> = {}

/** The project states that each room has, by hashes of their folders: colleagues learn a project's name, not its path. */
const sentProjects = new WeakMap<Room, Record<string, SharedProject>>()

const sharedProjects = ({ code }: Room) => {
  const entries = unsentProjects().map((project): [string, SharedProject] => {
    const { pasta, sessionId } = project
    const shared = { name: projectName(pasta), session: sessionId!, isBusy: isBusy(project), open: openIds(project) }
    return [hashOf([code, pasta]), shared]
  })
  return Object.fromEntries(entries)
}

const sendProjects = (room: Room, projects: Record<string, SharedProject>) => {
  if (JSON.stringify(projects) === JSON.stringify(sentProjects.get(room))) return
  sentProjects.set(room, projects)
  room.live.set(room.at('code/session/projects'), projects).catch(warn)
}

/** Sends new projects before their events. Other changes follow the events, which say how something that was open has ended. */
const sendNewProjects = (room: Room) => {
  const sent = sentProjects.get(room) ?? NO_PROJECTS
  const isSent = ([hash, { name, session }]: [string, SharedProject]) =>
    sent[hash]?.name === name && sent[hash].session === session
  const unsent = Object.entries(sharedProjects(room)).filter(entry => !isSent(entry))
  if (unsent.length) sendProjects(room, { ...sent, ...Object.fromEntries(unsent) })
}

/** Removes the events of ended turns from the room: somebody who joins begins with the running turns, or the next one. */
const clearEvents = ({ live, at }: Room, ended?: Progress) => {
  const places = ended?.places.splice(0) ?? []
  const othersRun = [...sessions.values()].some(one => one.places.length)
  const events = at('code/events')
  const cleared = othersRun
    ? live.update(events, Object.fromEntries(places.map(place => [place, null])))
    : live.remove(events)
  cleared.catch(warn)
}

const pushEvent = (room: Room, progress: Progress, event: EngineEvent, folder?: string) => {
  const shared = eventForColleagues(event, folder)
  if (!shared) return
  const pushed = room.live.push(room.at('code/events'), shared)
  pushed.catch(warn)
  progress.places.push(pushed.key!)
  if (event.type === 'session.idle') clearEvents(room, progress)
}

const sendEvent = (room: Room, project: CodeProjectState, progress: Progress, event: EngineEvent) => {
  const { type, data, n } = event
  if (n !== undefined) progress.next = n + 1
  // The turn was over before anybody watched.
  if (!('turno' in data) || data.turno < progress.turno) return
  progress.turno = type === 'session.idle' ? data.turno + 1 : data.turno
  // The request was answered already, perhaps automatically.
  const isAnswered = type.endsWith('asked') && 'id' in data && !openIds(project).includes(data.id)
  if (!isAnswered) pushEvent(room, progress, event, project.pasta)
}

/** Sessions whose missing events are being fetched from the engine. */
const fetching = new WeakSet<Progress>()

/** Sends the room a project's new event, or all events that it lacks. */
const sendProjectEvents = async (room: Room, project: CodeProjectState, event?: EngineEvent) => {
  const { sessionId, heard } = project
  const progress = progressOf(project)
  if (event && (event.n ?? progress.next) === progress.next) return sendEvent(room, project, progress, event)
  if (progress.next >= heard || fetching.has(progress)) return
  fetching.add(progress)
  const id = sessionId!
  const request = askEngine('GET /api/session/{id}/events', { id, since: `${progress.next}` })
  const events = await request.finally(() => fetching.delete(progress))
  if (room !== sharingRoom() || sessions.get(id) !== progress) return
  for (const missed of events)
    if (missed.n! >= progress.next && missed.n! < project.heard) sendEvent(room, project, progress, missed)
  // The engine may not have kept all of these events.
  progress.next = Math.max(progress.next, heard)
}

/** Removes what the room got before the private channel was chosen. */
const removeShared = (room: Room) => {
  if (sentProjects.get(room) === NO_PROJECTS) return
  sentProjects.set(room, NO_PROJECTS)
  room.live.update(room.at('code'), { events: null, 'session/projects': null }).catch(warn)
}

/** Sends the room everything new from all agents. It is called often enough that changes needn't be reported. */
const updateRoom = (source?: CodeProjectState, event?: EngineEvent) => {
  // Events from the private channel must not be sent later either, together with the next turn.
  if (state.codeUsandoLocal) forgetProgress()
  const room = hostedRoom()
  if (!room) return
  if (!sharingRoom()) return removeShared(room)
  sendNewProjects(room)
  for (const project of unsentProjects())
    sendProjectEvents(room, project, project === source ? event : undefined).catch(warn)
  for (const [sessionID, progress] of sessions) {
    // The project was closed or has lost this session, so the end of its turn won't be reported.
    if (progress.places.length && !projectOf(sessionID)) {
      pushEvent(room, progress, { type: 'session.idle', data: { sessionID, turno: progress.turno } })
    }
  }
  sendProjects(room, sharedProjects(room))
}
setInterval(updateRoom, 500)
// Not only by the timer, which browsers slow down while the page is in the background.
engineEvents.on((project, event) => event.type.endsWith('.delta') || updateRoom(project, event))

/** Tells the room which engine runs, and removes the events that are left there, unless a turn is still being sent. */
const codeAnunciarSessaoCoop = (folder: string) => {
  const room = sharingRoom()
  if (!room) return
  const { live, at, selfId } = room
  const pastaLabel = folder && !isOnPrivateChannel(folder) ? codeNomeCurto(folder) : ''
  const session = { hostUid: selfId, engine: codeMotorEscolhido(), pastaLabel, startedAt: live.serverTimestamp() }
  live.update(at('code/session'), session).catch(warn)
  clearEvents(room)
}
sessionStarts.on(({ pasta }) => codeAnunciarSessaoCoop(pasta))

/** Starts to show this window's agents in a room. After a reload, it continues where the page was left. */
export const showAgents = (room: Room) => {
  const { code, left: saved }: { code?: string; left: [string, Progress][] } = JSON.parse(sharingProgress.get() || '{}')
  forgetProgress()
  // Another host may have removed the project states, so they are sent again.
  sentProjects.delete(room)
  if (code === room.code) for (const [id, progress] of saved) sessions.set(id, progress)
  room.onEnd.push(forgetProgress)
  codeAnunciarSessaoCoop(state.codePasta)
  updateRoom()
}
addEventListener('pagehide', () => {
  const room = sharingRoom()
  // After the reload, the room gets a running turn again from its beginning.
  const saved = [...sessions].map(([id, progress]) => [
    id,
    progress.places.length ? { ...progress, next: 0, places: [] } : progress,
  ])
  if (room) sharingProgress.set(JSON.stringify({ code: room.code, left: saved }))
})

/** Removes a suggestion from the host's list for good. `sentText` is what the host has used of it. */
export const dropSuggestion = ({ id }: Suggestion, sentText?: string) => {
  suggestions.all = suggestions.all.filter(one => one.id !== id)
  const room = sharingRoom()
  const usedText = sentText === undefined ? {} : { sentText: sentText.slice(0, MAX_SUGGESTION_CHARS) }
  room?.live.update(room.at(`code/suggestions/${id}`), { status: 'sent', ...usedText }).catch(warn)
  redraw()
}

/** Puts a suggestion into the host's prompt box. Only the host can send it to the agent. */
export const takeSuggestion = (suggestion: Suggestion) => {
  const project = state.codeProjetos.get(state.codePasta)
  showScreen('code')
  // The notice about a suggestion can be clicked after it was taken or dismissed.
  if (!project || !suggestions.all.includes(suggestion)) return
  setPromptText(project, suggestion.text)
  dropSuggestion(suggestion, suggestion.text)
}

/** How many suggestions of one colleague can wait. A further one replaces the oldest. */
const MAX_SUGGESTIONS = 5

/** Collects what colleagues suggest to the host. */
export const followSuggestions = ({ live, at, selfId, onEnd }: Room) => {
  onEnd.push(
    live.onChildAdded(at('code/suggestions'), child => {
      const { by, byName, text, status } = child.val() ?? {}
      if (!coopIsHost() || status !== 'pending' || by === selfId || typeof text !== 'string') return
      const nome = coopParticipant(by)?.name || (typeof byName === 'string' && byName) || t('Um colega')
      // Hidden characters are made visible, since the host sends the text as their own.
      const suggestion = { id: child.key!, by, nome, text: revealHidden(text) }
      const earlier = suggestions.all.filter(one => one.by === by)
      if (earlier.length === MAX_SUGGESTIONS) suggestions.all.splice(suggestions.all.indexOf(earlier[0]), 1)
      suggestions.all.push(suggestion)
      coopToast(
        t('💡 {nome} sugeriu: "{texto}" — clique para revisar', { nome, texto: suggestion.text.slice(0, 60) }),
        () => takeSuggestion(suggestion),
      )
      redraw()
    }),
    () => {
      suggestions.all = []
    },
  )
}

/** Starts or stops showing the agents in the room of a thread. */
export const showInThread = (session: Session, shows: boolean) => {
  const room = session.room!
  const isFirst = session.showsAgents === undefined
  session.showsAgents = shows
  if (shows) {
    session.meta.code = true
    room.write({ 'meta/code': true }).catch(warn)
    if (isFirst) {
      followSuggestions(room)
      // A host who gives up the room and gets it back has to choose again.
      room.follow('meta/host', host => {
        if (host !== session.selfId) session.showsAgents = false
      })
      // Others may stay in the room, or join later.
      room.onEnd.push(() => session.showsAgents && hideAgents(room).catch(warn))
    }
    showAgents(room)
  } else {
    forgetProgress()
    hideAgents(room).catch(warn)
  }
  redraw()
}
