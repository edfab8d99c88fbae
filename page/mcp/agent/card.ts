import './card.css'
import { guard } from 'lit-html/directives/guard.js'
import { followReplyAgain } from '../../chat/message-lists'
import { displayKey } from '../../kernel/appearance'
import { type IconName, icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longText } from '../../kernel/long-text'
import { html, nothing, redraw } from '../../kernel/markup'
import type { ChatMessage } from '../../threads/message'
import { isWrittenElsewhere, watchLock } from '../../threads/message-locks'
import { isVault, type Thread } from '../../threads/thread'
import { canTrustServers, isTrusted, type McpToolCard, mcpAgentDecidir, signIn, stepOf, trustServer } from './calls'
import { DISCARDED_RESULT } from './loop'
import { mcpImagensDe } from './picture-addresses'
import { storedPictureView } from './pictures'
import { argsText, chosenOption, type McpPreCallQuestion } from './questions'

const MCP_CARD_ROTULOS = {
  pendente: ['hourglass', 'aguardando aprovação'],
  aprovado: ['check', 'aprovado'],
  auto: ['zap', 'aprovado (auto)'],
  recusado: ['x', 'recusado'],
  expirado: ['history', 'expirado (turno encerrado)'],
} as const

/** The status to show. A question whose turn has ended can't be answered any more, and shows as expired. */
const effectiveStatus = (card: McpToolCard) =>
  card.status === 'pendente' && stepOf(card)?.phase !== 'asks' ? 'expirado' : card.status

const labelOf = (card: McpToolCard): readonly [icon: IconName, text: string, look?: string] => {
  const step = stepOf(card)?.phase
  if (step === 'runs') return ['loader-circle', 'executando…', 'ic-spin']
  if (step === 'signs-in') return ['key-round', 'aguardando login']
  if (isWrittenElsewhere(card)) return ['app-window', 'em outra janela']
  return MCP_CARD_ROTULOS[effectiveStatus(card)] ?? MCP_CARD_ROTULOS.pendente
}

const stateLine = (card: McpToolCard) => {
  const [name, text, look] = labelOf(card)
  return html`<span class="chat-card-state">${icon(name, look)}${t(text)}</span>`
}

const decide = (thread: Thread, card: McpToolCard, yes: boolean, { currentTarget, detail }: MouseEvent) => {
  const cardElement = (currentTarget as Element).closest('.mcp-card')!
  mcpAgentDecidir(card, yes)
  followReplyAgain(thread)
  // After a decision by keyboard, the focus stays at this card.
  if (!detail) redraw(() => cardElement.querySelector('summary')?.focus({ preventScroll: true }))
}

const question = (card: McpToolCard, choice: McpPreCallQuestion) => {
  const chosen = chosenOption(choice, card)
  const pick = (option: string) => {
    card.sel = { ...card.sel, [choice.param]: option }
    redraw()
  }
  return html`<h4 class="row fine chat-card-part">${icon('sliders-horizontal')}${t(choice.rotulo)}</h4>
    <div class="mcp-question">
      ${choice.opcoes.map(
        option => html`<button aria-pressed=${option === chosen} @click=${() => pick(option)}>${option}</button>`,
      )}
    </div>`
}

/** The beginning of the arguments in one line, to tell calls of the same tool apart. */
const argsGist = (card: McpToolCard) => {
  const text = argsText(card)
  const gist = text.slice(1, 200).replace(/\s+/g, ' ').replace(/}$/, '').trim()
  return text.length > 200 ? `${gist}…` : gist
}

/** The buttons of a call that waits. `about` is what screen readers say with those that approve it. */
const approval = (thread: Thread, card: McpToolCard, about: string) => {
  const trust = t('Confia em {servidor} nesta thread, até você revogar isso ou trocar o tipo dela', card)
  return html`<footer>
    ${wordButton(t('Aprovar'), event => decide(thread, card, true, event), 'small go', 'check', { about })}
    ${
      isTrusted(thread, card) || !canTrustServers(thread)
        ? nothing
        : wordButton(
            t('Aprovar p/ esta thread'),
            event => {
              trustServer(thread, card)
              decide(thread, card, true, event)
            },
            'small',
            'zap',
            { title: trust, about: `${trust}\n${about}` },
          )
    }
    ${wordButton(t('Recusar'), event => decide(thread, card, false, event), 'small quiet', 'x')}
  </footer>`
}

const login = (thread: Thread, card: McpToolCard) => html`<footer>
  <button class="btn small go" @click=${() => {
    signIn(card)
    followReplyAgain(thread)
  }}>
    ${icon('log-in')}<span class="cut">${t('Entrar em {servidor}', { servidor: card.servidor })}</span>
  </button>
  ${wordButton(t('Seguir sem ela'), event => decide(thread, card, false, event), 'small quiet', 'x')}
</footer>`

/** Whether an approved call has no result. If it isn't running any more, nobody knows if the tool did its work. */
const lacksResult = ({ status, resultado, erro }: McpToolCard) =>
  ['aprovado', 'auto'].includes(status) && resultado === undefined && !erro

const thumbnail = (address: string) => html`<img
  src=${address}
  alt="imagem do resultado"
  loading="lazy"
  referrerpolicy="no-referrer"
  @error=${({ currentTarget }: Event) => (currentTarget as Element).parentElement!.remove()}
>`

/** Loading a picture tells its server the person's IP address, so a Vault thread only shows a link. */
const pictureLink = (address: string, isPrivate?: boolean) => html`<a
  class=${isPrivate ? 'btn small' : ''}
  href=${address}
  target="_blank"
  rel="noopener noreferrer"
  title="Abrir imagem"
>${isPrivate ? html`${icon('image')}${new URL(address).host}` : thumbnail(address)}</a>`

const pictures = ({ resultado, cofre, imageRefs = [] }: McpToolCard) => {
  const addresses = mcpImagensDe(resultado)
  return [
    addresses.length
      ? html`<div class="wraps mcp-pictures">${addresses.map(address => pictureLink(address, cofre))}</div>`
      : nothing,
    imageRefs.length ? html`<div class="wraps mcp-pictures">${imageRefs.map(storedPictureView)}</div>` : nothing,
  ]
}

const MAX_SHOWN_CHARS = 600

const shortened = (text: string) => (text.length > MAX_SHOWN_CHARS ? `${text.slice(0, MAX_SHOWN_CHARS)}…` : text)

/** The arguments of a call, and its result. */
const output = (card: McpToolCard) => {
  const { resultado, truncado } = card
  const args = argsText(card)
  return [
    args === '{}' ? nothing : html`argumentos<pre tabindex="0">${longText(args)}</pre>`,
    resultado
      ? html`${truncado ? t('resultado (truncado)') : t('resultado')}
        <pre tabindex="0">${resultado === DISCARDED_RESULT ? t(resultado) : shortened(resultado)}</pre>`
      : nothing,
  ].filter(part => part !== nothing)
}

const note = (name: IconName, text: string, look = '') =>
  html`<p class="minor row chat-card-part mcp-note ${look}">${icon(name)}${text}</p>`

const VAULT_WARNING =
  'Esta thread é privada (Modo Cofre), mas o servidor {servidor} recebe os argumentos desta chamada.'

const CHANGED_WARNING = 'Esta ferramenta mudou desde a última vez. Confira os argumentos antes de aprovar.'

/** A call that waits for the person's decision, with everything that it would do. */
const waitingCall = (thread: Thread, card: McpToolCard) => {
  const { servidor, tool, mudou, perguntas = [] } = card
  const privacy = isVault(thread) && t(VAULT_WARNING, { servidor })
  const change = mudou && t(CHANGED_WARNING)
  return html`<header>${icon('plug')}<span title=${servidor}><strong>MCP</strong> ${servidor}</span>${stateLine(card)}</header>
    <div class="chat-card-body">
      <div class="row chat-card-part mcp-tool">${icon('wrench')}${tool}</div>
      ${privacy ? note('shield-half', privacy) : nothing}
      ${change ? note('triangle-alert', change) : nothing}
      <div class="mcp-output">${output(card)}</div>
      ${perguntas.map(asked => question(card, asked))}
    </div>
    ${approval(thread, card, [privacy, change, argsGist(card)].filter(Boolean).join(' '))}`
}

/** A call that was decided, as one line. It unfolds to show arguments and result. */
const callLine = (card: McpToolCard) => {
  const { servidor, tool, nomeFn } = card
  const name = tool || nomeFn
  const head = html`${icon('plug')}<span><strong>MCP</strong> <span class="server">${servidor || '?'}</span> <code>${name}</code></span>
    <span class="gist cut">${argsGist(card)}</span>${stateLine(card)}`
  const parts = output(card)
  return parts.length
    ? html`<details>
        <summary title=${`${t('saída do sistema')} · ${servidor || '?'}/${name}`}>${head}${icon('chevron-right', 'turns')}</summary>
        <div class="mcp-output">${parts}</div>
      </details>`
    : html`<div class="row muted mcp-line">${head}</div>`
}

const failureNotice = (card: McpToolCard) => {
  const { servidor, erro } = card
  const step = stepOf(card)
  if (step) return step.reason ? note('info', step.reason) : nothing
  if (erro) return note('triangle-alert', erro, 'bad')
  if (!lacksResult(card) || isWrittenElsewhere(card)) return nothing
  return note('info', t('Interrompida antes da resposta. Veja em {servidor} se a ação foi feita.', { servidor }))
}

const decidedCall = (thread: Thread, card: McpToolCard) => {
  if (card.status === 'expirado' || lacksResult(card)) void watchLock(card)
  return html`${callLine(card)} ${failureNotice(card)} ${pictures(card)} ${stepOf(card)?.phase === 'signs-in' ? login(thread, card) : nothing}`
}

export const renderMcpCard = (message: ChatMessage, index: number, thread: Thread) => {
  const card = message as McpToolCard
  const status = effectiveStatus(card)
  // A redraw renders the card again only if one of these values has changed, since results can be long.
  const { phase, reason } = stepOf(card) ?? {}
  const { sel, erro, resultado } = card
  const context = [thread.mcpTrusted, thread.kind, displayKey(), isWrittenElsewhere(card)]
  return html`<section class="chat-card mcp-card ${status}" data-message-index=${index}>
    ${guard([status, phase, reason, sel, erro, resultado, ...context], () => (status === 'pendente' ? waitingCall(thread, card) : decidedCall(thread, card)))}
  </section>`
}
