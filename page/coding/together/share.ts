import type { EngineEvent } from '../../../common/coding'
import { printOf } from '../../../common/print'
import { undisguised } from '../../../common/text'
import { agentsShown } from '../../coop/guests/tab'
import { hideAgents, type Room } from '../../coop/room/room'
import { coopIsHost, coopParticipant, type Session } from '../../coop/room/session'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { showScreen } from '../../kernel/screen'
import { ownState, state } from '../../kernel/state'
import { fillCode } from '../composer'
import { askEngine } from '../engine'
import { engineSays, sessionStarts } from '../moments'
import { codeMotorEscolhido, worksPrivately } from '../motor'
import { type CodeProjectState, isBusy, projectOf } from '../project'
import { codeNomeCurto, projectName } from '../recents'
import { forColleagues } from './event'
import { openIn } from './present'
import { LONGEST } from './watch'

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
export const ownRoom = () => (state.codeUsandoLocal ? null : hostedRoom())

const warn = (error: Error) => console.warn('[coop] código:', error.message)

/** How much of a session the room has received. */
interface Told {
  /** The turn that is being sent, or the next one. */
  turno: number
  /** The number of the next event to send. */
  next: number
  /** The keys in the database of the events of a turn that is still running. */
  places: string[]
}
const sessions = new Map<string, Told>()

/** How much the room has received of a project's session, which must exist. */
const toldOf = (project: CodeProjectState) => {
  const { heard, ended } = project
  const id = project.sessionId!
  // A turn that is running is sent from its beginning.
  const told = sessions.get(id) ?? { turno: ended + 1, next: isBusy(project) ? 0 : heard, places: [] }
  sessions.set(id, told)
  return told
}

/** The projects with a turn whose end the room hasn't received yet. */
const shown = () =>
  [...state.codeProjetos.values()].filter(project => {
    if (!project.sessionId) return false
    const { places, next } = toldOf(project)
    return isBusy(project) || places.length > 0 || next < project.heard
  })

const forget = () => {
  sessions.clear()
  agentsShown.set('')
}

/** A project's state, sent beside its events. Some versions of the program don't read it. */
interface Part {
  /** The project's name, as the host sees it. */
  name: string
  /** The session whose events are the project's. */
  session: string
  isBusy: boolean
  /** The ids of open cards and running tool calls. */
  open: string[]
}

const NONE: Record<string, Part> = {}

/** The project states that each room has, by hashes of their folders: colleagues learn a project's name, not its path. */
const parts = new WeakMap<Room, Record<string, Part>>()

const partsNow = ({ code }: Room) => {
  const told = shown().map((project): [string, Part] => {
    const { pasta, sessionId } = project
    const part = { name: projectName(pasta), session: sessionId!, isBusy: isBusy(project), open: openIn(project) }
    return [printOf([code, pasta]), part]
  })
  return Object.fromEntries(told)
}

const tellParts = (room: Room, now: Record<string, Part>) => {
  if (JSON.stringify(now) === JSON.stringify(parts.get(room))) return
  parts.set(room, now)
  room.live.set(room.at('code/session/projects'), now).catch(warn)
}

/** Sends new projects before their events. Other changes follow the events, which say how something that was open has ended. */
const tellNames = (room: Room) => {
  const before = parts.get(room) ?? NONE
  const isTold = ([place, { name, session }]: [string, Part]) =>
    before[place]?.name === name && before[place].session === session
  const others = Object.entries(partsNow(room)).filter(part => !isTold(part))
  if (others.length) tellParts(room, { ...before, ...Object.fromEntries(others) })
}

/** Removes events that are over from the room, so that somebody who joins begins with the running turns, or the next one. */
const clear = ({ live, at }: Room, over?: Told) => {
  const places = over?.places.splice(0) ?? []
  const goesOn = [...sessions.values()].some(one => one.places.length)
  const events = at('code/events')
  const cleared = goesOn
    ? live.update(events, Object.fromEntries(places.map(place => [place, null])))
    : live.remove(events)
  cleared.catch(warn)
}

const push = (room: Room, told: Told, event: EngineEvent, folder?: string) => {
  const shared = forColleagues(event, folder)
  if (!shared) return
  const pushed = room.live.push(room.at('code/events'), shared)
  pushed.catch(warn)
  told.places.push(pushed.key!)
  if (event.type === 'session.idle') clear(room, told)
}

const tell = (room: Room, project: CodeProjectState, told: Told, event: EngineEvent) => {
  const { type, data, n } = event
  if (n !== undefined) told.next = n + 1
  // The turn was over before anybody watched.
  if (!('turno' in data) || data.turno < told.turno) return
  told.turno = type === 'session.idle' ? data.turno + 1 : data.turno
  // The request was answered already, perhaps automatically.
  const isAnswered = type.endsWith('asked') && 'id' in data && !openIn(project).includes(data.id)
  if (!isAnswered) push(room, told, event, project.pasta)
}

/** Sessions whose missing events are being fetched from the engine. */
const asking = new WeakSet<Told>()

/** Sends the room a project's new event, or all events that it lacks. */
const tellProject = async (room: Room, project: CodeProjectState, event?: EngineEvent) => {
  const { sessionId, heard } = project
  const told = toldOf(project)
  if (event && (event.n ?? told.next) === told.next) return tell(room, project, told, event)
  if (told.next >= heard || asking.has(told)) return
  asking.add(told)
  const id = sessionId!
  const asked = askEngine('GET /api/session/{id}/events', { id, since: `${told.next}` })
  const events = await asked.finally(() => asking.delete(told))
  if (room !== ownRoom() || sessions.get(id) !== told) return
  for (const one of events) if (one.n! >= told.next && one.n! < project.heard) tell(room, project, told, one)
  // The engine may not have kept all of these events.
  told.next = Math.max(told.next, heard)
}

/** Removes what the room got before the private channel was chosen. */
const hush = (room: Room) => {
  if (parts.get(room) === NONE) return
  parts.set(room, NONE)
  room.live.update(room.at('code'), { events: null, 'session/projects': null }).catch(warn)
}

/** Sends the room everything new from all agents. It is called often enough that changes needn't be reported. */
const tellAgents = (speaking?: CodeProjectState, event?: EngineEvent) => {
  // Events from the private channel must not be sent later either, together with the next turn.
  if (state.codeUsandoLocal) forget()
  const room = hostedRoom()
  if (!room) return
  if (!ownRoom()) return hush(room)
  tellNames(room)
  for (const project of shown()) tellProject(room, project, project === speaking ? event : undefined).catch(warn)
  for (const [sessionID, told] of sessions) {
    // The session's engine is gone, and won't report the end of the turn.
    if (told.places.length && !projectOf(sessionID)) {
      push(room, told, { type: 'session.idle', data: { sessionID, turno: told.turno } })
    }
  }
  tellParts(room, partsNow(room))
}
setInterval(tellAgents, 500)
// Not only by the timer, which browsers slow down while the page is in the background.
engineSays.on((project, event) => event.type.endsWith('.delta') || tellAgents(project, event))

/** Tells the room which engine runs, and removes the events of the one before. */
const codeAnunciarSessaoCoop = (folder: string) => {
  const room = ownRoom()
  if (!room) return
  const { live, at, selfId } = room
  const pastaLabel = folder && !worksPrivately(folder) ? codeNomeCurto(folder) : ''
  const session = { hostUid: selfId, engine: codeMotorEscolhido(), pastaLabel, startedAt: live.serverTimestamp() }
  live.update(at('code/session'), session).catch(warn)
  clear(room)
}
sessionStarts.on(({ pasta }) => codeAnunciarSessaoCoop(pasta))

/** Starts to show this window's agents in a room. After a reload, it continues where the page was left. */
export const showAgents = (room: Room) => {
  const { code, left }: { code?: string; left: [string, Told][] } = JSON.parse(agentsShown.get() || '{}')
  forget()
  // Another host may have removed the project states, so they are sent again.
  parts.delete(room)
  if (code === room.code) for (const [id, told] of left) sessions.set(id, told)
  room.onEnd.push(forget)
  codeAnunciarSessaoCoop(state.codePasta)
  tellAgents()
}
addEventListener('pagehide', () => {
  const room = ownRoom()
  // After the reload, the room gets a running turn again from its beginning.
  const left = [...sessions].map(([id, told]) => [id, told.places.length ? { ...told, next: 0, places: [] } : told])
  if (room) agentsShown.set(JSON.stringify({ code: room.code, left }))
})

/** Removes a suggestion from the host's list for good. `sentText` is what the host has used of it. */
export const dropSuggestion = ({ id }: Suggestion, sentText?: string) => {
  suggestions.all = suggestions.all.filter(one => one.id !== id)
  const room = ownRoom()
  const taken = sentText === undefined ? {} : { sentText: sentText.slice(0, LONGEST) }
  room?.live.update(room.at(`code/suggestions/${id}`), { status: 'sent', ...taken }).catch(warn)
  redraw()
}

/** Puts a suggestion into the host's prompt box. Only the host can send it to the agent. */
export const takeSuggestion = (suggestion: Suggestion) => {
  const project = state.codeProjetos.get(state.codePasta)
  showScreen('code')
  // The notice about a suggestion can be clicked after it was taken or dismissed.
  if (!project || !suggestions.all.includes(suggestion)) return
  fillCode(project, suggestion.text)
  dropSuggestion(suggestion, suggestion.text)
}

/** How many suggestions of one colleague can wait. A further one replaces the oldest. */
const MOST = 5

/** Collects what colleagues suggest to the host. */
export const followSuggestions = ({ live, at, selfId, onEnd }: Room) => {
  onEnd.push(
    live.onChildAdded(at('code/suggestions'), child => {
      const { by, byName, text, status } = child.val() ?? {}
      if (!coopIsHost() || status !== 'pending' || by === selfId || typeof text !== 'string') return
      const nome = coopParticipant(by)?.name || (typeof byName === 'string' && byName) || t('Um colega')
      // Hidden characters are made visible, since the host sends the text as their own.
      const suggestion = { id: child.key!, by, nome, text: undisguised(text) }
      const theirs = suggestions.all.filter(one => one.by === by)
      if (theirs.length === MOST) suggestions.all.splice(suggestions.all.indexOf(theirs[0]), 1)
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
    forget()
    hideAgents(room).catch(warn)
  }
  redraw()
}
