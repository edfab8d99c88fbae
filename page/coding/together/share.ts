import type { EngineEvent } from '../../../common/coding'
import { printOf } from '../../../common/print'
import { undisguised } from '../../../common/text'
import { agentsShown } from '../../coop/guests/tab'
import type { Room } from '../../coop/room/room'
import { coopIsHost, coopParticipant } from '../../coop/room/session'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { showScreen } from '../../kernel/screen'
import { accountState, state } from '../../kernel/state'
import { fillCode } from '../composer'
import { engineSays, sessionStarts } from '../moments'
import { codeMotorEscolhido, worksPrivately } from '../motor'
import { type CodeProjectState, isBusy } from '../project'
import { codeNomeCurto, projectName } from '../recents'
import { forColleagues } from './event'
import { aboutOf, beginningOf, eventsOf, openIn } from './present'
import { LONGEST } from './watch'

/** What a colleague would ask the agent, until the host has looked at it. */
interface Suggestion {
  id: string
  by: string
  nome: string
  text: string
}

declare module '../../kernel/state' {
  interface State {
    codeSugestoes: Suggestion[]
  }
}
accountState(() => ({ codeSugestoes: [] }))

const hostedRoom = () => {
  const { coopSession: session } = state
  return session?.room && !session.thread && !session.room.ended && coopIsHost() ? session.room : null
}

/** The room in which colleagues watch the agents of this window. On the private channel nobody does. */
export const ownRoom = () => (state.codeUsandoLocal ? null : hostedRoom())

const warn = (error: Error) => console.warn('[coop] código:', error.message)

/** A project's turn, until the room has heard of its end. */
interface Turn {
  sessionID: string
  /** Where it begins among the messages. */
  start: number
  /** What the room has been told of it, and where that stands there. */
  told: Set<string>
  places: string[]
}

/** By the project's folder. */
const turns = new Map<string, Turn>()

const forget = () => {
  turns.clear()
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
  const projects = [...state.codeProjetos.values()].filter(one => isBusy(one) || turns.has(one.pasta))
  const told = projects.map((project): [string, Part] => {
    const { pasta, sessionId } = project
    const session = sessionId ?? turns.get(pasta)?.sessionID ?? ''
    return [
      printOf([code, pasta]),
      { name: projectName(pasta), session, isBusy: isBusy(project), open: openIn(project) },
    ]
  })
  return Object.fromEntries(told)
}

/** Whose the events to come are. */
const tellNames = (room: Room) => {
  const before = parts.get(room)
  const names = Object.entries(partsNow(room)).flatMap(([place, { name, session }]) =>
    before?.[place]?.name === name && before[place].session === session
      ? []
      : [
          [`${place}/name`, name],
          [`${place}/session`, session],
        ],
  )
  if (names.length) room.live.update(room.at('code/session/projects'), Object.fromEntries(names)).catch(warn)
}

/** How something ended comes before the news that it is over. */
const tellOpen = (room: Room) => {
  const now = partsNow(room)
  if (JSON.stringify(now) === JSON.stringify(parts.get(room))) return
  parts.set(room, now)
  room.live.set(room.at('code/session/projects'), now).catch(warn)
}

const push = ({ live, at }: Room, { told, places }: Turn, event: EngineEvent, folder: string) => {
  told.add(aboutOf(event))
  const shared = forColleagues(event, folder)
  if (!shared) return
  const pushed = live.push(at('code/events'), shared)
  pushed.catch(warn)
  places.push(pushed.key!)
}

/** Clears the list: whoever comes later begins with the turns that go on, or with the next one. */
const clear = ({ live, at }: Room, over?: Turn) => {
  const goesOn = [...turns.values()].some(one => one !== over && one.places.length)
  const events = at('code/events')
  const cleared = goesOn
    ? live.update(events, Object.fromEntries((over?.places ?? []).map(place => [place, null])))
    : live.remove(events)
  cleared.catch(warn)
}

/**
 * Tells what an engine says just now, and what else the page has of its turn, in its order: after a reload, that comes by other
 * ways than events.
 */
const tellTurn = (room: Room, project: CodeProjectState, turn: Turn, end?: number, said?: EngineEvent) => {
  const { mensagens, pasta, turno } = project
  let rest = said
  for (const message of mensagens.slice(turn.start, end)) {
    for (const event of eventsOf(message, { sessionID: turn.sessionID, turno })) {
      if (turn.told.has(aboutOf(event))) continue
      const isSaid = rest && aboutOf(rest) === aboutOf(event)
      push(room, turn, isSaid ? rest! : event, pasta)
      if (isSaid) rest = undefined
    }
  }
  if (rest) push(room, turn, rest, pasta)
}

const tellEnd = (room: Room, { pasta, turno }: CodeProjectState, turn: Turn) => {
  push(room, turn, { type: 'session.idle', data: { sessionID: turn.sessionID, turno } }, pasta)
  clear(room, turn)
}

const turnFrom = (start: number, sessionID: string): Turn => ({ sessionID, start, told: new Set(), places: [] })

/** Tells what a project's engine says, and all else that the room hasn't heard of its turn. */
const tellProject = (room: Room, project: CodeProjectState, event?: EngineEvent) => {
  const { pasta, mensagens, sessionId } = project
  const isEnd = event?.type === 'session.idle'
  const next = beginningOf(project)
  const before = turns.get(pasta)
  // The engine needn't have said so: the page may have been away.
  if (before && !isEnd && (!isBusy(project) || next > before.start)) {
    tellTurn(room, project, before, next)
    if (before.places.length) tellEnd(room, project, before)
    turns.delete(pasta)
  }
  if (!event && !isBusy(project)) return
  const turn = turns.get(pasta) ?? turnFrom(next, sessionId ?? '')
  turns.set(pasta, turn)
  // A failure is told as it stands in the conversation, where it has an id.
  const isTold = event && !isEnd && event.type !== 'session.error'
  tellTurn(room, project, turn, undefined, isTold ? event : undefined)
  if (!isEnd) return
  tellEnd(room, project, turn)
  // The page may hear that a short turn has begun after its end.
  if (isBusy(project)) turns.set(pasta, turnFrom(mensagens.length, turn.sessionID))
  else turns.delete(pasta)
}

/** Takes back what the room still has from the time before the private channel. */
const hush = (room: Room) => {
  if (parts.get(room) === NONE) return
  parts.set(room, NONE)
  room.live.update(room.at('code'), { events: null, 'session/projects': null }).catch(warn)
}

/** Tells the room what all agents say, do and ask, as far as it hasn't heard of that. Whatever changes it doesn't have to say so. */
const tellAgents = (speaking?: CodeProjectState, event?: EngineEvent) => {
  // What was said on the private channel is never told, also not when the next turn is.
  if (state.codeUsandoLocal) forget()
  const room = hostedRoom()
  if (!room) return
  if (!ownRoom()) return hush(room)
  tellNames(room)
  for (const project of state.codeProjetos.values()) {
    tellProject(room, project, project === speaking ? event : undefined)
  }
  tellOpen(room)
}
setInterval(tellAgents, 500)
// The timers of a page in the background are slow.
engineSays.add({
  name: 'together',
  follow(project, event) {
    if (!event.type.endsWith('.delta')) tellAgents(project, forColleagues(event) ? event : undefined)
  },
})

/** Tells the room what runs here, and takes away what an engine before it said. */
const codeAnunciarSessaoCoop = (room: Room, folder: string) => {
  const { live, at, selfId } = room
  const pastaLabel = folder && !worksPrivately(folder) ? codeNomeCurto(folder) : ''
  const session = { hostUid: selfId, engine: codeMotorEscolhido(), pastaLabel, startedAt: live.serverTimestamp() }
  live.update(at('code/session'), session).catch(warn)
  clear(room)
}
sessionStarts.add({
  name: 'together',
  order: 10,
  follow({ pasta }) {
    const room = ownRoom()
    if (room) codeAnunciarSessaoCoop(room, pasta)
  },
})

/** Begins to show colleagues what the agents of this window do. A page that comes back goes on where it was left. */
export const showAgents = (room: Room) => {
  const { code, left }: { code?: string; left: [string, number, string][] } = JSON.parse(agentsShown.get() || '{}')
  forget()
  if (code === room.code) for (const [folder, start, session] of left) turns.set(folder, turnFrom(start, session))
  room.onEnd.push(forget)
  if (ownRoom()) codeAnunciarSessaoCoop(room, state.codePasta)
  tellAgents()
}
addEventListener('pagehide', () => {
  const room = ownRoom()
  const left = [...turns].map(([folder, { start, sessionID }]) => [folder, start, sessionID])
  if (room) agentsShown.set(JSON.stringify({ code: room.code, left }))
})

/** Takes a suggestion off the host's list, for good. `sentText` is what they have taken of it. */
export const dropSuggestion = ({ id }: Suggestion, sentText?: string) => {
  state.codeSugestoes = state.codeSugestoes.filter(one => one.id !== id)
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
  if (!project || !state.codeSugestoes.includes(suggestion)) return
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
      const theirs = state.codeSugestoes.filter(one => one.by === by)
      if (theirs.length === MOST) state.codeSugestoes.splice(state.codeSugestoes.indexOf(theirs[0]), 1)
      state.codeSugestoes.push(suggestion)
      coopToast(
        t('💡 {nome} sugeriu: "{texto}" — clique para revisar', { nome, texto: suggestion.text.slice(0, 60) }),
        () => takeSuggestion(suggestion),
      )
      redraw()
    }),
    () => {
      state.codeSugestoes = []
    },
  )
}
