import type { EngineEvent } from '../../../common/coding'
import { undisguised } from '../../../common/text'
import type { Room } from '../../coop/room/room'
import { coopIsHost, coopParticipant } from '../../coop/room/session'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { showScreen } from '../../kernel/screen'
import { accountState, state } from '../../kernel/state'
import { fillCode } from '../composer'
import { engineSays, sessionStarts } from '../moments'
import { codeMotorEscolhido } from '../motor'
import { codeNomeCurto } from '../recents'
import { forColleagues } from './event'
import { isAsking, presentIn } from './present'

/** What a colleague would ask the agent, until the host has looked at it. */
interface Suggestion {
  id: string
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

const presentNow = () => presentIn(ownRoom() ? [...state.codeProjetos.values()] : [])

/** What each room has heard of it. */
const told = new WeakMap<Room, string>()

/** Tells the room what all agents ask and do just now, if that has changed. Whatever changes it doesn't have to say so. */
const tellPresent = () => {
  const room = hostedRoom()
  if (!room) return
  const present = presentNow()
  const text = JSON.stringify(present)
  if (text === told.get(room)) return
  told.set(room, text)
  room.live.update(room.at('code/session'), present).catch(warn)
}
setInterval(tellPresent, 500)

/** Tells the room what runs here, and takes away what an engine before it said. */
export const codeAnunciarSessaoCoop = () => {
  const room = ownRoom()
  if (!room) return
  const { live, at, selfId } = room
  const present = presentNow()
  told.set(room, JSON.stringify(present))
  const pastaLabel = state.codePasta && codeNomeCurto(state.codePasta)
  const startedAt = live.serverTimestamp()
  const session = { hostUid: selfId, engine: codeMotorEscolhido(), pastaLabel, startedAt, ...present }
  live.update(at('code'), { session, events: null }).catch(warn)
}
sessionStarts.add({ name: 'together', order: 10, follow: codeAnunciarSessaoCoop })

const codeCompartilharEvento = (event: EngineEvent) => {
  const room = ownRoom()
  const shared = room && !isAsking(event) && forColleagues(event)
  if (!shared) return
  const { live, at } = room
  live.push(at('code/events'), shared).catch(warn)
  // Whoever comes later begins with the next turn.
  if (shared.type === 'session.idle') live.remove(at('code/events')).catch(warn)
}
engineSays.add({
  name: 'together',
  follow(_, event) {
    // How something ended comes before the news that it is over.
    codeCompartilharEvento(event)
    tellPresent()
  },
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

/** Follows what colleagues suggest. */
export const followSuggestions = ({ live, at, selfId, onEnd }: Room) => {
  onEnd.push(
    live.onChildAdded(at('code/suggestions'), child => {
      const { by, byName, text, status } = child.val() ?? {}
      if (!coopIsHost() || status !== 'pending' || by === selfId || typeof text !== 'string') return
      const nome = coopParticipant(by)?.name || (typeof byName === 'string' && byName) || t('Um colega')
      // The host sends it as their own: they see all that the agent would read.
      const suggestion = { id: child.key!, nome, text: undisguised(text) }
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
