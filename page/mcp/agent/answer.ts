import { cutFailure, ownWords, type RequestError } from '../../chat/errors'
import type { ApiMessage } from '../../chat/history'
import type { Turn } from '../../chat/turn'
import { failure, fmtNumber, t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import { cutShort } from '../../threads/message'
import { insertBefore } from '../../threads/places'
import { storeMessages } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import { velmoraMcp } from '../servers/bridge'
import { AGENT_MAX_ITER, type Count, mcpAgentTurn } from './loop'
import { keepPictures } from './pictures'
import { leftOut, mcpAgentDisponivel } from './tools'

/** The agent's progress with each answer that is being written, by the message's `mid`. */
const counts = new Map<string, Count>()

export const isAtWork = ({ mid }: ChatMessage) => counts.has(mid)

/** Shows in the place of an answer until that is there. */
export const progress = ({ mid }: ChatMessage) => {
  const { iter, tools, chars, tokens } = counts.get(mid)!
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
    return ownWords(error) ?? failure('Erro no modo agente: {erro}', { erro: error.words ?? error.message })
  thread.mcpAgentOn = false
  coopToast(t('O modelo escolhido não suporta ferramentas — modo agente desligado nesta thread.'))
  return failure(
    'O modelo escolhido não suporta chamada de ferramentas. O agente MCP foi desligado nesta thread — envie a mensagem de novo no modo normal.',
  )
}

const work = async (turn: Turn, history: ApiMessage[], message: ChatMessage): Promise<Partial<ChatMessage>> => {
  const { thread, signal } = turn
  try {
    const { text, cut } = await mcpAgentTurn(history, {
      turn,
      show(card) {
        insertBefore(thread, card, message)
        void storeMessages(thread, [card])
        redraw()
      },
      tell(count) {
        counts.set(message.mid, count)
        redraw()
      },
      store: card => void storeMessages(thread, [card]),
      keep: keepPictures,
    })
    const content = text.trim() ? text : t('(O agente não retornou texto.)')
    return { content, ...(cut && cutShort(cutFailure(cut))) }
  } catch (error) {
    throw signal.aborted
      ? failure('Agente interrompido. Os cartões já aprovados ficaram no histórico.')
      : failureOf(error as RequestError, thread)
  } finally {
    counts.delete(message.mid)
  }
}

/** How long an answer waits for servers that are still being asked, in ms. */
const PATIENCE = 5000
/** How long an answer waits, in ms, if no server was online the last time: one that is back responds quickly. */
const MOMENT = 1500

/** Waits for servers that haven't listed their tools yet, as after the start. Resolves to the names of those that are late. */
const awaitTools = async (signal: AbortSignal) => {
  const begun = Date.now()
  const gone = state.mcpServers.flatMap(({ status, nome }) => (status === 'erro' ? nome : []))
  let asksAgain = gone.length > 0
  if (asksAgain) {
    void velmoraMcp.list().finally(() => {
      asksAgain = false
    })
  }
  const late = () =>
    state.mcpServers.flatMap(({ status, nome }) => (status === 'conectando' && !gone.includes(nome) ? nome : []))
  const mayCome = () => {
    const waited = Date.now() - begun
    // A model with only some of the tools wouldn't know that there are more.
    if (!state.mcpIsListed || late().length) return waited < PATIENCE
    return asksAgain && !mcpAgentDisponivel() && waited < MOMENT
  }
  while (mayCome() && !signal.aborted) await new Promise(done => setTimeout(done, 100))
  return late()
}

/** The last notice about tools that the model doesn't get, to show it only once. */
let told = ''

/** Returns the work that answers a turn with tools, or undefined if Auto MCP is off in the thread or has no tools. */
export const workFor = async ({ thread, signal }: Turn) => {
  if (!thread.mcpAgentOn) return
  const late = await awaitTools(signal)
  if (signal.aborted) return
  if (!mcpAgentDisponivel()) {
    return coopToast(t('Auto MCP: nenhuma ferramenta online — respondendo no modo normal.'))
  }
  const missing = late.length
    ? t('Ainda sem resposta de {lista}: a IA responde sem as ferramentas de lá.', { lista: late.join(', ') })
    : leftOut()
  if (missing && missing !== told) coopToast(missing, () => {})
  told = missing
  return work
}
