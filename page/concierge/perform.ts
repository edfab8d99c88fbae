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

/** How long an action may take, in ms, before it is aborted. */
const LONGEST = 300_000

/** The thread for an action that the person clicks: that of the request if the action had to wait, else the open one. */
export const aimOf = ({ waits }: Pick<ActionCard, 'waits'>): Aim => waits?.aim ?? { thread: activeThread() }

/** Whether an action lacks a required first argument. */
const lacksArgument = (id: ActionId, [about]: string[]) => {
  const [needed] = ACTIONS.find(one => one.id === id)!.args
  return !!needed && !needed.endsWith('(opcional)') && !about
}

/** Carries out an action, and shows its progress and result on its card. */
const perform = async (card: ActionCard, at: Omit<At, 'signal'>): Promise<Result> => {
  const time = AbortSignal.timeout(LONGEST)
  const signal = AbortSignal.any([at.talk.end.signal, time])
  card.status = 'rodando'
  card.reason = undefined
  redraw()
  const run = async () => {
    if (lacksArgument(card.id, card.args)) throw new NotDone()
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

/** Whether an action needs the person's click, because text by others may have asked for it. */
export const waitsFor = ({ id, args, afterOthers, waits }: ActionCard, talk: Talk, aim = aimOf({ waits })) =>
  afterOthers && !!ACOES[id].goesOn?.(args, aim, talk)

/** Shortens a result to what the conversation keeps. */
const cut = (text: string) => text.slice(0, 2000)

/** Carries out an action that nobody clicked. Resolves to the report for the model. */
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

/** Carries out an action that the person clicked, and moves the concierge into its corner so that they see the page. */
export const executarAcao = async (card: ActionCard) => {
  const { talk } = concierge
  if (card.status === 'rodando') return
  await perform(card, { talk, aim: aimOf(card), waiting: talk.end.signal, afterOthers: false })
  if (talk.end.signal.aborted) return
  if (card.reason === undefined) concierge.floats = true
  else coopToast(card.reason || t('Não deu certo: falta algo nesta ação. Peça de novo, com mais detalhes.'))
  redraw()
}

/** Undoes an action, which can then be carried out again. */
export const undoAction = async (card: ActionCard) => {
  const { undo } = card
  card.undo = undefined
  await undo?.()
  card.status = 'proposta'
  redraw()
}
