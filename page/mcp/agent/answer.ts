import { cutFailure, lastingFailure, type RequestError } from '../../chat/errors'
import type { ApiMessage } from '../../chat/history'
import type { Turn } from '../../chat/turn'
import { fmtNumber, t, translatedError } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import type { ChatMessage } from '../../threads/message'
import { incompleteFields } from '../../threads/message'
import { insertBefore } from '../../threads/message-indexes'
import { storeMessages } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { velmoraMcp } from '../servers/bridge'
import { AGENT_MAX_ITER, mcpAgentTurn, type TurnProgress } from './loop'
import { storePictures } from './pictures'
import { mcpAgentDisponivel, omittedToolsText } from './tools'

/** The agent's progress with each answer that is being written, by the message's `mid`. */
const progressByMessage = new Map<string, TurnProgress>()

export const isAtWork = ({ mid }: ChatMessage) => progressByMessage.has(mid)

/** Shown in place of an answer until the answer is there. */
export const progressView = ({ mid }: ChatMessage) => {
  const { iter, tools, chars, tokens } = progressByMessage.get(mid)!
  const values = { iter, most: AGENT_MAX_ITER, tools, chars: fmtNumber(chars), tokens: fmtNumber(tokens) }
  const text =
    tools === 1
      ? 'Agente — iteração {iter}/{most} • {tools} chamada de ferramenta • {chars} caracteres de resultado • {tokens} tokens'
      : 'Agente — iteração {iter}/{most} • {tools} chamadas de ferramenta • {chars} caracteres de resultado • {tokens} tokens'
  return html`<p class="minor agent-count">${t(text, values)}</p>`
}

/** The error to show for an answer that failed. If the model can't use tools, Auto MCP is also switched off in the thread. */
const failureOf = (error: RequestError, thread: Thread): Error => {
  if (error.code !== 'AGENT_SEM_SUPORTE_TOOLS')
    return (
      lastingFailure(error) ?? translatedError('Erro no modo agente: {erro}', { erro: error.words ?? error.message })
    )
  thread.mcpAgentOn = false
  coopToast(t('O modelo escolhido não suporta ferramentas — modo agente desligado nesta thread.'))
  return translatedError(
    'O modelo escolhido não suporta chamada de ferramentas. O agente MCP foi desligado nesta thread — envie a mensagem de novo no modo normal.',
  )
}

const answerWithTools = async (
  turn: Turn,
  history: ApiMessage[],
  message: ChatMessage,
): Promise<Partial<ChatMessage>> => {
  const { thread, signal } = turn
  try {
    const { text, cut } = await mcpAgentTurn(history, {
      turn,
      show(card) {
        insertBefore(thread, card, message)
        void storeMessages(thread, [card])
        redraw()
      },
      reportProgress(count) {
        progressByMessage.set(message.mid, count)
        redraw()
      },
      storeCard: card => void storeMessages(thread, [card]),
      savePictures: storePictures,
    })
    const content = text.trim() ? text : t('(O agente não retornou texto.)')
    return { content, ...(cut && incompleteFields(cutFailure(cut))) }
  } catch (error) {
    throw signal.aborted
      ? translatedError('Agente interrompido. Os cartões já aprovados ficaram no histórico.')
      : failureOf(error as RequestError, thread)
  } finally {
    progressByMessage.delete(message.mid)
  }
}

/** How long an answer waits for servers that are still being asked, in ms. */
const TOOLS_WAIT_MS = 5000
/** How long an answer waits for servers that had failed, in ms, if no others have tools: one that is back responds quickly. */
const OFFLINE_TOOLS_WAIT_MS = 1500

/**
 * Waits for servers that haven't listed their tools yet, as after the start, and resolves to the names of those that are late.
 * Servers that had failed are tried again meanwhile.
 */
const awaitTools = async (signal: AbortSignal) => {
  const startedAt = Date.now()
  const failedServers = state.mcpServers.flatMap(({ status, nome }) => (status === 'erro' ? nome : []))
  let isRetrying = failedServers.length > 0
  if (isRetrying) {
    void velmoraMcp.list().finally(() => {
      isRetrying = false
    })
  }
  const lateServers = () =>
    state.mcpServers.flatMap(({ status, nome }) =>
      status === 'conectando' && !failedServers.includes(nome) ? nome : [],
    )
  const shouldWait = () => {
    const waited = Date.now() - startedAt
    // A model with only some of the tools wouldn't know that there are more.
    if (!state.mcpIsListed || lateServers().length) return waited < TOOLS_WAIT_MS
    return isRetrying && !mcpAgentDisponivel() && waited < OFFLINE_TOOLS_WAIT_MS
  }
  while (shouldWait() && !signal.aborted) await new Promise(done => setTimeout(done, 100))
  return lateServers()
}

/** The last notice about tools that the model doesn't get, to show it only once. */
let lastNotice = ''

/** Resolves to the function that answers a turn with tools, or to undefined if Auto MCP is off in the thread or has no tools. */
export const agentFor = async ({ thread, signal }: Turn) => {
  if (!thread.mcpAgentOn) return
  const late = await awaitTools(signal)
  if (signal.aborted) return
  if (!mcpAgentDisponivel()) {
    return coopToast(t('Auto MCP: nenhuma ferramenta online — respondendo no modo normal.'))
  }
  const missing = late.length
    ? t('Ainda sem resposta de {lista}: a IA responde sem as ferramentas de lá.', { lista: late.join(', ') })
    : omittedToolsText()
  if (missing && missing !== lastNotice) coopToast(missing, () => {})
  lastNotice = missing
  return answerWithTools
}
