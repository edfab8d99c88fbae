import './conversation.css'
import { ref } from 'lit-html/directives/ref.js'
import { drawPendingText, showText } from '../chat/growing-text'
import { newList } from '../chat/list'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { longText } from '../kernel/long-text'
import { html, nothing } from '../kernel/markup'
import { permissionCard, questionCard } from './cards'
import { addToPrompt } from './composer'
import { errorText } from './engine'
import { noticeText } from './error'
import { workingIndicator } from './indicator'
import type { CodeMessage, Prompt, Speech, ToolLine } from './message'
import { type CodeProjectState, isBusy } from './project'

const STATE_ICONS = { rodando: 'loader-circle', feito: 'check', falhou: 'triangle-alert' } as const

const toolLine = ({ estado, acao, alvo, codigo, erro }: ToolLine) => {
  const problem = codigo ? t('saiu com código {codigo}', { codigo }) : erro ? errorText(erro) : ''
  return html`<div class="minor row step ${estado}">
    ${icon(STATE_ICONS[estado], estado === 'rodando' ? 'ic-spin' : '')}<b>${t(acao)}</b>${alvo ? html`<code class="cut">${alvo}</code>` : nothing}
    ${problem ? html`<span class="why cut" title=${problem}>${problem}</span>` : nothing}
  </div>`
}

/** Thoughts that the person has opened or closed. The others are open while they are being written. */
const toggled = new WeakMap<Speech, boolean>()

const thought = (speech: Speech) => html`<details
  class="thought"
  ?open=${toggled.get(speech) ?? speech.isStreaming}
  @toggle=${drawPendingText}
>
  <summary
    class="folds"
    @click=${({ currentTarget }: Event) => toggled.set(speech, !(currentTarget as Element).parentElement!.hasAttribute('open'))}
  >
    ${icon('brain')}<span>${speech.isStreaming ? html`<span>Pensando…</span>` : html`<span>Raciocínio</span>`}</span>${icon('chevron-right')}
  </summary>
  <div class="thought-text" ${ref(host => showText(host, 'plain', speech))}></div>
</details>`

const codeMsgHtml = (project: CodeProjectState, message: CodeMessage) => {
  switch (message.tipo) {
    case 'pedido':
      return html`<div class="asked" role="article" aria-label="Você" dir="auto">${longText(message.texto)}</div>`
    case 'fala':
      return html`<div class="said prose" role="article" aria-label="Agente" ${ref(host => showText(host, 'content', message))}></div>`
    case 'pensamento':
      return thought(message)
    case 'ferramenta':
      return toolLine(message)
    case 'permissao':
      return permissionCard(project, message)
    case 'pergunta':
      return questionCard(project, message)
    case 'aviso':
      return html`<p class="note">${icon('rotate-cw')}<span>${noticeText(message)}</span></p>`
    case 'erro':
      return html`<div class="trouble">${icon('circle-alert')}<span>${noticeText(message)}</span></div>`
  }
}

/** A message is drawn again when one of these values changes. A text that is still growing is updated by `showText` instead. */
const dependenciesOf = (message: CodeMessage) =>
  'isStreaming' in message ? [message.isStreaming, !message.isStreaming && message.content] : Object.values(message)

const queued = ({ shown }: Prompt) =>
  html`<div class="line"><div class="asked queued" dir="auto"><span>[na fila]</span> ${longText(shown)}</div></div>`

export const codeMessages = (project: CodeProjectState) => {
  project.lista ??= newList<CodeMessage>({
    fillPrompt: addToPrompt(project),
    messages: () => project.mensagens,
    row: message => codeMsgHtml(project, message),
    dependencies: dependenciesOf,
    height: ({ tipo }) => (tipo === 'ferramenta' ? 26 : 80),
    stretchLength: 24,
    below: () => [project.fila.map(queued), isBusy(project) ? workingIndicator(project) : nothing],
  })
  return project.lista.view()
}
