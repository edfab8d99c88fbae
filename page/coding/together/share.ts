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
import type { CodeMessage } from '../message'
import { engineSays, sessionStarts } from '../moments'
import { codeMotorEscolhido } from '../motor'
import { type CodeProjectState, isBusy } from '../project'
import { codeNomeCurto, projectName } from '../recents'
import { beginningOf, presentIn } from './present'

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

/**
 * From which message on the room has each project, by its folder: from that of the turn that runs. It moves on only once the
 * room has been told what came before.
 */
const since = new Map<string, number>()

const forget = () => {
  since.clear()
  agentsShown.set('')
}

interface Part {
  /** As the host sees it. */
  name: string
  isBusy: boolean
  steps: CodeMessage[]
}

/** What the room gets of a project now. */
const partOf = (project: CodeProjectState): Part => {
  const { pasta } = project
  const next = beginningOf(project)
  const start = Math.min(since.get(pasta) ?? next, next)
  since.set(pasta, next)
  return { name: projectName(pasta), isBusy: isBusy(project), steps: presentIn(project, start) }
}

/** The fields of all parts by their places in the room, as JSON. Of a project where nothing happens, nobody learns. */
const fieldsOf = (code: string) => {
  const fields = new Map<string, string>()
  for (const project of state.codeProjetos.values()) {
    const { steps, ...head } = partOf(project)
    if (!head.isBusy && !steps.length) continue
    // Colleagues learn a project's name, and not where it lies.
    const place = printOf([code, project.pasta])
    for (const [name, value] of Object.entries(head)) fields.set(`${place}/${name}`, JSON.stringify(value))
    for (const [at, step] of steps.entries()) fields.set(`${place}/steps/${at}`, JSON.stringify(step))
  }
  return fields
}

/** What each room has been told. */
const told = new WeakMap<Room, Map<string, string>>()

/** Tells the room what all agents say, do and ask, as far as that has changed. Whatever changes it doesn't have to say so. */
const tellPresent = () => {
  // What was said on the private channel is never told, also not when the next turn is.
  if (state.codeUsandoLocal) forget()
  const room = hostedRoom()
  if (!room) return
  const before = told.get(room) ?? new Map<string, string>()
  const now = ownRoom() ? fieldsOf(room.code) : new Map<string, string>()
  told.set(room, now)
  const changed = [...new Set([...before.keys(), ...now.keys()])].filter(place => before.get(place) !== now.get(place))
  if (!changed.length) return
  const values = changed.map(place => [place, JSON.parse(now.get(place) ?? 'null')])
  room.live.update(room.at('code/events'), Object.fromEntries(values)).catch(warn)
}
setInterval(tellPresent, 500)
// The timers of a page in the background are slow.
engineSays.add({ name: 'together', follow: (_, { type }) => !type.endsWith('.delta') && tellPresent() })

/** Tells the room what runs here. */
const codeAnunciarSessaoCoop = () => {
  const room = ownRoom()
  if (!room) return
  const { live, at, selfId } = room
  const pastaLabel = state.codePasta && codeNomeCurto(state.codePasta)
  const startedAt = live.serverTimestamp()
  live.set(at('code/session'), { hostUid: selfId, engine: codeMotorEscolhido(), pastaLabel, startedAt }).catch(warn)
}
sessionStarts.add({ name: 'together', order: 10, follow: codeAnunciarSessaoCoop })

/** Begins to show colleagues what the agents of this window do. A page that comes back goes on where it was left. */
export const showAgents = (room: Room) => {
  const { code, left }: { code?: string; left: [string, number][] } = JSON.parse(agentsShown.get() || '{}')
  forget()
  if (code === room.code) for (const [folder, start] of left) since.set(folder, start)
  room.onEnd.push(forget)
  // What stands there is what a page before this one has told.
  room.live.remove(room.at('code/events')).catch(warn)
  codeAnunciarSessaoCoop()
  tellPresent()
}
addEventListener('pagehide', () => {
  const room = ownRoom()
  if (room) agentsShown.set(JSON.stringify({ code: room.code, left: [...since] }))
})

export const dropSuggestion = ({ id }: Suggestion) => {
  state.codeSugestoes = state.codeSugestoes.filter(one => one.id !== id)
  redraw()
}

/** Puts a suggestion where the host writes. Only they send it to the agent. */
export const takeSuggestion = (suggestion: Suggestion) => {
  const project = state.codeProjetos.get(state.codePasta)
  const room = ownRoom()
  showScreen('code')
  // It may be there already.
  if (!project || !state.codeSugestoes.includes(suggestion)) return
  const { id, text } = suggestion
  fillCode(project, text)
  dropSuggestion(suggestion)
  room?.live.update(room.at(`code/suggestions/${id}`), { status: 'sent', sentText: text }).catch(warn)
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
