import './conversation.css'
import { ref } from 'lit-html/directives/ref.js'
import { newList } from '../chat/list'
import { catchUp, showIn } from '../chat/live'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, nothing } from '../kernel/markup'
import { permissionCard, questionCard } from './cards'
import { fillCodePrompt } from './composer'
import { saidBy } from './engine'
import { saidIn } from './error'
import { workingIndicator } from './indicator'
import type { CodeMessage, Prompt, Speech, ToolLine } from './message'
import { type CodeProjectState, isBusy } from './project'

const STATES = { rodando: 'loader-circle', feito: 'check', falhou: 'triangle-alert' } as const

const toolLine = ({ estado, acao, alvo, codigo, erro }: ToolLine) => {
  const why = codigo ? t('saiu com código {codigo}', { codigo }) : erro ? saidBy(erro) : ''
  return html`<div class="minor row step ${estado}">
    ${icon(STATES[estado], estado === 'rodando' ? 'ic-spin' : '')}<b>${t(acao)}</b>${alvo ? html`<code class="cut">${alvo}</code>` : nothing}
    ${why ? html`<span class="why cut" title=${why}>${why}</span>` : nothing}
  </div>`
}

/** Thoughts that the person has opened or closed. The others are open while they are being written. */
const toggled = new WeakMap<Speech, boolean>()

const thought = (speech: Speech) => html`<details
  class="thought"
  ?open=${toggled.get(speech) ?? speech.isStreaming}
  @toggle=${catchUp}
>
  <summary
    class="folds"
    @click=${({ currentTarget }: Event) => toggled.set(speech, !(currentTarget as Element).parentElement!.hasAttribute('open'))}
  >
    ${icon('brain')}<span>${speech.isStreaming ? html`<span>Pensando…</span>` : html`<span>Raciocínio</span>`}</span>${icon('chevron-right')}
  </summary>
  <div class="thought-text" ${ref(host => showIn(host, 'plain', speech))}></div>
</details>`

const codeMsgHtml = (project: CodeProjectState, message: CodeMessage) => {
  switch (message.tipo) {
    case 'pedido':
      return html`<div class="asked" role="article" aria-label="Você" dir="auto">${longText(message.texto)}</div>`
    case 'fala':
      return html`<div class="said prose" role="article" aria-label="Agente" ${ref(host => showIn(host, 'content', message))}></div>`
    case 'pensamento':
      return thought(message)
    case 'ferramenta':
      return toolLine(message)
    case 'permissao':
      return permissionCard(project, message)
    case 'pergunta':
      return questionCard(project, message)
    case 'aviso':
      return html`<p class="note">${icon('rotate-cw')}<span>${saidIn(message)}</span></p>`
    case 'erro':
      return html`<div class="trouble">${icon('circle-alert')}<span>${saidIn(message)}</span></div>`
  }
}

/** A message is drawn again when one of these values changes. A text that is still growing is updated by `showIn` instead. */
const traits = (message: CodeMessage) =>
  'isStreaming' in message ? [message.isStreaming, !message.isStreaming && message.content] : Object.values(message)

const queued = ({ shown }: Prompt) =>
  html`<div class="line"><div class="asked queued" dir="auto"><span>[na fila]</span> ${longText(shown)}</div></div>`

export const codeMessages = (project: CodeProjectState) => {
  project.lista ??= newList<CodeMessage>({
    fillPrompt: fillCodePrompt(project),
    messages: () => project.mensagens,
    row: message => codeMsgHtml(project, message),
    from: traits,
    height: ({ tipo }) => (tipo === 'ferramenta' ? 26 : 80),
    together: 24,
    below: () => [project.fila.map(queued), isBusy(project) ? workingIndicator(project) : nothing],
  })
  return project.lista.view()
}
