import { MAX_PARTICIPANTS } from '../../../common/rooms'
import { closeAllDialogs } from '../../kernel/dialog'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { COOP_COLORS, type Session } from './session'

const NAMES = ['Ana', 'Bruno', 'Carla', 'Diego', 'Elena', 'Felipe']

/** Says something in the participants' chat that only this page shows. */
const coopChatSystem = ({ chatLog }: Session, text: string) => {
  chatLog.push({ system: true, text, ts: Date.now() })
  redraw()
}

const coopAddSimulatedUser = (session: Session) => {
  const { participants } = session
  const count = participants.length
  if (count >= MAX_PARTICIPANTS) return
  const name =
    NAMES.find(one => !participants.some(participant => participant.name === one)) ??
    t('Convidado {n}', { n: count + 1 })
  const color = COOP_COLORS[count % COOP_COLORS.length]
  const id = `sim_${count}`
  participants.push({ id, name, color, avatar: null, online: true, localMode: false, guest: false })
  const text = t('{nome} entrou na sessão.', { nome: name })
  coopToast(text)
  coopChatSystem(session, text)
}

const coopSimPartnerTurn = (session: Session) => {
  const partner = session.participants.find(({ id, online }) => id !== session.selfId && online)
  if (!partner) return coopToast(t('Nenhum parceiro na sessão.'))
  const { id, name } = partner
  session.turnHolder = id
  // The dialog would cover the prompt box, where the effect shows.
  closeAllDialogs()
  coopToast(t('{nome} pegou a vez.', { nome: name }))
  coopChatSystem(session, t('{nome} está com a vez para falar com a IA.', { nome: name }))
  setTimeout(() => {
    if (state.coopSession !== session || session.turnHolder !== id) return
    session.turnHolder = null
    coopToast(t('{nome} terminou. A vez está livre.', { nome: name }))
    redraw()
  }, 6000)
}

/** The buttons that simulate other participants. They show what a session is like without a live database. */
export const simulation = (session: Session) => {
  const count = session.participants.length
  return html`<div class="coop-ways">
    ${
      count < MAX_PARTICIPANTS
        ? html`<button class="btn" @click=${() => coopAddSimulatedUser(session)}>Simular entrada de participante</button>`
        : nothing
    }
    ${
      count > 1
        ? html`<p class="faint">Testar (modo local):</p>
            <button class="btn" @click=${() => coopSimPartnerTurn(session)}>Simular: parceiro pega a vez</button>`
        : nothing
    }
  </div>`
}
