import { announce } from '../kernel/announce'
import './suggestions.css'
import { revealAll } from '../../common/text'
import { callLocalLLM } from '../chat/client'
import type { RequestError } from '../chat/errors'
import { followEnd, holdScroll } from '../chat/message-lists'
import type { Prompt } from '../chat/prompt'
import { aiLangSuffix } from '../chat/reply-language'
import { requestFor } from '../chat/request'
import { sendButtonText } from '../chat/send'
import { showStatus } from '../chat/status'
import { conversationForModel, transcript } from '../chat/transcript'
import { showAlert } from '../kernel/dialog'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { hasOtherReaders } from '../threads/kind'
import { activeThread, type Thread } from '../threads/thread'
import { parseInsightJSON, type Suggestion } from './insight-json'
import { sideJobSignal } from './side-jobs'
import { revertStaleSummary } from './summary'

/** The panel of suggestions below a conversation. */
interface Panel {
  options?: Suggestion[]
  /** Shown if there are no options: what the model said, or what went wrong. */
  text?: string
  close(): void
}

const moduleState = ownState('insights', () => ({
  insightPanel: null as Panel | null,
  /** The thread that gets new suggestions after an answer, because the person has chosen one before. */
  insightModeActive: null as Thread | null,
}))

const closePanel = () => {
  moduleState.insightPanel?.close()
  moduleState.insightPanel = null
}

const stopInsights = () => {
  moduleState.insightModeActive = null
  closePanel()
}

/** The text of the chosen suggestion, until it is sent. */
let chosen: string | null = null

const choose = async ({ titulo, descricao, prompt }: Suggestion) => {
  const thread = activeThread()
  if (!thread) return
  chosen = prompt || descricao || titulo
  await sendButtonText(thread, chosen)
  // Once it was sent, new suggestions follow, even if the answer failed.
  if (chosen === null) showNextInsights(thread)
}

/** Closes the suggestions when a prompt is sent. New ones only follow if the prompt was one of them. */
export const updateInsightMode = ({ thread, text }: Prompt) => {
  closePanel()
  moduleState.insightModeActive = text === chosen ? thread : null
  chosen = null
}

const closeButton = () => iconButton('x', t('Fechar'), stopInsights)

const view = ({ options, text }: Panel) => {
  if (options) {
    return html`<header><h3>Escolha um caminho para continuar</h3>${closeButton()}</header>
      <ol>
        ${options.map(
          (option, at) => html`<li>
            <button class="soft way" @click=${() => choose(option)}>
              <strong>${option.titulo || t('Caminho {n}', { n: at + 1 })}</strong><span class="minor">${option.descricao}</span>
            </button>
          </li>`,
        )}
      </ol>
      <button class="btn quiet small" @click=${stopInsights}>Está bom, parar Insights</button>`
  }
  if (text === undefined) {
    return html`<header><h3>Analisando esta conversa...</h3>${closeButton()}</header>
      <div class="typing-dots"><i class="typing-dot"></i><i class="typing-dot"></i><i class="typing-dot"></i></div>`
  }
  return html`<header><h3>Insight</h3>${closeButton()}</header>
    <p>${text}</p>
    <button class="btn small" @click=${generateHere}>Tentar novamente</button>`
}

const question = (thread: Thread) =>
  `Sugira 5 formas concretas e distintas de eu continuar a conversa abaixo, específicas para o assunto dela, nunca genéricas.\nResponda SOMENTE com uma lista JSON válida, sem Markdown e sem nenhum texto antes ou depois, nesta forma:\n[{"titulo": "título curto, de 3 a 6 palavras", "descricao": "o que esse caminho faria, em uma frase", "prompt": "a mensagem exata que eu enviaria para segui-lo"}]\n\nConversa:\n${transcript(
    conversationForModel(thread).slice(-12),
    1200,
  )}${aiLangSuffix()}`

/**
 * Shows suggestions for going on with a thread. `scroll` tells the message list whether to scroll to them. If the person hasn't
 * asked for them (`isAsked`), a rate limit isn't reported.
 */
const showInsights = async (thread: Thread, scroll: (thread: Thread) => void, isAsked: boolean) => {
  if (state.answering) return
  if (!conversationForModel(thread).some(({ role }) => role === 'user')) {
    return showAlert(
      t('Converse um pouco na thread antes de pedir insights — preciso de contexto para sugerir caminhos.'),
    )
  }
  closePanel()
  const panel: Panel = {
    close: showStatus({
      thread,
      view: () => html`<section class="insight" id="insightPanel">${view(panel)}</section>`,
    }),
  }
  moduleState.insightPanel = panel
  scroll(thread)
  try {
    const request = requestFor(thread)
    revertStaleSummary(thread)
    const answer = await callLocalLLM([{ role: 'user', content: question(thread) }], request, sideJobSignal(request))
    const options = parseInsightJSON(answer).slice(0, 5)
    // If others will read the message, show it in full first: something they wrote may have made the model suggest it.
    if (hasOtherReaders(thread))
      for (const option of options) option.descricao = revealAll(option.prompt || option.descricao)
    if (options.length) panel.options = options
    else panel.text = answer.slice(0, 800) || t('A IA não respondeu nada.')
  } catch (error) {
    if (!isAsked && (error as RequestError).status === 429) return panel.close()
    panel.text = t('Erro: {msg}', { msg: (error as Error).message })
  }
  if (moduleState.insightPanel !== panel) return
  announce(panel.text ?? t('Escolha um caminho para continuar'))
  scroll(thread)
  redraw()
}

export const generateInsights = (thread: Thread) => showInsights(thread, followEnd, true)

const generateHere = () => {
  const thread = activeThread()
  if (thread) void generateInsights(thread)
}

let insightTimer: ReturnType<typeof setTimeout> | undefined

/** After an answer to one of the suggestions, shows new ones, without scrolling away from what the person reads. */
export const showNextInsights = (thread: Thread) => {
  if (moduleState.insightModeActive !== thread) return
  clearTimeout(insightTimer)
  insightTimer = setTimeout(() => {
    if (moduleState.insightModeActive === thread && activeThread() === thread)
      void showInsights(thread, holdScroll, false)
  }, 400)
}

export const insightButton = () => html`<button
  class="chip insight-btn"
  title="Sugestões de caminhos para continuar"
  ?disabled=${!!state.answering}
  @click=${generateHere}
>${icon('compass')}<span>Insight</span></button>`
