import { announce } from '../kernel/announce'
import './suggestions.css'
import { inSight } from '../../common/text'
import { callLocalLLM } from '../chat/client'
import type { RequestError } from '../chat/errors'
import type { Prompt } from '../chat/prompt'
import { aiLangSuffix } from '../chat/reply-language'
import { fixRequest } from '../chat/request'
import { sendWords } from '../chat/send'
import { followEnd, standStill } from '../chat/shown'
import { showStatus } from '../chat/status'
import { heardIn, transcript } from '../chat/transcript'
import { tell } from '../kernel/dialog'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { isHeard } from '../threads/kind'
import { activeThread, type Thread } from '../threads/thread'
import { endOf } from './aside'
import { type Option, parseInsightJSON } from './options'

/** The panel of suggestions below a conversation. */
interface Panel {
  options?: Option[]
  /** Shown if there are no options: what the model said, or what went wrong. */
  text?: string
  close(): void
}

const own = ownState('insights', () => ({
  insightPanel: null as Panel | null,
  /** The thread that gets new suggestions after an answer, because the person has chosen one before. */
  insightModeActive: null as Thread | null,
}))

const closePanel = () => {
  own.insightPanel?.close()
  own.insightPanel = null
}

const stopInsights = () => {
  own.insightModeActive = null
  closePanel()
}

/** The text of the chosen suggestion, until it is sent. */
let chosen: string | null = null

const choose = async ({ titulo, descricao, prompt }: Option) => {
  const thread = activeThread()
  if (!thread) return
  chosen = prompt || descricao || titulo
  await sendWords(thread, chosen)
  // Once it was sent, new suggestions follow, even if the answer failed.
  if (chosen === null) goOnWithInsights(thread)
}

/** Closes the suggestions when a prompt is sent. New ones only follow if the prompt was one of them. */
export const followInsight = ({ thread, text }: Prompt) => {
  closePanel()
  own.insightModeActive = text === chosen ? thread : null
  chosen = null
}

const close = () => iconButton('x', t('Fechar'), stopInsights)

const view = ({ options, text }: Panel) => {
  if (options) {
    return html`<header><h3>Escolha um caminho para continuar</h3>${close()}</header>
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
    return html`<header><h3>Analisando esta conversa...</h3>${close()}</header>
      <div class="typing-dots"><i class="typing-dot"></i><i class="typing-dot"></i><i class="typing-dot"></i></div>`
  }
  return html`<header><h3>Insight</h3>${close()}</header>
    <p>${text}</p>
    <button class="btn small" @click=${generateHere}>Tentar novamente</button>`
}

const question = (thread: Thread) =>
  `Sugira 5 formas concretas e distintas de eu continuar a conversa abaixo, específicas para o assunto dela, nunca genéricas.\nResponda SOMENTE com uma lista JSON válida, sem Markdown e sem nenhum texto antes ou depois, nesta forma:\n[{"titulo": "título curto, de 3 a 6 palavras", "descricao": "o que esse caminho faria, em uma frase", "prompt": "a mensagem exata que eu enviaria para segui-lo"}]\n\nConversa:\n${transcript(
    heardIn(thread).slice(-12),
    1200,
  )}${aiLangSuffix()}`

/**
 * Shows suggestions for going on with a thread. `move` tells the message list whether to scroll to them. A rate limit is only
 * reported if the person `asked` for suggestions.
 */
const offer = async (thread: Thread, move: (thread: Thread) => void, asked: boolean) => {
  if (state.answering) return
  if (!heardIn(thread).some(({ role }) => role === 'user')) {
    return tell(t('Converse um pouco na thread antes de pedir insights — preciso de contexto para sugerir caminhos.'))
  }
  closePanel()
  const panel: Panel = {
    close: showStatus({
      thread,
      view: () => html`<section class="insight" id="insightPanel">${view(panel)}</section>`,
    }),
  }
  own.insightPanel = panel
  move(thread)
  try {
    const request = fixRequest(thread)
    const answer = await callLocalLLM([{ role: 'user', content: question(thread) }], request, endOf(request))
    const options = parseInsightJSON(answer).slice(0, 5)
    // If others will read the message, show it in full first: something they wrote may have made the model suggest it.
    if (isHeard(thread)) for (const option of options) option.descricao = inSight(option.prompt || option.descricao)
    if (options.length) panel.options = options
    else panel.text = answer.slice(0, 800) || t('A IA não respondeu nada.')
  } catch (error) {
    if (!asked && (error as RequestError).status === 429) return panel.close()
    panel.text = t('Erro: {msg}', { msg: (error as Error).message })
  }
  if (own.insightPanel !== panel) return
  announce(panel.text ?? t('Escolha um caminho para continuar'))
  move(thread)
  redraw()
}

export const generateInsights = (thread: Thread) => offer(thread, followEnd, true)

const generateHere = () => {
  const thread = activeThread()
  if (thread) void generateInsights(thread)
}

let goingOn: ReturnType<typeof setTimeout> | undefined

/** After an answer to one of the suggestions, shows new ones, without scrolling away from what the person reads. */
export const goOnWithInsights = (thread: Thread) => {
  if (own.insightModeActive !== thread) return
  clearTimeout(goingOn)
  goingOn = setTimeout(() => {
    if (own.insightModeActive === thread && activeThread() === thread) void offer(thread, standStill, false)
  }, 400)
}

export const insightButton = () => html`<button
  class="chip insight-btn"
  title="Sugestões de caminhos para continuar"
  ?disabled=${!!state.answering}
  @click=${generateHere}
>${icon('compass')}<span>Insight</span></button>`
