import { ACTIONS, type ActionId } from '../../common/concierge'
import { orStopped } from '../../common/pause'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { activeThread } from '../threads/thread'
import { type At, NotDone, type Result } from './act'
import { ACOES } from './catalogue'
import { withoutActions } from './markers'
import { type ActionCard, type Aim, concierge, type Talk } from './talk'

/** How long an action may take, in ms. What it would still do after that is left undone. */
const LONGEST = 300_000

/** What an action is about once the person clicks it: what was meant, or else the open thread. */
export const aimOf = ({ waits }: Pick<ActionCard, 'waits'>): Aim => waits?.aim ?? { thread: activeThread() }

/** Whether an action is asked for without what it is about. */
const isVague = (id: ActionId, [about]: string[]) => {
  const [needed] = ACTIONS.find(one => one.id === id)!.args
  return !!needed && !needed.endsWith('(opcional)') && !about
}

/** Carries out an action, and shows on its card how that goes. */
const perform = async (card: ActionCard, at: Omit<At, 'signal'>): Promise<Result> => {
  const time = AbortSignal.timeout(LONGEST)
  const signal = AbortSignal.any([at.talk.end.signal, time])
  card.status = 'rodando'
  card.reason = undefined
  redraw()
  const run = async () => {
    if (isVague(card.id, card.args)) throw new NotDone()
    return ACOES[card.id].run(card.args, { ...at, signal })
  }
  let result: Result
  try {
    result = (await orStopped(run(), signal)) ?? {}
    card.status = 'feita'
  } catch (error) {
    const { message, dados } = error as NotDone
    result = { resultado: time.aborted ? t('A ação excedeu o tempo limite.') : message, dados }
    card.status = 'proposta'
    card.reason = [result.resultado, dados].filter(Boolean).join(' ')
  }
  card.nota = result.nota
  card.undo = result.undo
  redraw()
  return result
}

/** Whether an action waits for the person, who sees all of it before. */
export const waitsFor = ({ id, args, afterOthers, waits }: ActionCard, talk: Talk, aim = aimOf({ waits })) =>
  afterOthers && !!ACOES[id].goesOn?.(args, aim, talk)

/** As much of a result as the conversation keeps. */
const cut = (text: string) => text.slice(0, 2000)

/** Carries out an action that nobody clicked, and answers what the model is told of it. */
export const performUnasked = async (card: ActionCard, at: Omit<At, 'signal' | 'afterOthers'>): Promise<string> => {
  if (card.status === 'feita') return `OK: ${card.id} — a pessoa já clicou em Executar no cartão.`
  if (card.status === 'rodando')
    return `EM ANDAMENTO: ${card.id} — a pessoa já clicou em Executar no cartão; não repita.`
  const afterOthers = card.afterOthers && !card.isAllowed
  card.isAllowed = false
  const { resultado, nota, dados } = await perform(card, { ...at, afterOthers })
  if (dados) at.talk.hasReadOthers = true
  const said = [resultado && cut(resultado), nota, dados && `DADOS: ${JSON.stringify(cut(dados))}`].filter(Boolean)
  return withoutActions([`${card.reason === undefined ? 'OK' : 'FALHOU'}: ${card.id}`, ...said].join(' — '))
}

/** The person clicks an action: it happens, and the page shows behind the concierge. */
export const executarAcao = async (card: ActionCard) => {
  const { talk } = concierge
  if (card.status === 'rodando') return
  await perform(card, { talk, aim: aimOf(card), waiting: talk.end.signal, afterOthers: false })
  if (talk.end.signal.aborted) return
  if (card.reason === undefined) concierge.floats = true
  else coopToast(card.reason || t('Não deu certo: falta algo nesta ação. Peça de novo, com mais detalhes.'))
  redraw()
}

/** The person takes back what an action did. It can be done again. */
export const undoAction = async (card: ActionCard) => {
  const { undo } = card
  card.undo = undefined
  await undo?.()
  card.status = 'proposta'
  redraw()
}
