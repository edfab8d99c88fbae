import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { freeTurn, hideAgents } from './room'
import { coopParticipant, type Session } from './session'

/**
 * Asks a participant to become the host. That takes consent: guests then use the models of the host's account, and a room for
 * coding agents shows the host's.
 */
export const askToHost = ({ room }: Session, id: string) => room!.write({ 'meta/next': id })

/** Accepts or declines to become the host, in a single write, so that nobody ever sees two hosts. */
const answer = async ({ meta, selfId, room }: Session, agrees: boolean) => {
  const hostFields = {
    'meta/host': selfId,
    [`participants/${selfId}/isHost`]: true,
    ...(coopParticipant(meta.host) && { [`participants/${meta.host}/isHost`]: false }),
  }
  await room!
    .write({ 'meta/next': null, ...(agrees && hostFields) })
    .catch(error => coopToast(t('Não consegui passar a liderança: {erro}', { erro: error.message })))
  // The room of a thread may still show the previous host's coding agents.
  if (agrees && meta.code && meta.threadKind) await hideAgents(room!).catch(() => {}) // Somebody else is the host by now.
}

/** Removes somebody from the room. Their account can't return to a room with this code, unless they were the first to use it. */
export const removeFromRoom = ({ room, turnHolder }: Session, id: string) =>
  room!.write({
    [`participants/${id}`]: null,
    [`typing/${id}`]: null,
    [`removed/${id}`]: true,
    ...(turnHolder === id && { turn: freeTurn(room!, true) }),
  })

/** Frees the turn of somebody who doesn't give it back. */
export const takeTurnBack = ({ room }: Session) => room!.write({ turn: freeTurn(room!, true) })

/** The present host's name, and what they ask of the next one, with everything that follows from it. */
export const hostQuestionTexts = ({ thread, meta }: Session) => {
  const question = t(
    'quer passar a liderança desta sessão para você. Quem entrar depois como convidado usa os modelos da sua conta.',
  )
  const aboutAgents = t(
    'Quem está na sala vê o que o agente faz em todos os seus projetos, também nos que você abrir depois.',
  )
  return [coopParticipant(meta.host)?.name || t('Alguém'), thread ? question : `${question} ${aboutAgents}`]
}

/** Asks this person on every screen if they want to become the host, once the present one has chosen them. */
export const hostQuestion = () => {
  const { coopSession: session } = state
  if (!session?.room || session.isOver || session.meta.next !== session.selfId) return nothing
  const [name, question] = hostQuestionTexts(session)
  return html`<aside class="over coop-invite-card" id="coopLeadQuestion">
    <p>
      ${icon('crown')}
      <span><strong>${name}</strong> ${question}</span>
    </p>
    <div class="row">
      <button class="btn go small" @click=${() => answer(session, true)}>Aceitar</button>
      <button class="btn quiet small" @click=${() => answer(session, false)}>Agora não</button>
    </div>
  </aside>`
}
