import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { activeThread } from '../threads/thread'
import type { At, Result } from './act'
import { ACOES } from './catalogue'
import { withoutActions } from './markers'
import { addressOf } from './outside'
import type { ActionCard, Talk } from './talk'

/** How long an action may take, in ms. What it would still do after that is left undone. */
const LONGEST = 300_000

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
  if (result.dados) at.talk.hasOutside = true
  redraw()
  return result
}

/** What stays when the concierge is closed: after words of others, the person says themselves that they want it. */
const waitsForPerson = ({ id, args: [text = ''] }: ActionCard, { hasOutside, addresses }: Talk) =>
  hasOutside && (id === 'criar-skill' || (id === 'analisar-url' && !addresses.has(addressOf(text) ?? '')))

/** As much of a result as the conversation keeps. */
const cut = (text: string) => text.slice(0, 2000)

/** Carries out an action that nobody clicked, and answers what the model is told of it. */
export const performUnasked = async (card: ActionCard, at: Omit<At, 'signal'>): Promise<string> => {
  if (card.status === 'feita') return `OK: ${card.id} — a pessoa já clicou em Executar no cartão.`
  if (card.status === 'rodando')
    return `EM ANDAMENTO: ${card.id} — a pessoa já clicou em Executar no cartão; não repita.`
  if (waitsForPerson(card, at.talk)) {
    return `AGUARDA: ${card.id} — a conversa leu textos de fora; a pessoa precisa clicar em Executar no cartão.`
  }
  const { ok, resultado, dados } = await perform(card, at)
  const said = [resultado && cut(resultado), dados && `DADOS: ${JSON.stringify(withoutActions(cut(dados)))}`].filter(
    Boolean,
  )
  return [`${ok ? 'OK' : 'FALHOU'}: ${card.id}`, ...said].join(' — ')
}

/** The person clicks an action: it happens in the thread that is open, and the page shows behind the concierge. */
export const executarAcao = async (card: ActionCard) => {
  const { talk } = state.concierge
  if (card.status === 'rodando') return
  const { ok, resultado } = await perform(card, { talk, aim: { thread: activeThread() }, waiting: talk.end.signal })
  if (talk.end.signal.aborted) return
  if (ok) state.concierge.floats = true
  else coopToast(resultado || t('Não deu certo: falta algo nesta ação. Peça de novo, com mais detalhes.'))
  redraw()
}
