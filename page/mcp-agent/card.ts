import './card.css'
import { guard } from 'lit-html/directives/guard.js'
import { leadOn } from '../chat/list'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { velmoraMcp } from '../mcp/bridge'
import type { ChatMessage } from '../threads/message'
import { activeThread } from '../threads/thread'
import { type McpToolCard, mcpAgentDecidir, stepOf, trustThread } from './calls'
import { mcpImagensDe } from './images'
import { DISCARDED_RESULT } from './loop'
import { chosenOption, type McpPreCallQuestion } from './questions'

const MCP_CARD_ROTULOS = {
  pendente: ['hourglass', 'aguardando aprovação'],
  aprovado: ['check', 'aprovado'],
  auto: ['zap', 'aprovado (auto)'],
  recusado: ['x', 'recusado'],
  expirado: ['history', 'expirado (turno encerrado)'],
} as const

/** What people see of it: a question that nobody can answer any more is none. */
const effectiveStatus = (card: McpToolCard) =>
  card.status === 'pendente' && stepOf(card) !== 'asks' ? 'expirado' : card.status

const stateLine = (card: McpToolCard) => {
  const step = stepOf(card)
  if (step === 'runs')
    return html`<span class="chat-card-state">${icon('loader-circle', 'ic-spin')}<span>executando…</span></span>`
  if (step === 'signs-in')
    return html`<span class="chat-card-state">${icon('key-round')}<span>aguardando login</span></span>`
  const [name, label] = MCP_CARD_ROTULOS[effectiveStatus(card)] ?? MCP_CARD_ROTULOS.pendente
  return html`<span class="chat-card-state">${icon(name)}<span>${t(label)}</span></span>`
}

const decide = (card: McpToolCard, yes: boolean) => {
  mcpAgentDecidir(card, yes)
  leadOn()
}

const question = (card: McpToolCard, asked: McpPreCallQuestion) => {
  const chosen = chosenOption(asked, card)
  const pick = (option: string) => {
    card.sel = { ...card.sel, [asked.param]: option }
    redraw()
  }
  return html`<h4 class="chat-card-part">${icon('sliders-horizontal')}<span>${t(asked.rotulo)}</span></h4>
    <div class="mcp-question">
      ${asked.opcoes.map(
        option => html`<button aria-pressed=${option === chosen} @click=${() => pick(option)}>${option}</button>`,
      )}
    </div>`
}

const approval = (card: McpToolCard) => html`<footer>
  <button class="btn small go" @click=${() => decide(card, true)}>${icon('check')}<span>Aprovar</span></button>
  ${
    activeThread()?.mcpTrust === 'auto'
      ? nothing
      : html`<button
          class="btn small"
          title="Grava confiança automática nesta thread (revogável)"
          @click=${() => {
            trustThread()
            decide(card, true)
          }}
        >${icon('zap')}<span>Aprovar p/ esta thread</span></button>`
  }
  <button class="btn small quiet" @click=${() => decide(card, false)}>${icon('x')}<span>Recusar</span></button>
</footer>`

/** Browsers open the provider's window only within the click itself. */
const signIn = (card: McpToolCard) =>
  void velmoraMcp.oauth!(card.servidor).then(
    () => decide(card, true),
    ({ message }: Error) => {
      card.erro = message
      redraw()
    },
  )

const login = (card: McpToolCard) => html`<footer>
  <button class="btn small go" @click=${() => signIn(card)}>
    ${icon('log-in')}<span>${t('Entrar em {servidor}', { servidor: card.servidor })}</span>
  </button>
  <button class="btn small quiet" @click=${() => decide(card, false)}>${icon('x')}<span>Seguir sem ela</span></button>
</footer>`

/** The turn ended while the tool ran: whether it did what it was asked is for its own service to say. */
const isUnknown = ({ status, resultado, erro }: McpToolCard) =>
  ['aprovado', 'auto'].includes(status) && resultado === undefined && !erro

const thumbnail = (address: string) => html`<a
  href=${address}
  target="_blank"
  rel="noopener noreferrer"
  title="Abrir imagem"
><img
  src=${address}
  alt="imagem do resultado"
  loading="lazy"
  referrerpolicy="no-referrer"
  @error=${({ currentTarget }: Event) => (currentTarget as Element).parentElement!.remove()}
></a>`

const pictures = (card: McpToolCard) => {
  const found = mcpImagensDe(card.resultado)
  return found.length ? html`<div class="mcp-pictures">${found.map(thumbnail)}</div>` : nothing
}

const SHOWN = 600

const shortened = (text: string) => (text.length > SHOWN ? `${text.slice(0, SHOWN)}…` : text)

const output = (card: McpToolCard) => {
  const { servidor, tool, nomeFn, args = {}, resultado, truncado } = card
  const given = JSON.stringify(args, null, 2)
  if (given === '{}' && !resultado) return nothing
  return html`<details class="mcp-output" ?open=${effectiveStatus(card) === 'pendente'}>
    <summary class="chat-card-part">
      ${icon('terminal')}<span>saída do sistema · </span><span>${servidor || '?'}/${tool || nomeFn}</span>
    </summary>
    ${given === '{}' ? nothing : html`<span>argumentos</span><pre tabindex="0">${given}</pre>`}
    ${
      resultado
        ? html`<span>${truncado ? t('resultado (truncado)') : t('resultado')}</span>
          <pre tabindex="0">${resultado === DISCARDED_RESULT ? t(resultado) : shortened(resultado)}</pre>`
        : nothing
    }
  </details>`
}

export const renderMcpCard = (message: ChatMessage, at: number) => {
  const card = message as McpToolCard
  const { servidor, tool, nomeFn, erro, cofre, perguntas = [], status, resultado } = card
  const step = stepOf(card)
  const shown = effectiveStatus(card)
  const asks = shown === 'pendente'
  // A long result is not read again for every redraw.
  const reads = [status, resultado, asks, state.i18nLang]
  return html`<section class="chat-card mcp-card ${shown}" id=${`mcpCard${at}`} data-message-index=${at}>
    <header>${icon('plug')}<span><strong>MCP</strong> ${servidor || '?'}</span>${stateLine(card)}</header>
    <div class="chat-card-body">
      <div class="chat-card-part mcp-tool">${icon('wrench')}<span>${tool || nomeFn}</span></div>
      ${erro ? html`<p class="chat-card-part mcp-error" role="alert">${icon('triangle-alert')}<span>${erro}</span></p>` : nothing}
      ${
        !step && isUnknown(card)
          ? html`<p class="chat-card-part mcp-note">${icon('info')}<span>${t(
              'Interrompida antes da resposta. Veja em {servidor} se a ação foi feita.',
              { servidor },
            )}</span></p>`
          : nothing
      }
      ${
        asks && cofre
          ? html`<p class="chat-card-part mcp-note">${icon('shield-half')}<span>${t(
              'Esta thread é privada (Modo Cofre), mas o servidor {servidor} recebe os argumentos desta chamada.',
              { servidor },
            )}</span></p>`
          : nothing
      }
      ${asks ? perguntas.map(asked => question(card, asked)) : nothing} ${guard(reads, () => pictures(card))}
    </div>
    ${asks ? approval(card) : step === 'signs-in' ? login(card) : nothing} ${guard(reads, () => output(card))}
  </section>`
}
