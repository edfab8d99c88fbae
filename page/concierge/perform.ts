import { ACTIONS, type ActionId } from '../../common/concierge'
import { untilAborted } from '../../common/delay'
import { beginning } from '../../common/text'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import { activeThread } from '../threads/thread'
import { type ActionContext, ActionError, type ActionResult } from './action'
import { ACOES } from './catalogue'
import { withoutActions } from './markers'
import { type ActionCard, type Aim, concierge, type Talk } from './talk'

/** How long an action may take, in ms, before it is aborted. */
const ACTION_TIMEOUT_MS = 300_000

/** The thread for an action that the person clicks: that of the request if the action had to wait, else the open one. */
export const aimOf = ({ heldRequest }: Pick<ActionCard, 'heldRequest'>): Aim =>
  heldRequest?.aim ?? { thread: activeThread() }

/** Whether an action lacks a required first argument. */
const lacksArgument = (id: ActionId, [first]: string[]) => {
  const [needed] = ACTIONS.find(one => one.id === id)!.args
  return !!needed && !needed.endsWith('(opcional)') && !first
}

/** Carries out an action, and shows its progress and result on its card. */
const perform = async (card: ActionCard, context: Omit<ActionContext, 'signal'>): Promise<ActionResult> => {
  const timeout = AbortSignal.timeout(ACTION_TIMEOUT_MS)
  const signal = AbortSignal.any([context.talk.end.signal, timeout])
  card.status = 'rodando'
  card.reason = undefined
  redraw()
  const run = async () => {
    if (lacksArgument(card.id, card.args)) throw new ActionError()
    return ACOES[card.id].run(card.args, { ...context, signal })
  }
  let result: ActionResult
  try {
    result = (await untilAborted(run(), signal)) ?? {}
    card.status = 'feita'
  } catch (error) {
    const { message, dados } = error as ActionError
    result = { resultado: timeout.aborted ? t('A ação excedeu o tempo limite.') : message, dados }
    card.status = 'proposta'
    card.reason = [result.resultado, dados].filter(Boolean).join(' ')
  }
  card.nota = result.nota
  card.isIncomplete = result.isIncomplete
  card.undo = result.undo
  redraw()
  return result
}

/** Whether an action needs the person's click: text by others may have asked for it, and the person wouldn't see its effect. */
export const needsClick = (
  { id, args, afterOthers, heldRequest }: ActionCard,
  talk: Talk,
  aim = aimOf({ heldRequest }),
) => afterOthers && !!ACOES[id].hasUnseenEffect?.(args, aim, talk)

/** Shortens a result to what the conversation keeps. */
const shortened = (text: string) => beginning(text, 2000)

/** Carries out an action of a chain, unless the person has run it from its card. Resolves to the report for the model. */
export const performInChain = async (
  card: ActionCard,
  context: Omit<ActionContext, 'signal' | 'afterOthers'>,
): Promise<string> => {
  if (card.status === 'feita') return `OK: ${card.id} — a pessoa já clicou em Executar no cartão.`
  if (card.status === 'rodando')
    return `EM ANDAMENTO: ${card.id} — a pessoa já clicou em Executar no cartão; não repita.`
  const afterOthers = card.afterOthers && !card.isAllowed
  card.isAllowed = false
  const { resultado, nota, dados } = await perform(card, { ...context, afterOthers })
  if (dados) context.talk.hasReadOthers = true
  const details = [
    resultado && shortened(resultado),
    nota,
    dados && `DADOS: ${JSON.stringify(shortened(dados))}`,
  ].filter(Boolean)
  return withoutActions([`${card.reason === undefined ? 'OK' : 'FALHOU'}: ${card.id}`, ...details].join(' — '))
}

/** Carries out an action that the person clicked, and moves the concierge into its corner so that they see the page. */
export const executarAcao = async (card: ActionCard) => {
  const { talk } = concierge
  if (card.status === 'rodando') return
  await perform(card, { talk, aim: aimOf(card), stopSignal: talk.end.signal, afterOthers: false })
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
