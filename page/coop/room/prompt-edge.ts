import './prompt-edge.css'
import { coopFace, inColorOf } from '../../chat/face'
import { promptEdge } from '../../chat/prompt-box'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { activeThread } from '../../threads/thread'
import { coopIsActive, coopParticipant, onlinePeople, openThreadSession, turnHolder } from './session'
import { coopCanRequest } from './turn'
import { typingNow } from './typing'

const turnBanner = () => {
  const holder = turnHolder()
  if (!holder || coopCanRequest(activeThread())) return nothing
  return html`<div class="row minor coop-turn" id="coopTurnBanner" style=${inColorOf(holder.color)}>
    ${coopFace(holder)}
    <span><strong>${holder.name || t('Alguém')}</strong> está enviando uma solicitação à IA. Aguarde a vez.</span>
  </div>`
}

const liveTyping = () => {
  const typing = coopIsActive() ? typingNow() : []
  if (!typing.length) return nothing
  return html`<div class="minor coop-live-typing" id="coopLiveTyping">${typing.map(
    ([id, { text }]) => html`<div style=${inColorOf(coopParticipant(id)?.color)}>
      <i></i><span class="coop-name">${coopParticipant(id)?.name || t('Alguém')}:</span><span class="cut">${text}</span>
    </div>`,
  )}</div>`
}

/** Tells the person that the others can read a prompt while it is being typed. */
const readAlong = () => {
  const session = openThreadSession()
  if (!session?.room || session.isOver || onlinePeople(session).length < 2) return nothing
  return html`<p class="fine row coop-read-along">${icon('eye')}<span>Os outros leem enquanto você digita</span></p>`
}

promptEdge.add(
  { name: 'turn', order: 10, view: turnBanner },
  { name: 'typing', order: 20, view: liveTyping },
  { name: 'read-along', order: 30, view: readAlong },
)
