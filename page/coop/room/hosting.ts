import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import { freeTurn, hideAgents } from './room'
import { coopParticipant, type Session } from './session'

/** Asks somebody to lead the room. They do once they have agreed, since guests then use the models of their account. */
export const askToLead = ({ room }: Session, id: string) => room!.write({ 'meta/next': id })

/** Answers that question. Who agrees leads from this write on, so that nobody ever sees two hosts. */
const answer = async ({ meta, selfId, room }: Session, agrees: boolean) => {
  const lead = {
    'meta/host': selfId,
    [`participants/${selfId}/isHost`]: true,
    ...(coopParticipant(meta.host) && { [`participants/${meta.host}/isHost`]: false }),
  }
  await room!
    .write({ 'meta/next': null, ...(agrees && lead) })
    .catch(error => coopToast(t('Não consegui passar a liderança: {erro}', { erro: error.message })))
  // In a thread's room, the host before them showed agents of their own.
  if (agrees && meta.code && meta.threadKind) await hideAgents(room!).catch(() => {}) // Somebody else leads it.
}

/** Takes somebody out of the room, who doesn't come back under its code with the same account. */
export const removeFromRoom = ({ room, turnHolder }: Session, id: string) =>
  room!.write({
    [`participants/${id}`]: null,
    [`typing/${id}`]: null,
    [`removed/${id}`]: true,
    ...(turnHolder === id && { turn: freeTurn(room!, true) }),
  })

/** Lets the next one ask, where somebody doesn't give the turn back. */
export const takeTurnBack = ({ room }: Session) => room!.write({ turn: freeTurn(room!, true) })

/** The question to whoever is asked to lead the room, on every screen. */
export const leadQuestion = () => {
  const { coopSession: session } = state
  if (!session?.room || session.isOver || session.meta.next !== session.selfId) return nothing
  return html`<aside class="over coop-invite-card" id="coopLeadQuestion">
    <p>
      ${icon('crown')}
      <span><strong>${coopParticipant(session.meta.host)?.name || t('Alguém')}</strong> <span>quer passar a liderança desta sessão para você. Quem entrar depois como convidado usa os modelos da sua conta.</span></span>
    </p>
    <div class="row">
      <button class="btn go small" @click=${() => answer(session, true)}>Aceitar</button>
      <button class="btn quiet small" @click=${() => answer(session, false)}>Agora não</button>
    </div>
  </aside>`
}
