import { formValues } from '../../kernel/fields'
import { formButtons } from '../../kernel/work'
import './dialog.css'
import { MAX_PARTICIPANTS } from '../../../common/rooms'
import { coopFace } from '../../chat/face'
import { askConfirmation, openDialog, showAlert } from '../../kernel/dialog'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { newTable, type Piece, pieces } from '../../kernel/table'
import { coopToast } from '../../kernel/toast'
import { copyField } from '../../publishing/copy-field'
import { continueThread } from '../../threads/open'
import { activeThread, type Thread } from '../../threads/thread'
import { askToHost, removeFromRoom, takeTurnBack } from './hosting'
import { coopEndSession, coopJoinRoomSmart, coopReopenSession, coopStartSession } from './lifecycle'
import {
  coopInviteLink,
  coopIsHost,
  coopRealtimeAvailable,
  coopThreadPodeSerCompartilhada,
  isRoomHost,
  onlinePeople,
  type Participant,
  type Session,
} from './session'
import { simulation } from './simulated'

/** Features add ways to invite people here. They show between the room's code and its participants. */
export const inviteWays = newTable<Piece>()

let close: (() => void) | undefined

const join = async (event: SubmitEvent) => {
  const { code } = formValues(event)
  if (!code) return showAlert(t('Digite o código da sala.'))
  close?.()
  // The focus is back on the button that opened the dialog, so a second Enter may have opened it again meanwhile.
  if (await coopJoinRoomSmart(code)) close?.()
}

const codeField = (id: string, placeholder: string, autofocus = false) => html`<input
  class="field coop-code"
  id=${id}
  name="code"
  autocomplete="off"
  autocapitalize="characters"
  spellcheck="false"
  ?autofocus=${autofocus}
  placeholder=${placeholder}
  aria-label=${t('Código da sala')}
/>`

/** Says, before the room opens, what people who join will be able to read. Screen readers say it with the buttons. */
const sharingNote = (room?: string) =>
  room
    ? t('Quem entrar lê o que já foi dito em sala. Do que você escreveu sozinho desde então, perguntamos antes.')
    : t('Quem entrar lê toda a conversa até aqui. A base de conhecimento desta thread continua só com você.')

const before = () => {
  const room = activeThread()?.coopRoom
  return html`
    <p>Inicie uma sessão CO-OP Brainstorm para trabalhar nesta thread junto com outras pessoas (2 a 6 participantes).</p>
    <div class="coop-ways">
      ${
        room
          ? html`<button
              class="btn go"
              aria-description=${sharingNote(room)}
              @click=${() => {
                close?.()
                void coopReopenSession()
              }}
            >${icon('refresh-cw')}<span>${t('Reabrir sessão (sala {codigo})', { codigo: room })}</span></button>`
          : nothing
      }
      <button class="btn ${room ? '' : 'go'}" aria-description=${sharingNote(room)} @click=${() => coopStartSession()}>
        ${icon('play')}<span>Iniciar nova sessão CO-OP</span>
      </button>
      <p class="faint">${sharingNote(room)}</p>
    </div>
    ${
      coopRealtimeAvailable()
        ? html`<form @submit=${join}>
            <h3>Ou entrar numa sala existente</h3>
            <div class="row">
              ${codeField('coopJoinInput', t('Código da sala (ex.: ABC12345)'))}
              <button class="btn"><span>Entrar na sala</span></button>
            </div>
            <p class="faint">Peça o código a quem iniciou a sessão.</p>
          </form>`
        : html`<p class="faint">Firebase não configurado — a sessão funciona apenas em modo local (simulado). Configure o Firebase para colaboração real entre computadores.</p>`
    }`
}

/** Whether the session's room is full. If so, a notice says it. */
export const isRoomFull = () => {
  const { coopSession: session } = state
  if (!session || onlinePeople(session).length < MAX_PARTICIPANTS) return false
  coopToast(t('A sala está cheia (6 participantes).'))
  return true
}

const textToCopy = (id: string, label: string, text: string) => html`<label class="minor" for=${id}>${label}</label>
  ${copyField(id, text, { mayCopy: () => !isRoomFull() })}`

const handOver = async (session: Session, { id, name }: Participant) => {
  const text = t('Passar a liderança desta sessão para {nome}? Você continua na sala como participante.', {
    nome: name,
  })
  if (!(await askConfirmation(text, t('Passar a liderança'))) || state.coopSession !== session) return
  if (!coopIsHost()) return coopToast(t('Só o anfitrião pode passar a liderança.'))
  await askToHost(session, id).then(
    () => coopToast(t('Perguntamos a {nome}. A liderança passa quando a resposta for sim.', { nome: name })),
    error => coopToast(t('Não consegui passar a liderança: {erro}', { erro: error.message })),
  )
}

/** For what only the host may do: shows the error if this person has handed the session over meanwhile. */
const asHost = (work: Promise<unknown>) =>
  work.catch(error => coopToast(t('Não foi possível: {erro}', { erro: error.message })))

const remove = async (session: Session, { id, name, guest }: Participant) => {
  const text = guest
    ? 'Remover {nome} da sala?\n\nQuem tem o link pode entrar de novo como outro convidado. Para impedir isso, encerre esta sessão e inicie uma nova: ela tem outro código.'
    : 'Remover {nome} da sala?\n\nCom a mesma conta, essa pessoa não volta a esta sala, nem quando você a reabrir.'
  if ((await askConfirmation(t(text, { nome: name }), t('Remover'), true)) && state.coopSession === session)
    await asHost(removeFromRoom(session, id))
}

const person = (session: Session, participant: Participant) => {
  const { id, name, online, guest } = participant
  const isHost = isRoomHost(session, participant)
  const mayManage = coopIsHost() && !isHost && id !== session.selfId && !session.simulated
  return html`<li>
    ${coopFace(participant)}
    <span class="grow coop-who">
      <span class="cut">${name}</span>
      ${isHost ? html`<small class="faint">(anfitrião)</small>` : guest ? html`<small class="faint">(convidado)</small>` : nothing}
      ${session.meta.next === id ? html`<small class="faint">(ainda não respondeu)</small>` : nothing}
    </span>
    ${
      mayManage && online && session.turnHolder === id
        ? html`<button class="btn small" @click=${() => asHost(takeTurnBack(session))}>Liberar a vez</button>`
        : nothing
    }
    ${
      mayManage && !guest
        ? iconButton('crown', t('Passar a liderança para {nome}', { nome: name }), () => handOver(session, participant))
        : nothing
    }
    ${mayManage ? iconButton('user-minus', t('Remover {nome} da sala', { nome: name }), () => remove(session, participant)) : nothing}
    <small class="faint">${online ? t('Online') : t('Offline')}</small>
  </li>`
}

/** Says what the session is about. It may be on another thread than the open one, and then leads there. */
const sessionTopic = ({ thread, meta }: Session) => {
  if (!thread) {
    return html`<p>${meta.threadTitle}</p>
      ${coopIsHost() ? html`<p class="faint">Quem está na sala vê o que o agente faz em todos os seus projetos, também nos que você abrir depois.</p>` : nothing}`
  }
  if (thread === activeThread()) return html`<p>Sessão CO-OP ativa nesta thread.</p>`
  const open = () => {
    close?.()
    continueThread(thread.id)
  }
  return html`<div class="row">
    <p class="grow">${t('Você está numa sessão CO-OP na thread "{titulo}".', { titulo: thread.title })}</p>
    <button class="btn" @click=${open}>Abrir thread</button>
  </div>`
}

const during = (session: Session) => html`
  ${sessionTopic(session)}
  ${
    session.simulated
      ? nothing
      : html`
        ${textToCopy('shareLinkInput', t('Código da sala (compartilhe):'), session.room?.code ?? '')}
        ${textToCopy(
          'shareInviteLinkInput',
          t('Link de convite (quem não tem conta entra como convidado)'),
          session.room ? coopInviteLink() : '',
        )}
        ${session.room ? pieces(inviteWays) : nothing}`
  }
  <h3><span>Participantes</span> (${session.simulated ? session.participants.length : onlinePeople(session).length}/${MAX_PARTICIPANTS})</h3>
  <ul>${session.participants.map(participant => person(session, participant))}</ul>
  ${session.simulated ? simulation(session) : nothing}`

/** Leaves the session. The host, who thereby deletes the room, is asked before others lose it or its chat. */
const leave = async (session: Session) => {
  const endsForAll = coopIsHost() && !session.isOver && session.participants.length + session.chatLog.length > 1
  const question = t(
    'Encerrar a sessão para todos?\n\nA sala fecha, e o chat dela é apagado. Para só sair, passe antes a liderança a outra pessoa.',
  )
  if ((endsForAll && !(await askConfirmation(question, t('Encerrar'), true))) || state.coopSession !== session) return
  close?.()
  coopEndSession()
}

const refusePrivateThread = ({ branchOf }: Thread) =>
  showAlert(
    [
      branchOf ? t('Este é um ramo privado.') : t('Esta thread está em Modo Cofre.'),
      t(
        'O conteúdo dela nunca sai deste aparelho, então ela não pode entrar numa sessão CO-OP — a colaboração em tempo real publica as mensagens no servidor para os outros participantes.',
      ),
      branchOf
        ? t('Para colaborar, use a thread de origem, que é Sincronizada.')
        : t('Para colaborar, use uma thread Sincronizada.'),
    ].join('\n\n'),
  )

/** Opens the dialog with the running session, or with the ways to start one on the open thread. */
export const openShareModal = () => {
  const thread = activeThread()
  if (!thread) return showAlert(t('Abra uma thread antes de compartilhar.'))
  if (!state.coopSession && !coopThreadPodeSerCompartilhada(thread)) return refusePrivateThread(thread)
  openShareModalSemThread()
}

/** The same dialog for where no thread is open, such as the coding screen. */
export const openShareModalSemThread = () => {
  const session = () => state.coopSession
  close = openDialog({
    title: t('CO-OP Brainstorm'),
    look: 'coop-session',
    body: () => (session() ? during(session()!) : before()),
    footer: () => html`
      ${
        session()
          ? html`<button
              class="btn quiet leave"
              @click=${() => leave(session()!)}
            >${icon('log-out')}<span>Sair da sessão</span></button>`
          : nothing
      }
      <button class="btn" @click=${() => close?.()}>Fechar</button>`,
  })
}

export const openJoinCoopModal = () => {
  if (!coopRealtimeAvailable()) return showAlert(t('O CO-OP em tempo real precisa do Firebase configurado.'))
  close = openDialog({
    title: t('Entrar em sala CO-OP'),
    look: 'coop-session',
    body: () => html`<form id="joinCoop" @submit=${join}>
      <p>Digite o código da sala que outro participante compartilhou com você.</p>
      ${codeField('joinCoopCodeInput', t('Ex.: ABC12345'), true)}
    </form>`,
    footer: () => formButtons(() => close?.(), 'joinCoop', t('Entrar na sala')),
  })
}
