import './together.css'
import { coopStartCodeSession } from '../../coop/room/control'
import { openShareModalSemThread } from '../../coop/room/dialog'
import type { Room } from '../../coop/room/room'
import { coopIsHost, coopRealtimeAvailable, type Session } from '../../coop/room/session'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import { worksPrivately } from '../motor'
import { codeNomeCurto } from '../recents'
import { dropSuggestion, followSuggestions, ownRoom, showAgents, suggestions, takeSuggestion } from './share'
import { codeAssistirSessao } from './watch'

/** This window is in a room about code: its host is watched there, and everybody else watches. */
export const codeSalaAberta = (session: Session, room: Room) => {
  if (state.coopSession !== session) return
  followSuggestions(room)
  if (coopIsHost()) showAgents(room)
  else codeAssistirSessao()
}

const UNSEEN = 'No canal privado nada é compartilhado: colegas não veriam o que o agente faz.'
const isUnseen = () => state.codeUsandoLocal || worksPrivately(state.codePasta)

/** Opens a room for colleagues to watch the agent, or shows the one that is open. */
const codeCoopConvidar = async () => {
  const { coopSession: session, codePasta: folder } = state
  if (session && !session.thread) return openShareModalSemThread()
  if (isUnseen()) return coopToast(t(UNSEEN))
  if (session) {
    return coopToast(t('Você já está numa sessão CO-OP de chat. Encerre-a antes de iniciar uma de código.'))
  }
  if (!coopRealtimeAvailable()) {
    return coopToast(t('O CO-OP de código em tempo real precisa do Firebase configurado.'))
  }
  const title = t('Sessão de código')
  await coopStartCodeSession(folder ? `${title} — ${codeNomeCurto(folder)}` : title)
  if (state.coopSession) openShareModalSemThread()
}

export const coopButtons = () => {
  const { coopSession: session, codeAssistido: watched } = state
  if (watched) return nothing
  const title = t(isUnseen() ? UNSEEN : 'Convidar um colega para acompanhar esta sessão de código (CO-OP)')
  return html`
    ${
      session && !session.thread && !coopIsHost()
        ? html`<button
            class="btn small"
            id="codeAssistirBtn"
            title="Assistir ao harness do anfitrião desta sala CO-OP"
            @click=${codeAssistirSessao}
          >${icon('eye')}<span>Assistir CO-OP</span></button>`
        : nothing
    }
    <button class="icon ${ownRoom() ? 'on' : ''}" id="codeCoopBtn" title=${title} aria-label=${title} @click=${codeCoopConvidar}>
      ${icon('users')}
    </button>`
}

/** What colleagues would ask the agent. */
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
