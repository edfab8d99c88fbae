import { pause } from '../../common/pause'
import { fixRequest } from '../chat/request'
import { sendAlong, sendPrompt } from '../chat/send'
import { wordsOf } from '../chat/transcript'
import { abortAIStream, type Outcome } from '../chat/turn'
import { withoutMarkers } from '../content/markers'
import { failure, t } from '../kernel/language'
import { state } from '../kernel/state'
import { isAsking } from '../mcp/agent/calls'
import { onlyInCloud, pictureAddress } from '../pictures/card'
import { isHeard } from '../threads/kind'
import type { Thread } from '../threads/thread'
import { type At, follow, inThread, NotDone, settleKind } from './act'
import { isSaid } from './said'

/* Actions that use a thread's own AI. Only one thread is answered at a time, and the concierge interrupts no answer. */

/** In ms: how long an action waits for its turn, and then for the answer. */
const FOR_TURN = 60_000
const FOR_REPLY = 230_000

/** Waits until `holds` returns something true, but at most `most` ms. Throws if `signal` is aborted. */
const until = async (holds: () => unknown, most: number, signal: AbortSignal) => {
  const end = Date.now() + most
  while (!holds() && Date.now() < end && !signal.aborted) await pause(400)
  signal.throwIfAborted()
}

/**
 * Waits for the turn. Throws `asks` if a tool call waits for the person, or `busy` if another answer takes too long. Also throws
 * if the thread has got tools or people meanwhile: the person didn't agree to reach those.
 */
const turnOf = async (thread: Thread, { waiting }: At, asks: string, busy: string) => {
  const wasHeard = isHeard(thread)
  await until(() => !state.answering || isAsking(), FOR_TURN, waiting)
  if (!wasHeard && isHeard(thread)) {
    throw failure('Não enviei: enquanto eu esperava, a thread ganhou ferramentas ou outras pessoas. Peça de novo.')
  }
  if (isAsking()) throw failure(asks)
  if (state.answering) throw failure(busy)
}

/** The outcome of a sent prompt; undefined if the answer takes too long, or a tool call in it waits for the person. */
const outcomeOf = async (sending: Promise<Outcome>, signal: AbortSignal) => {
  let outcome: Outcome | undefined
  void sending
    .catch((error: Error) => ({ reason: error.message }))
    .then(one => {
      outcome = one
    })
  await until(() => outcome || isAsking(), FOR_REPLY, signal)
  return outcome
}

export const enviarPrompt = inThread(async (thread, [texto], at) => {
  settleKind(thread)
  follow(thread)
  await turnOf(
    thread,
    at,
    'Não enviei: o Auto MCP está aguardando sua aprovação em um cartão na thread. Aprove ou recuse o cartão e peça de novo.',
    'Não enviei: a IA da thread não liberou o turno. Aguarde terminar e peça de novo.',
  )
  // Text by others may have asked for this prompt, which may then reach the thread's model, but no web search.
  const isUnsearched = at.afterOthers && fixRequest(thread).search && !isSaid(texto, at.talk)
  const nota = isUnsearched ? t('Sem busca na web') : undefined
  const outcome = await outcomeOf(sendPrompt(thread, texto, [], isUnsearched), at.signal)
  if (!outcome && isAsking()) {
    return {
      resultado: t(
        'Prompt enviado. O Auto MCP propôs uma chamada de ferramenta e está aguardando sua aprovação no cartão da thread.',
      ),
    }
  }
  const isPrivate = thread.kind === 'cofre'
  if (outcome?.reason !== undefined) {
    // Nothing leaves a Vault thread, not even an error.
    if (isPrivate) throw failure('A IA da thread não respondeu. O motivo está na thread.')
    // An API's error may repeat text by others, so the model gets it as data.
    throw new NotDone('', outcome.reason)
  }
  const dados = !isPrivate && outcome?.reply && withoutMarkers(wordsOf(outcome.reply)).trim().slice(0, 1200)
  return dados
    ? { resultado: t('A IA da thread respondeu'), dados, nota }
    : { resultado: t('Prompt enviado ao chat.'), nota }
})

export const gerarImagem = inThread(async (thread, [texto], at) => {
  if (thread.kind === 'cofre') {
    throw new NotDone(onlyInCloud())
  }
  settleKind(thread)
  follow(thread)
  await turnOf(
    thread,
    at,
    'Não gerei a imagem: o Auto MCP está aguardando sua aprovação em um cartão na thread. Aprove ou recuse o cartão e peça de novo.',
    'Não gerei a imagem: a IA da thread ainda está respondendo. Aguarde terminar e peça de novo.',
  )
  // An action that took too long has already been reported as failed, so its picture must not follow.
  const end = () => abortAIStream(thread)
  at.signal.addEventListener('abort', end)
  const outcome = await outcomeOf(sendAlong('picture', thread, texto), at.signal).finally(() =>
    at.signal.removeEventListener('abort', end),
  )
  if (!outcome?.reply?.genImageUrl) {
    const why = t('A geração da imagem falhou ou não terminou — veja a última mensagem do chat da thread.')
    throw new NotDone(why, outcome?.reason)
  }
  const link = pictureAddress(outcome.reply)
  return { resultado: t('Imagem gerada e publicada no chat da thread. Link temporário (24h): ') + link }
})
