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

/* What a thread's own AI is asked for. One thread is answered at a time, and nobody is cut off for the concierge. */

/** How long an action waits for somebody else's answer to end, and for its own, in ms. */
const FOR_TURN = 60_000
const FOR_REPLY = 230_000

/** Waits until something holds, or the time is over. */
const until = async (holds: () => unknown, most: number, signal: AbortSignal) => {
  const end = Date.now() + most
  while (!holds() && Date.now() < end && !signal.aborted) await pause(400)
  signal.throwIfAborted()
}

/**
 * Waits for the turn, and says in one of these texts why it isn't free: a tool waits for the person, or an answer goes on.
 * Whoever agreed to what is sent did so for those who heard it then.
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

/** Sends a prompt, and waits for what comes of it: nothing, as long as an answer still comes or waits for the person. */
const sent = async (sending: Promise<Outcome>, signal: AbortSignal) => {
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
  // What words of others may have asked for gets no farther than to the thread's model.
  const isUnsearched = at.afterOthers && fixRequest(thread).search && !isSaid(texto, at.talk)
  const nota = isUnsearched ? t('Sem busca na web') : undefined
  const outcome = await sent(sendPrompt(thread, texto, [], isUnsearched), at.signal)
  if (!outcome && isAsking()) {
    return {
      resultado: t(
        'Prompt enviado. O Auto MCP propôs uma chamada de ferramenta e está aguardando sua aprovação no cartão da thread.',
      ),
    }
  }
  const isPrivate = thread.kind === 'cofre'
  if (outcome?.reason !== undefined) {
    // Nothing that is said there leaves the device, not even why something failed.
    if (isPrivate) throw failure('A IA da thread não respondeu. O motivo está na thread.')
    // Whoever refused may repeat there what they were told.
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
  // A picture that comes after its time would be one that nobody waits for.
  const end = () => abortAIStream(thread)
  at.signal.addEventListener('abort', end)
  const outcome = await sent(sendAlong('picture', thread, texto), at.signal).finally(() =>
    at.signal.removeEventListener('abort', end),
  )
  if (!outcome?.reply?.genImageUrl) {
    const why = t('A geração da imagem falhou ou não terminou — veja a última mensagem do chat da thread.')
    throw new NotDone(why, outcome?.reason)
  }
  const link = pictureAddress(outcome.reply)
  return { resultado: t('Imagem gerada e publicada no chat da thread. Link temporário (24h): ') + link }
})
