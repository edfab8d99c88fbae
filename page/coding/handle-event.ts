import type { EngineEvent } from '../../common/coding'
import { ENGINE_ENDED } from '../../common/desktop'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { applyEvent, toolLineOf } from './apply-event'
import { cardSummary } from './cards'
import { renewDeviceToken } from './device'
import { type CodeMessage, isOpen } from './message'
import { codeAbrirPasta } from './open'
import { activeProject, type CodeProjectState } from './project'
import { engineEvents, projectReopens, toolSucceeds } from './project-events'
import { projectName } from './recent-folders'
import { codeInvalidarSessoes } from './session'
import { showFailure, showStatus } from './status'
import { approveTrusted } from './trust'
import { handleTurnEnd } from './turn'
import { hidesConversation, hideViewer } from './viewer'

const isConversationVisible = (project: CodeProjectState) =>
  state.view === 'code' && activeProject() === project && state.codeView === 'chat' && !hidesConversation(project)

const announced = new WeakSet<CodeMessage>()

/** Has screen readers announce each open card of a project once. */
const announceOpenCards = ({ mensagens }: CodeProjectState) => {
  for (const card of mensagens) {
    if (!isOpen(card) || announced.has(card)) continue
    announced.add(card)
    announce(cardSummary(card))
  }
}
projectReopens.on(announceOpenCards)

/** Tells the person that the agent waits for them. If they don't see the conversation, a notice leads there. */
const callPerson = (project: CodeProjectState) => {
  if (isConversationVisible(project)) return announceOpenCards(project)
  coopToast(
    t('O agente em "{projeto}" espera por você — clique para ver', { projeto: projectName(project.pasta) }),
    () => {
      if (hidesConversation(project)) hideViewer(project)
      state.codeView = 'chat'
      showScreen('code')
      void codeAbrirPasta(project.pasta)
    },
  )
}

/** Handles an engine event, for any project. `catch-up.ts` calls this once for each event, in their order. */
export const codeAoEvento = (project: CodeProjectState, event: EngineEvent) => {
  applyEvent(project, event)
  switch (event.type) {
    case 'session.next.tool.success': {
      const line = toolLineOf(project, event.data.callID)
      if (line) toolSucceeds.tell(project, line)
      break
    }
    case 'session.next.permission.asked':
      if (!approveTrusted(project, event.data)) callPerson(project)
      break
    case 'question.v2.asked':
      callPerson(project)
      break
    case 'session.idle':
      handleTurnEnd(project, event.data.turno)
  }
  engineEvents.tell(project, event)
  // Deltas update the text on the screen by themselves.
  if (!event.type.endsWith('.delta')) redraw()
}

const codeAoErro = async (text: string) => {
  const motivo = () => (text.startsWith(ENGINE_ENDED) ? t(ENGINE_ENDED) + text.slice(ENGINE_ENDED.length) : t(text))
  if (state.codeMotor && !(await window.velmoraCode!.status()).ativo) codeInvalidarSessoes()
  // Without a session, the status line also offers to try again.
  showStatus({ text: () => t('Erro no motor: {motivo}', { motivo: motivo() }), tone: 'erro' })
}

const { onEvent, onError } = window.velmoraCode!
onEvent(({ type }) => {
  if (type === 'device-token.refused') renewDeviceToken().catch(error => showFailure(error))
})
onError(text => void codeAoErro(text))
