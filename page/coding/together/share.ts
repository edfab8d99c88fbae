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

/** What a colleague would ask the agent, until the host has looked at it. */
interface Suggestion {
  id: string
  by: string
  nome: string
  text: string
}

export const suggestions = ownState('codeSugestoes', () => ({ all: [] as Suggestion[] }))

declare module '../../coop/room/session' {
  interface Session {
    /** In the room of a thread: whether its host has chosen that it sees their agents, too. */
    showsAgents?: boolean
  }
}

const hostedRoom = () => {
  const { room, thread, meta, showsAgents } = state.coopSession ?? {}
  const isShown = !thread || (showsAgents && meta?.code)
  return room && isShown && !room.ended && coopIsHost() ? room : null
}

/** The room in which colleagues watch the agents of this window. On the private channel nobody does. */
export const ownRoom = () => (state.codeUsandoLocal ? null : hostedRoom())

const warn = (error: Error) => console.warn('[coop] código:', error.message)

/** What the room has been told of a session. */
interface Told {
  /** The turn that it hears of, or the next one. */
  turno: number
  /** The number of the next event. */
  next: number
  /** Where the events of a turn stand that goes on. */
  places: string[]
}
const sessions = new Map<string, Told>()

/** Only a project with a session has something to tell. */
const toldOf = (project: CodeProjectState) => {
  const { heard, ended } = project
  const id = project.sessionId!
  // Whoever begins to watch sees all of a turn that goes on.
  const told = sessions.get(id) ?? { turno: ended + 1, next: isBusy(project) ? 0 : heard, places: [] }
  sessions.set(id, told)
  return told
}

/** The projects with a turn whose end the room hasn't heard. */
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

/** What stands beside the events, for versions of the program that know it. */
interface Part {
  /** As the host sees it. */
  name: string
  /** The session whose events are the project's. */
  session: string
  isBusy: boolean
  /** What waits for the host or works just now. */
  open: string[]
}

const NONE: Record<string, Part> = {}

/** What each room has been told of the projects, by their places there: colleagues learn a project's name, not where it lies. */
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

/** Says whose the events to come are, and nothing else yet: how something ended comes before the news that it is over. */
const tellNames = (room: Room) => {
  const before = parts.get(room) ?? NONE
  const isTold = ([place, { name, session }]: [string, Part]) =>
    before[place]?.name === name && before[place].session === session
  const others = Object.entries(partsNow(room)).filter(part => !isTold(part))
  if (others.length) tellParts(room, { ...before, ...Object.fromEntries(others) })
}

/** Clears the list: whoever comes later begins with the turns that go on, or with the next one. */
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
  // A turn that was over before anybody watched.
  if (!('turno' in data) || data.turno < told.turno) return
  told.turno = type === 'session.idle' ? data.turno + 1 : data.turno
  // What the person has answered already, or once and for all, nobody has to see.
  const isAnswered = type.endsWith('asked') && 'id' in data && !openIn(project).includes(data.id)
  if (!isAnswered) push(room, told, event, project.pasta)
}

/** For whom an engine is being asked what the room hasn't heard. */
const asking = new WeakSet<Told>()

/** Tells what the page has heard of a project, and the room hasn't: what is said just now, or all since then. */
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

/** Takes back what the room still has from the time before the private channel. */
const hush = (room: Room) => {
  if (parts.get(room) === NONE) return
  parts.set(room, NONE)
  room.live.update(room.at('code'), { events: null, 'session/projects': null }).catch(warn)
}

/** Tells the room what all agents say, do and ask. Whatever changes it doesn't have to say so. */
const tellAgents = (speaking?: CodeProjectState, event?: EngineEvent) => {
  // What was said on the private channel is never told, also not when the next turn is.
  if (state.codeUsandoLocal) forget()
  const room = hostedRoom()
  if (!room) return
  if (!ownRoom()) return hush(room)
  tellNames(room)
  for (const project of shown()) tellProject(room, project, project === speaking ? event : undefined).catch(warn)
  for (const [sessionID, told] of sessions) {
    // Its engine is gone, and says nothing more.
    if (told.places.length && !projectOf(sessionID)) {
      push(room, told, { type: 'session.idle', data: { sessionID, turno: told.turno } })
    }
  }
  tellParts(room, partsNow(room))
}
setInterval(tellAgents, 500)
// The timers of a page in the background are slow.
engineSays.on((project, event) => event.type.endsWith('.delta') || tellAgents(project, event))

/** Tells the room what runs here, and takes away what an engine before it said. */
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

/** Begins to show colleagues what the agents of this window do. A page that comes back goes on where it was left. */
export const showAgents = (room: Room) => {
  const { code, left }: { code?: string; left: [string, Told][] } = JSON.parse(agentsShown.get() || '{}')
  forget()
  // Whoever led the room meanwhile has taken them back.
  parts.delete(room)
  if (code === room.code) for (const [id, told] of left) sessions.set(id, told)
  room.onEnd.push(forget)
  codeAnunciarSessaoCoop(state.codePasta)
  tellAgents()
}
addEventListener('pagehide', () => {
  const room = ownRoom()
  // The list in the room begins anew then, with all of a turn that goes on.
  const left = [...sessions].map(([id, told]) => [id, told.places.length ? { ...told, next: 0, places: [] } : told])
  if (room) agentsShown.set(JSON.stringify({ code: room.code, left }))
})

/** Takes a suggestion off the host's list, for good. `sentText` is what they have taken of it. */
export const dropSuggestion = ({ id }: Suggestion, sentText?: string) => {
  suggestions.all = suggestions.all.filter(one => one.id !== id)
  const room = ownRoom()
  const taken = sentText === undefined ? {} : { sentText: sentText.slice(0, LONGEST) }
  room?.live.update(room.at(`code/suggestions/${id}`), { status: 'sent', ...taken }).catch(warn)
  redraw()
}

/** Puts a suggestion where the host writes. Only they send it to the agent. */
export const takeSuggestion = (suggestion: Suggestion) => {
  const project = state.codeProjetos.get(state.codePasta)
  showScreen('code')
  // It may be there already.
  if (!project || !suggestions.all.includes(suggestion)) return
  fillCode(project, suggestion.text)
  dropSuggestion(suggestion, suggestion.text)
}

/** The most suggestions that wait of one colleague: further ones take the place of their oldest. */
const MOST = 5

/** Follows what colleagues suggest. */
export const followSuggestions = ({ live, at, selfId, onEnd }: Room) => {
  onEnd.push(
    live.onChildAdded(at('code/suggestions'), child => {
      const { by, byName, text, status } = child.val() ?? {}
      if (!coopIsHost() || status !== 'pending' || by === selfId || typeof text !== 'string') return
      const nome = coopParticipant(by)?.name || (typeof byName === 'string' && byName) || t('Um colega')
      // The host sends it as their own: they see all that the agent would read.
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

/** Shows the agents in the room of a thread as well, or no longer. */
export const showInThread = (session: Session, shows: boolean) => {
  const room = session.room!
  const isFirst = session.showsAgents === undefined
  session.showsAgents = shows
  if (shows) {
    session.meta.code = true
    room.write({ 'meta/code': true }).catch(warn)
    if (isFirst) {
      followSuggestions(room)
      // Whoever leads it again after somebody else has yet to choose anew.
      room.follow('meta/host', host => {
        if (host !== session.selfId) session.showsAgents = false
      })
      // Others may stay there, and come later.
      room.onEnd.push(() => session.showsAgents && hideAgents(room).catch(warn))
    }
    showAgents(room)
  } else {
    forget()
    hideAgents(room).catch(warn)
  }
  redraw()
}
