import './team-chats.css'
import { chatShareStatus, saveWebhook, sendToChat, type TeamChat } from '../../../common/coop'
import { callService } from '../../account/call-service'
import { newSource } from '../../account/source'
import { formValues } from '../../kernel/fields'
import { type IconName, icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { isUnshared } from '../room/message-rooms'
import { coopInviteLink } from '../room/session'

/** For which team chats the service has a webhook of this person. */
const connectedChats = newSource('team-chats', () => callService(chatShareStatus, {}))

interface App {
  id: TeamChat
  name: string
  icone: IconName
  ajuda: () => unknown
}

const CHAT_SHARE_APPS: App[] = [
  {
    id: 'slack',
    name: 'Slack',
    icone: 'hash',
    ajuda: () =>
      html`No canal: Adicionar apps → Incoming Webhooks → adicione ao canal e copie o endereço, que começa com https://hooks.slack.com/services/.`,
  },
  {
    id: 'teams',
    name: 'Microsoft Teams',
    icone: 'users-round',
    ajuda: () =>
      html`No canal: ••• → Workflows → crie um fluxo que recebe um webhook de qualquer pessoa e copie o endereço inteiro.`,
  },
  {
    id: 'googlechat',
    name: 'Google Chat',
    icone: 'messages-square',
    ajuda: () =>
      html`No espaço: Gerenciar webhooks → adicione um webhook e copie o endereço, que começa com https://chat.googleapis.com/.`,
  },
]

export const chatShareAtualizarBadges = connectedChats.load

const save = async (plataforma: TeamChat, webhook: string) => {
  try {
    await callService(saveWebhook, { plataforma, webhook })
    coopToast(webhook ? t('Webhook salvo.') : t('Webhook removido.'))
    await chatShareAtualizarBadges()
    return true
  } catch (error) {
    coopToast((error as Error).message)
    return false
  }
}

const chatShareSalvar = async (event: SubmitEvent, { id }: App) => {
  const form = event.currentTarget as HTMLFormElement
  if (await save(id, formValues(event).webhook)) form.reset()
}

const webhookForm = (app: App) => {
  const { id, name, icone, ajuda } = app
  const isConnected = !connectedChats.failure && !!connectedChats.value?.apps[id]
  return html`<form class="chat-share" @submit=${(event: SubmitEvent) => chatShareSalvar(event, app)}>
    <h4>
      ${icon(icone)}<span>${name}</span>
      <small class=${isConnected ? 'says-good' : 'faint'} id="csBadge_${id}">${isConnected ? t('Conectado') : '—'}</small>
    </h4>
    <p class="muted">${ajuda()}</p>
    <div class="row">
      <input
        class="field"
        id="csInput_${id}"
        name="webhook"
        type="password"
        autocomplete="new-password"
        placeholder="Webhook do canal"
        aria-label="${t('Webhook do canal')}: ${name}"
      />
      <button class="btn">${icon('save')}<span>Salvar</span></button>
      ${iconButton('trash-2', `${t('Remover')}: ${name}`, () => save(id, ''), { title: t('Remover'), disabled: !isConnected })}
    </div>
  </form>`
}

/** The settings with the webhooks of the team's channels. */
export const chatShareSettings = () => html`<div id="chatShareHost">
  <h3>Convites CO-OP no canal do time</h3>
  <p>
    Envie o convite da sessão CO-OP direto para um canal do seu time. Cole o webhook do canal — a URL fica cifrada no servidor e nunca volta ao navegador.
  </p>
  ${CHAT_SHARE_APPS.map(webhookForm)}
</div>`

const chatShareDadosConvite = () => {
  const session = state.coopSession!
  const { room, thread, meta } = session
  // With messages that aren't in the room, the thread's title may give away something of them.
  const mayShowTitle = thread && !thread.messages.some(message => isUnshared(thread, message))
  const title = (mayShowTitle ? thread.title : meta.threadTitle)?.slice(0, 80) ?? ''
  return {
    titulo: title || 'Velmora',
    texto: [
      `${t('Sessão CO-OP ativa no Velmora')}${title && ` — "${title}"`}.`,
      `${t('Código da sala')}: ${room!.code}`,
      `${t('Entre pelo link')}: ${coopInviteLink()}`,
    ].join('\n'),
  }
}

const sending = new Set<TeamChat>()

const chatShareEnviar = async (plataforma: TeamChat) => {
  sending.add(plataforma)
  redraw()
  try {
    await callService(sendToChat, { plataforma, ...chatShareDadosConvite() })
    coopToast(t('Convite enviado.'))
  } catch (error) {
    coopToast((error as Error).message)
  }
  sending.delete(plataforma)
  redraw()
}

/** A button for each team chat, which posts the invitation in its channel. */
export const chatShareButtons = () => html`<h3>Enviar convite</h3>
  <div class="wraps">
    ${CHAT_SHARE_APPS.map(
      ({ id, name, icone }) =>
        html`<button class="btn small" ?disabled=${sending.has(id)} @click=${() => chatShareEnviar(id)}>${icon(icone)}<span>${name}</span></button>`,
    )}
  </div>`
