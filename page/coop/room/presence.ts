import './presence.css'
import { MAX_PARTICIPANTS } from '../../../common/rooms'
import { coopFace } from '../../chat/face'
import { threadActions, threadHeader } from '../../chat/header'
import { conversationHead } from '../../chat/screen'
import { frame, isMobileLayout, isPhone } from '../../kernel/frame'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { saveThread } from '../../threads/store'
import { activeThread, type Thread } from '../../threads/thread'
import { openJoinCoopModal, openShareModal } from './dialog'
import { coopReopenSession } from './lifecycle'
import {
  coopIsActive,
  coopThreadPodeSerCompartilhada,
  isRoomHost,
  onlinePeople,
  openThreadSession,
  type Participant,
  type Session,
} from './session'

const face = (participant: Participant) =>
  coopFace(
    participant,
    isRoomHost(state.coopSession!, participant) ? `${participant.name} ${t('(anfitrião)')}` : participant.name,
  )

/** The faces of the people in the session: at most as many as fit, first of those who are there. The dialog lists all. */
const faces = (session: Session) => {
  const { participants } = session
  const present = onlinePeople(session)
  const shown = [...present, ...participants.filter(one => !present.includes(one))].slice(0, MAX_PARTICIPANTS)
  const more = participants.length - shown.length
  return html`${participants.filter(one => shown.includes(one)).map(face)}
    ${more ? html`<span class="fine" title=${t('mais {n}', { n: more })}>+${more}</span>` : nothing}`
}

const presenceBar = () => html`<div class="row coop-presence" id="coopPresenceBar">
  <span class="wide">Na sessão:</span>${faces(state.coopSession!)}
  ${iconButton('users', t('Gerenciar sessão'), openShareModal)}
</div>`

/** Opens the session dialog. A dot means that the thread has a saved room, or that a session runs on another thread. */
const coopButton = (room?: string) => {
  const label = state.coopSession
    ? t('Gerenciar sessão')
    : room
      ? t('Co-Op: esta thread tem uma sala salva — clique para reabrir')
      : t('Co-Op: colaborar nesta thread')
  return html`<button
    class="icon coop-open ${room || state.coopSession ? 'tem-sala' : ''}"
    id="chatCoopBtn"
    data-tour="coop"
    title=${label}
    aria-label=${label}
    @click=${openShareModal}
  >${icon('users')}</button>`
}

threadHeader.add({
  name: 'coop',
  order: 80,
  view: () => (coopIsActive() ? presenceBar() : coopButton(activeThread()?.coopRoom)),
})

threadActions.add({
  name: 'coop',
  order: 20,
  icon: 'users',
  label: 'Co-Op: colaborar nesta thread',
  act: openShareModal,
  when: isPhone,
})

frame.corner.add({
  name: 'join-room',
  order: 10,
  view: () =>
    state.currentUser && state.view === 'grid' && !isMobileLayout()
      ? iconButton('user-plus', t('Entrar em sala CO-OP'), openJoinCoopModal)
      : nothing,
})

// Narrow windows have the button in the side bar.
frame.sideFoot.add({
  name: 'join-room',
  order: -10,
  view: () =>
    state.currentUser && isMobileLayout()
      ? html`<button class="nav" @click=${openJoinCoopModal}>${icon('user-plus')}<span class="cut">Entrar em sala CO-OP</span></button>`
      : nothing,
})

frame.side.add({
  name: 'shared',
  order: 30,
  view() {
    const session = openThreadSession()
    if (!session) return nothing
    const place = session.simulated ? t('(local)') : session.room?.code
    return html`<div class="row fine cap" id="sidebarShared">Threads compartilhadas</div>
      <button class="soft coop-shared stays" @click=${openShareModal}>
        <span class="cut">${session.thread.title || t('Sessão atual')}</span>
        <small>
          <span>${place ? html`<span>Sala:</span> ${place}` : ''}</span>
          <span class="row">${faces(session)}</span>
        </small>
      </button>`
  },
})

const dismissReenter = (thread: Thread) => {
  thread.coopBannerHidden = true
  void saveThread(thread)
}

/** Offers to reopen the room that the thread had, or to join it again. */
const reenterBanner = () => {
  const thread = activeThread()
  if (!thread?.coopRoom || thread.coopBannerHidden) return nothing
  if (coopIsActive(thread) && !state.coopSession?.isOver) return nothing
  if (!thread.coopGuest && !coopThreadPodeSerCompartilhada(thread)) return nothing
  const { coopRoom: code } = thread
  return html`<div class="minor row coop-reenter" id="coopReenterBanner">
    ${icon('users', 'faint')}
    <p class="grow">${
      thread.coopGuest
        ? html`Esta é uma thread compartilhada (sala <b>${code}</b>). Você não está conectado.`
        : html`Esta thread tem uma sessão (sala <b>${code}</b>). Reabra para colaborar de novo com o mesmo código.`
    }</p>
    <button class="btn small" @click=${coopReopenSession}>${thread.coopGuest ? t('Reentrar na sala') : t('Reabrir coop')}</button>
    ${iconButton('x', t('Ocultar aviso'), () => dismissReenter(thread))}
  </div>`
}
conversationHead.add({ name: 'reenter', view: reenterBanner })
