import './edge.css'
import { coopFace, inColorOf } from '../../chat/face'
import { promptEdge } from '../../chat/prompt-box'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { activeThread } from '../../threads/thread'
import { coopIsActive, coopParticipant } from './session'
import { coopCanRequest, turnHolder } from './turn'
import { typingNow } from './typing'

const turnBanner = () => {
  const holder = turnHolder()
  if (!holder || coopCanRequest(activeThread())) return nothing
  return html`<div class="coop-turn" id="coopTurnBanner" style=${inColorOf(holder.color)}>
    ${coopFace(holder)}
    <span><strong>${holder.name || t('Alguém')}</strong> está enviando uma solicitação à IA. Aguarde a vez.</span>
  </div>`
}

const liveTyping = () => {
  const typing = coopIsActive() ? typingNow() : []
  if (!typing.length) return nothing
  return html`<div class="coop-live-typing" id="coopLiveTyping">${typing.map(
    ([id, { text }]) => html`<div style=${inColorOf(coopParticipant(id)?.color)}>
      <i></i><span class="coop-name">${coopParticipant(id)?.name || t('Alguém')}:</span><span class="cut">${text}</span>
    </div>`,
  )}</div>`
}

promptEdge.add({ name: 'turn', order: 10, view: turnBanner }, { name: 'typing', order: 20, view: liveTyping })
