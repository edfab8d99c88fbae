import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { activeThread } from '../threads/thread'
import type { At, Result } from './act'
import { ACOES } from './catalogue'
import { needsClick } from './consent'
import { withoutActions } from './markers'
import type { ActionCard, Talk } from './talk'

/** How long an action may take, in ms. What it would still do after that is left undone. */
const LONGEST = 300_000

/** The thread that an action is about once the person clicks it: the one that was meant, or else the open one. */
export const whereOf = ({ waits }: ActionCard) => (waits ? waits.aim.thread : activeThread())

/** Carries out an action, and shows on its card how that goes. */
const perform = async (card: ActionCard, at: Omit<At, 'signal'>): Promise<Result> => {
  const time = AbortSignal.timeout(LONGEST)
  const signal = AbortSignal.any([at.talk.end.signal, time])
  card.status = 'rodando'
  redraw()
  let result: Result
  try {
    const late = new Promise<never>((_, fail) => signal.addEventListener('abort', () => fail(signal.reason)))
    const came = await Promise.race([ACOES[card.id].run(card.args, { ...at, signal }), late])
    result = typeof came === 'boolean' ? { ok: came } : came
  } catch (error) {
    const resultado = time.aborted ? t('A ação excedeu o tempo limite.') : (error as Error).message
    result = { ok: false, resultado }
  }
  card.status = result.ok ? 'feita' : 'proposta'
  card.reason = result.ok ? undefined : result.resultado
  if (result.dados || result.from) at.talk.read.add(result.from ?? 'elsewhere')
  redraw()
  return result
}

/** Whether the person has to see all of an action before it happens in this thread. */
export const mustBeSeen = (card: ActionCard, talk: Talk, thread = whereOf(card)) =>
  needsClick(ACOES[card.id].does, card, talk, thread)

/** As much of a result as the conversation keeps. */
const cut = (text: string) => text.slice(0, 2000)

/** Carries out an action that nobody clicked, and answers what the model is told of it. */
export const performUnasked = async (card: ActionCard, at: Omit<At, 'signal'>): Promise<string> => {
  if (card.status === 'feita') return `OK: ${card.id} — a pessoa já clicou em Executar no cartão.`
  if (card.status === 'rodando')
    return `EM ANDAMENTO: ${card.id} — a pessoa já clicou em Executar no cartão; não repita.`
  card.isAllowed = false
  const { ok, resultado, dados } = await perform(card, at)
  const said = [resultado && cut(resultado), dados && `DADOS: ${JSON.stringify(cut(dados))}`].filter(Boolean)
  return withoutActions([`${ok ? 'OK' : 'FALHOU'}: ${card.id}`, ...said].join(' — '))
}

/** The person clicks an action: it happens, and the page shows behind the concierge. */
export const executarAcao = async (card: ActionCard) => {
  const { talk } = state.concierge
  if (card.status === 'rodando') return
  const { ok, resultado } = await perform(card, { talk, aim: { thread: whereOf(card) }, waiting: talk.end.signal })
  if (talk.end.signal.aborted) return
  if (ok) state.concierge.floats = true
  else coopToast(resultado || t('Não deu certo: falta algo nesta ação. Peça de novo, com mais detalhes.'))
  redraw()
}
