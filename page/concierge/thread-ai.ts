import { delay } from '../../common/delay'
import { beginning } from '../../common/text'
import { requestFor } from '../chat/request'
import { sendByRoute, sendPrompt } from '../chat/send'
import { messageText } from '../chat/transcript'
import { abortAIStream, type Outcome, tellBusy } from '../chat/turn'
import { withoutMarkers } from '../content/markers'
import { t, translatedError } from '../kernel/language'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { isAwaitingDecision } from '../mcp/agent/calls'
import { cloudOnlyText, pictureAddress } from '../pictures/card'
import { intentIn } from '../tasks/draft'
import { taskUnderReview } from '../tasks/flow'
import { hasOtherReaders } from '../threads/kind'
import { activeThread, type Thread } from '../threads/thread'
import { type ActionContext, ActionError, ensureKind, inThread, openThread, showConversation } from './action'
import { isByPerson } from './own-words'

/* Actions that use a thread's own AI. Only one thread is answered at a time, and the concierge interrupts no answer. */

/** In ms: how long an action waits for its turn, and then for the answer. */
const TURN_TIMEOUT_MS = 60_000
const REPLY_TIMEOUT_MS = 230_000

/** Waits until `condition` returns something true, or the time is up. Throws if `signal` is aborted. */
const waitUntil = async (condition: () => unknown, timeoutMs: number, signal: AbortSignal) => {
  const end = Date.now() + timeoutMs
  while (!condition() && Date.now() < end && !signal.aborted) await delay(400)
  signal.throwIfAborted()
}

/**
 * Waits until no thread is being answered. Throws `askingText` if a tool call waits for the person, or `busyText` if the answer
 * takes too long. Also throws if the thread has got tools or people meanwhile: the person didn't agree to reach those.
 */
const waitForTurn = async (thread: Thread, { stopSignal }: ActionContext, askingText: string, busyText: string) => {
  const hadReaders = hasOtherReaders(thread)
  await waitUntil(() => !state.answering || isAwaitingDecision(), TURN_TIMEOUT_MS, stopSignal)
  if (!hadReaders && hasOtherReaders(thread)) {
    throw translatedError(
      'Não enviei: enquanto eu esperava, a thread ganhou ferramentas ou outras pessoas. Peça de novo.',
    )
  }
  if (!state.answering) return
  // A card or an answer in another thread can't be seen from here, so a notice leads there.
  if (state.answering !== activeThread()) tellBusy()
  throw translatedError(isAwaitingDecision() ? askingText : busyText)
}

/** The outcome of a sent prompt; undefined if the answer takes too long, or a tool call in it waits for the person. */
const outcomeOf = async (sending: Promise<Outcome>, signal: AbortSignal) => {
  let outcome: Outcome | undefined
  void sending
    .catch((error: Error) => ({ reason: error.message }))
    .then(result => {
      outcome = result
    })
  await waitUntil(() => outcome || isAwaitingDecision(), REPLY_TIMEOUT_MS, signal)
  return outcome
}

/** A new task ends the review of the one before, which would then be lost. Only the person may do that. */
const protectTaskUnderReview = (texto: string) => {
  const task = intentIn(texto) === null ? null : taskUnderReview()
  if (!task) return
  if (task.thread !== activeThread()) {
    const text = t('Na thread "{titulo}", uma task espera pela sua revisão. Clique aqui para abrir.', {
      titulo: task.thread.title,
    })
    coopToast(text, () => openThread(task.thread))
  }
  throw translatedError(
    'Não preparei a task: outra ainda espera pela sua revisão no cartão da thread. Crie ou cancele essa antes e peça de novo.',
  )
}

export const enviarPrompt = inThread(async (thread, [texto], context) => {
  ensureKind(thread)
  showConversation(thread)
  await waitForTurn(
    thread,
    context,
    'Não enviei: o Auto MCP está aguardando sua aprovação em um cartão na thread. Aprove ou recuse o cartão e peça de novo.',
    'Não enviei: a IA da thread não liberou o turno. Aguarde terminar e peça de novo.',
  )
  protectTaskUnderReview(texto)
  // Text by others may have asked for this prompt, which may then reach the thread's model, but no web search.
  const isUnsearched = context.afterOthers && requestFor(thread).search && !isByPerson(texto, context.talk)
  const outcome = await outcomeOf(sendPrompt(thread, texto, [], isUnsearched), context.signal)
  // The answer broke off. One that the person has stopped counts as complete, or the model would ask for it again.
  const isIncomplete = !!outcome?.reply?.failure
  const remarks = [
    isUnsearched && t('Sem busca na web'),
    isIncomplete && t('A resposta ficou incompleta. O motivo está na thread.'),
  ]
  const nota = remarks.filter(Boolean).join(' · ')
  if (!outcome && isAwaitingDecision()) {
    return {
      resultado: t(
        'Prompt enviado. O Auto MCP propôs uma chamada de ferramenta e está aguardando sua aprovação no cartão da thread.',
      ),
    }
  }
  const isPrivate = thread.kind === 'cofre'
  if (outcome?.reason !== undefined) {
    // Nothing leaves a Vault thread, not even an error.
    if (isPrivate) throw translatedError('A IA da thread não respondeu. O motivo está na thread.')
    // An API's error may repeat text by others, so the model gets it as data.
    throw new ActionError('', outcome.reason)
  }
  const dados = !isPrivate && outcome?.reply && beginning(withoutMarkers(messageText(outcome.reply)).trim(), 1200)
  if (outcome?.reply.task?.step === 'review') {
    const text = 'Task preparada, mas ainda não criada: ela espera a sua revisão no cartão da thread.'
    return { resultado: t(text), dados: dados || undefined }
  }
  return dados
    ? { resultado: t('A IA da thread respondeu'), dados, nota, isIncomplete }
    : { resultado: t('Prompt enviado ao chat.'), nota, isIncomplete }
})

export const gerarImagem = inThread(async (thread, [texto], context) => {
  if (thread.kind === 'cofre') {
    throw new ActionError(cloudOnlyText())
  }
  ensureKind(thread)
  showConversation(thread)
  await waitForTurn(
    thread,
    context,
    'Não gerei a imagem: o Auto MCP está aguardando sua aprovação em um cartão na thread. Aprove ou recuse o cartão e peça de novo.',
    'Não gerei a imagem: a IA da thread ainda está respondendo. Aguarde terminar e peça de novo.',
  )
  // An action that took too long has already been reported as failed, so its picture must not follow.
  const stop = () => abortAIStream(thread)
  context.signal.addEventListener('abort', stop)
  const outcome = await outcomeOf(sendByRoute('picture', thread, texto), context.signal).finally(() =>
    context.signal.removeEventListener('abort', stop),
  )
  if (!outcome?.reply?.genImageUrl) {
    const why = t('A geração da imagem falhou ou não terminou — veja a última mensagem do chat da thread.')
    throw new ActionError(why, outcome?.reason)
  }
  const link = pictureAddress(outcome.reply)
  return { resultado: t('Imagem gerada e publicada no chat da thread. Link temporário (24h): ') + link }
})
