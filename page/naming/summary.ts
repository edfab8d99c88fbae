import { saidIn, transcript } from '../chat/transcript'
import { now } from '../kernel/clock'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { same } from '../threads/changes'
import type { ChatMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread, ThreadSummary } from '../threads/thread'
import { asideFor, hasTime } from './aside'

/** How many new messages make an update. */
const RESUMO_CADENCIA = 8
/** What one request may carry, in characters: a long conversation is summed up stretch by stretch. */
const STRETCH = 40_000
export const LONGEST = 6000

/** What a person wrote last of a summary, as it was then. */
const handwritten = ({ manual, written, ...summary }: ThreadSummary) => (manual ? { ...summary, manual } : written)

/**
 * Forgets a summary that knows messages which were withdrawn, or misses some that came back: it is built anew. What a person
 * wrote stays as its beginning.
 */
export const forgetWithdrawn = (thread: Thread) => {
  const said = saidIn(thread)
  const stands = ({ ate = 0, ultima }: ThreadSummary) => {
    const last = said[ate - 1]
    return !ate || (!!last && (!ultima || last.mid === ultima))
  }
  if (!thread.autoResumo || stands(thread.autoResumo)) return
  const mine = handwritten(thread.autoResumo)
  thread.autoResumo = mine && (stands(mine) ? mine : { texto: mine.texto, ate: 0, em: mine.em, manual: true })
}

const question = (before: string, added: ChatMessage[]) =>
  `Você mantém o registro de contexto de uma conversa que continua. Escreva um resumo DETALHADO e fiel: incorpore os turnos novos ao resumo anterior e mantenha tudo o que ainda importa (objetivo da conversa, decisões, fatos e números, nomes, arquivos, links e trechos de código, preferências declaradas, pendências e próximos passos, perguntas em aberto). Acrescente o que é novo; retire só o que ficou obsoleto ou foi contradito. Não invente nada. Responda SOMENTE com o novo resumo, em tópicos curtos, no idioma da conversa, sem introdução nem comentário sobre a tarefa.\n\n${
    before && `RESUMO ANTERIOR:\n${before}\n\n`
  }TURNOS NOVOS A INCORPORAR:\n${transcript(added, 1500)}`

/** How many messages the summary doesn't know yet. */
const missing = (thread: Thread) => saidIn(thread).length - (thread.autoResumo?.ate ?? 0)

/** Takes the next stretch into the summary, and answers whether that was possible. */
const goOn = async (thread: Thread, ask: ReturnType<typeof asideFor>) => {
  forgetWithdrawn(thread)
  const before = thread.autoResumo
  const said = saidIn(thread)
  const { ate: from = 0 } = before ?? {}
  let to = from
  for (let size = 0; to < said.length && size < STRETCH; to++) size += Math.min(1500, said[to].content?.length ?? 0)
  if (to === from) return false
  const prompt = question(before?.texto ?? '', said.slice(from, to))
  const texto = (await ask([{ role: 'user', content: prompt }])).trim().slice(0, LONGEST)
  // Meanwhile the person may have written it, or withdrawn what it is about.
  if (texto.length < 40 || !state.threads.includes(thread) || !same(thread.autoResumo, before)) return false
  const written = before && handwritten(before)
  thread.autoResumo = { texto, ate: to, ultima: said[to - 1].mid, em: now(), ...(written && { written }) }
  void saveThread(thread)
  redraw()
  return true
}

/** The one update of this window. */
let _resumoFlight: Promise<void> | null = null

const catchUp = async (thread: Thread) => {
  try {
    const ask = asideFor(thread)
    while ((await goOn(thread, ask)) && missing(thread) >= RESUMO_CADENCIA);
  } catch {
    // What there is stays, and the thread's next answer tries again.
  }
  _resumoFlight = null
}

/** Brings a thread's summary up to its last messages. */
export const atualizarResumoThread = async (thread: Thread): Promise<void> => {
  if (hasTime(thread)) await (_resumoFlight ??= catchUp(thread))
}

export const maybeAtualizarResumoThread = (thread: Thread) => {
  forgetWithdrawn(thread)
  if (missing(thread) >= RESUMO_CADENCIA) void atualizarResumoThread(thread)
}
