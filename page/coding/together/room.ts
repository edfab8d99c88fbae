import './together.css'
import { openShareModalSemThread } from '../../coop/room/dialog'
import { coopStartCodeSession, whereabouts } from '../../coop/room/lifecycle'
import type { Room } from '../../coop/room/room'
import { type CoopSession, coopIsHost, coopRealtimeAvailable, isOnThread, type Session } from '../../coop/room/session'
import { askConfirmation } from '../../kernel/dialog'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { showScreen } from '../../kernel/screen'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { isOnPrivateChannel } from '../engine-choices'
import { activeProject, returnToPrompt } from '../project'
import { codeNomeCurto } from '../recent-folders'
import {
  dropSuggestion,
  followSuggestions,
  sharingRoom,
  showAgents,
  showInThread,
  suggestions,
  takeSuggestion,
} from './share'
import { codeAssistirSessao, codeSairDoViewer } from './watch'

/**
 * Called when this window has entered a room for coding agents. The host shows theirs, and everybody else watches. On each computer
 * the host reads that its agents are shown, but not again after a reload.
 */
export const codeSalaAberta = (session: Session, room: Room, isAfterReload: boolean) => {
  if (state.coopSession !== session) return
  followSuggestions(room)
  if (!coopIsHost()) {
    // Whoever has gone on with something else stays there.
    if (session.enteredFrom === whereabouts()) codeAssistirSessao()
  } else {
    showAgents(room)
    if (!isAfterReload) openShareModalSemThread()
  }
  let { host } = session.meta
  // After `session.meta` was updated, since this follows the same path.
  room.follow('meta', meta => {
    if (!meta?.host || meta.host === host) return
    host = meta.host
    const watched = state.codeAssistido
    // What was shown belongs to the previous host.
    codeSairDoViewer()
    if (coopIsHost()) showAgents(room)
    else if (watched) codeAssistirSessao()
    if (!watched) return
    // The person stays on the coding screen, with what they were writing.
    showScreen('code')
    const project = activeProject()
    if (project) returnToPrompt(project, watched.texto)
  })
}

const NOT_SHARED = 'No canal privado nada é compartilhado: colegas não veriam o que o agente faz.'
const isPrivate = () => state.codeUsandoLocal || isOnPrivateChannel(state.codePasta)

/** Asks the host whether to show their agents in the room of a thread too. */
const offerToThread = async (session: CoopSession) => {
  const question = [
    t('Mostrar seus agentes de código à sala da thread "{titulo}"?', { titulo: session.thread.title }),
    t('Quem está na sala vê o que o agente faz em todos os seus projetos, também nos que você abrir depois.'),
    t('Para ver, seus colegas clicam em "Assistir CO-OP" na tela de código.'),
  ]
  if ((await askConfirmation(question.join('\n\n'), t('Mostrar à sala'))) && state.coopSession === session) {
    showInThread(session, true)
  }
}

/** Opens a room in which colleagues watch the agents, or its dialog. In the room of a thread, it shows or hides the agents. */
const codeCoopConvidar = async () => {
  const { coopSession: session, codePasta: folder } = state
  if (session && !session.thread) return openShareModalSemThread()
  if (session && sharingRoom()) return showInThread(session, false)
  if (isPrivate()) return coopToast(t(NOT_SHARED))
  if (isOnThread(session) && session.room && coopIsHost()) return offerToThread(session)
  if (session) {
    return coopToast(t('Você já está numa sessão CO-OP de chat. Encerre-a antes de iniciar uma de código.'))
  }
  if (!coopRealtimeAvailable()) {
    return coopToast(t('O CO-OP de código em tempo real precisa do Firebase configurado.'))
  }
  const title = t('Sessão de código')
  await coopStartCodeSession(folder ? `${title} — ${codeNomeCurto(folder)}` : title)
}

export const coopButtons = () => {
  const { coopSession: session, codeAssistido: watchedProject } = state
  if (watchedProject) return nothing
  const title = t(
    session?.thread && sharingRoom()
      ? 'Não mostrar mais seus agentes à sala'
      : isPrivate()
        ? NOT_SHARED
        : 'Convidar um colega para acompanhar esta sessão de código (CO-OP)',
  )
  return html`
    ${
      session?.meta.code && !coopIsHost()
        ? html`<button
            class="btn small"
            id="codeAssistirBtn"
            title="Assistir ao harness do anfitrião desta sala CO-OP"
            @click=${codeAssistirSessao}
          >${icon('eye')}<span>Assistir CO-OP</span></button>`
        : nothing
    }
    <button class="icon ${sharingRoom() ? 'on' : ''}" id="codeCoopBtn" title=${title} aria-label=${title} @click=${codeCoopConvidar}>
      ${icon('users')}
    </button>`
}

/** The prompts that colleagues have suggested. */
export const suggestionsPanel = () =>
  state.codeAssistido || !suggestions.all.length
    ? nothing
    : html`<div class="code-suggestions">${suggestions.all.map(
        suggestion => html`<div class="row minor">
          ${icon('lightbulb')}
          <button class="cut" @click=${() => takeSuggestion(suggestion)}><b>${suggestion.nome}</b> ${suggestion.text}</button>
          ${iconButton('x', t('Dispensar'), () => dropSuggestion(suggestion))}
        </div>`,
      )}</div>`
