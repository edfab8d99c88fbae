import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { keepDraft } from '../threads/drafts'
import { exigirEscolhaDeTipo, needsKind } from '../threads/kind'
import { addLog } from '../threads/log'
import { newMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import { activeThread, dateText, type Thread } from '../threads/thread'
import { followEnd } from './list-scroll'
import { type Asking, abortAIStream, requestAIResponse } from './reply'

/** A prompt that stands in its thread and waits for what it asks for. */
export interface Sent extends Asking {
  thread: Thread
  text: string
}

/** A way that a prompt can take. The first one that takes it gets it. */
export interface Route {
  takes(sent: Sent): boolean
  /** Runs to the end of what was asked for, and tells its failures in the thread. */
  run(sent: Sent): Promise<unknown>
}

const routes: Route[] = [
  {
    takes: ({ thread, text }) =>
      thread.mode !== 'imagem' && services.structure?.parseEstruturaCommand(text) === 'template',
    run: sent => requestAIResponse(sent.thread, { ...sent, directive: services.structure?.TEMPLATE_DIRECTIVE }),
  },
  { takes: () => true, run: sent => requestAIResponse(sent.thread, sent) },
]

/** Puts a feature's way before the others. */
export const addRoute = (route: Route) => routes.unshift(route)

const clearPrompt = (thread: Thread) => {
  state.promptText = ''
  keepDraft(thread.id, '')
  redraw()
}

/** What the list of prompts shows of one. */
const inShort = (text: string) => {
  const words = text.split(' ')
  return words.length > 10 ? `${words.slice(0, 10).join(' ')}...` : text
}

/**
 * Sends what stands in the prompt box; while a reply runs, stops that. Whatever refuses to send leaves the text where
 * it is. Nothing reaches a model, not even to rename the thread, before the thread's kind is known.
 */
export const sendMessage = async ({ insight = false } = {}) => {
  const { coop, mcp, tasks, naming } = services
  if (coop?.coopGuestBloqueiaPrompt()) return
  if (state.isAiTyping) {
    mcp?.mcpAgentParar()
    return abortAIStream()
  }
  const thread = activeThread()
  const text = state.promptText.trim()
  if (!thread || !text || state.isCheckingChannel) return
  if (needsKind(thread)) return exigirEscolhaDeTipo()
  if (tasks && /^\/task(\s|$)/i.test(text)) {
    clearPrompt(thread)
    return void tasks.handleTaskCommand(text)
  }
  if (naming?.isThreadMetaRequest(text)) {
    clearPrompt(thread)
    return void naming.handleThreadMetaUpdate(thread, text)
  }

  const message = newMessage({ role: 'user', content: text, ts: Date.now() })
  if (coop?.coopIsActive(thread)) {
    coop.coopPublishTyping('')
    if (!coop.coopCanRequest()) {
      return coopToast(t('Aguarde: outro participante está com a vez. Você pode enviar uma sugestão.'))
    }
    coop.coopClaimTurn()
    coop.coopTagOutgoing(message)
  }
  const time = dateText()
  thread.activities.push({ summary: inShort(text), timestamp: time, messageIndex: thread.messages.length })
  addLog(thread, 'prompt', 'Prompt enviado')
  thread.messages.push(message)
  // Whoever sends something wants to see it, wherever they were reading.
  followEnd()
  thread.updatedAt = time
  void saveThread(thread)
  clearPrompt(thread)
  void naming?.maybeUpdateThreadDescription(thread)

  const sent: Sent = { thread, text, insight, requester: message.coopAuthor }
  await routes.find(route => route.takes(sent))!.run(sent)
}
