import type { EngineEvent } from '../../../common/coding'
import type { Room } from '../../coop/room/room'
import { coopParticipant, coopSelf } from '../../coop/room/session'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { showScreen } from '../../kernel/screen'
import { state } from '../../kernel/state'
import { takeEvent } from '../events'
import { activeProject, type CodeProjectState, newProject } from '../project'
import { forColleagues } from './event'
import { showPresent } from './present'

const take = (project: CodeProjectState, sent: EngineEvent) => {
  const event = forColleagues(sent)
  if (!event) return
  takeEvent(project, event)
  redraw()
}

/** The room may not have said yet who is in it. */
const isHostHere = () => coopParticipant(state.coopSession?.meta.host)?.online !== false

/** A suggestion is at most so long. */
const LONGEST = 4000

/** The host's work, as the room tells it. There is no engine behind it, and nothing of it can be changed. */
const newWatched = ({ live, at, selfId, onEnd }: Room) => {
  const project: CodeProjectState = {
    ...newProject(''),
    // The room may not have said yet who is in it.
    get pasta() {
      return coopParticipant(state.coopSession?.meta.host)?.name || t('Anfitrião')
    },
    status: {
      text: () => t(isHostHere() ? 'Assistindo à sessão do anfitrião…' : 'O anfitrião não está na sala agora.'),
      tone: 'carregando',
    },
  }
  project.suggest = text => {
    const byName = coopSelf()?.name || t('Convidado')
    const suggestion = {
      by: selfId,
      byName,
      text: text.slice(0, LONGEST),
      ts: live.serverTimestamp(),
      status: 'pending',
    }
    live.push(at('code/suggestions'), suggestion).catch(() => {
      project.mensagens.push({ tipo: 'erro', texto: 'A mensagem não foi enviada.' })
      redraw()
    })
  }
  onEnd.push(
    live.onChildAdded(at('code/events'), child => take(project, child.val())),
    live.onValue(at('code/session'), session => {
      showPresent(project, session.val())
      redraw()
    }),
  )
  return project
}

/** The host's work in the room that this window is in; null until somebody looks at it. */
let watched: CodeProjectState | null = null

/** Shows it in the place of the own projects, which go on. */
export const codeAssistirSessao = () => {
  const { room, thread } = state.coopSession ?? {}
  if (!room || thread) return coopToast(t('Entre numa sala CO-OP primeiro.'))
  if (!watched) {
    watched = newWatched(room)
    room.onEnd.push(codeSairDoViewer)
  }
  state.codeAssistido = watched
  showScreen('code')
}

const codeSairDoViewer = () => {
  watched = null
  if (!state.codeAssistido) return
  state.codeAssistido = null
  if (!activeProject()) showScreen('grid')
}
