import { REPORT_PREFIX } from '../../common/concierge'
import { delay } from '../../common/delay'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { waitWhileTyping } from '../kernel/typing'
import { pedirAoBackend } from './ask'
import { heldActions, holdBack } from './held-actions'
import { withoutActions } from './markers'
import { performInChain } from './perform'
import {
  type ActionCard,
  type Answer,
  addNotice,
  type Chain,
  concierge,
  NOTHING_DONE,
  type Talk,
  type UserRequest,
} from './talk'

/** How many reports the model gets for one request. After that, the person decides whether to go on. */
const MAX_REPORTS = 4

/** The pause between two actions, in ms, so that people see each of them. */
const ACTION_DELAY_MS = 350

const CONTINUE_INSTRUCTION =
  'Avalie agora se falta alguma parte desse pedido. Se falta, emita os marcadores do próximo passo e não encerre com parte pendente; se tudo foi atendido, responda com um resumo final curto, sem marcadores.'
const REPLAN_INSTRUCTION =
  'A pessoa mandou uma nova direção acima. Replaneje a partir dela: emita os marcadores do próximo passo, ou responda sem marcadores se tudo estiver pronto.'

const reportOf = (lines: string[], request: string | null) => {
  const joined = lines.join(' | ')
  if (request === null) return [REPORT_PREFIX, joined, REPLAN_INSTRUCTION].filter(Boolean).join(' ')
  const original = request && `Pedido original do usuário: "${request.slice(0, 500)}".`
  return [REPORT_PREFIX, joined && `${joined}.`, original, CONTINUE_INSTRUCTION].filter(Boolean).join(' ')
}

/** The actions that an answer asks for. */
type WantedActions = Pick<Answer, 'actions' | 'impossible'>
export const hasActions = ({ actions, impossible }: WantedActions) => actions.length + impossible.length > 0

/** Carries out an answer's actions one after the other, until the person stops them or gives a new direction. */
const carryOut = async (talk: Talk, chain: Chain, request: UserRequest, cards: ActionCard[], stop: AbortSignal) => {
  const reports: string[] = []
  for (const [at, card] of cards.entries()) {
    if (at) await delay(ACTION_DELAY_MS)
    // The action may open another thread: wait while the person is typing in this one.
    await waitWhileTyping('concInput')
    if (stop.aborted || chain.steers.length) {
      for (const skipped of cards.slice(at)) skipped.isAllowed = false
      break
    }
    if (holdBack(card, talk, request)) {
      reports.push(
        `AGUARDA: ${card.id} — a conversa leu palavras de outros; a pessoa precisa clicar em Executar no cartão.`,
      )
      continue
    }
    chain.doing = { id: card.id, place: cards.length > 1 ? ` (${at + 1}/${cards.length})` : '' }
    reports.push(await performInChain(card, { talk, aim: card.heldRequest?.aim ?? request.aim, stopSignal: stop }))
  }
  return reports
}

/**
 * Carries out the actions of an answer, reports them to the model, and goes on with its next answer, until one has no actions.
 * Resolves to the person's directions that came too late, to be handled as requests of their own.
 */
export const runChain = async (
  talk: Talk,
  request: UserRequest,
  first: WantedActions,
  stop: AbortSignal,
): Promise<UserRequest[]> => {
  const chain: Chain = { steers: [], answerAbort: new AbortController() }
  const answerSignal = AbortSignal.any([talk.end.signal, chain.answerAbort.signal])
  talk.chain = chain
  // The concierge moves into its corner, so that the page can be used.
  if (!stop.aborted) concierge.floats = true
  let reportCount = 0
  let wanted = first
  let actionCount = 0
  /** Reports that the model has yet to get. */
  let reports: string[] = []
  for (;;) {
    const unheard = reports
    reports = await carryOut(talk, chain, request, wanted.actions, stop)
    reports.push(...wanted.impossible.map(one => `FALHOU: ${withoutActions(one).slice(0, 200)}`))
    const failures = reports.filter(one => one.startsWith('FALHOU: ')).length
    actionCount += reports.length - failures
    // The program itself tells people about a failed step. It may only say that nothing was changed if no action had begun.
    const hasBegun = actionCount + wanted.actions.length > 0
    const notice =
      failures && failures === reports.length && (hasBegun ? 'O último passo não deu certo.' : NOTHING_DONE)
    reports.unshift(...unheard)
    chain.doing = undefined
    if (stop.aborted) break
    const steers = chain.steers.splice(0)
    if (steers.length) {
      // A new direction is about the same thread as before, if that still exists, whichever thread is open.
      const threadExists = !!request.aim.thread && state.threads.includes(request.aim.thread)
      const { aim } = threadExists ? request : steers.at(-1)!
      request = { ...steers.at(-1)!, aim }
      reportCount = 0
      for (const { content } of steers) talk.historico.push({ role: 'user', content })
    } else if (reportCount++ === MAX_REPORTS) {
      if (notice) addNotice(talk, notice)
      addNotice(talk, 'Encerrei a sequência automática (limite de passos). Se faltou alguma parte, é só pedir.')
      break
    }
    const content = reportOf(reports, steers.length ? null : request.texto)
    const { length } = talk.historico
    const next = await pedirAoBackend(talk, { ...request, content }, answerSignal)
    if (talk.historico.length > length) reports = []
    if (stop.aborted) break
    // The notice is enough if the model has no answer to a failed step.
    if (notice && next.failure === '') talk.lines = talk.lines.filter(line => line !== next)
    else if (next.failure !== undefined) {
      // Trying again continues the chain from here.
      next.again = { ...request, firstActions: [] }
      break
    }
    const isStuck = wanted.impossible.length > 0 && !wanted.actions.length && !next.actions.length
    // After a new direction, the actions of this answer aren't run. The person can still click them.
    wanted = chain.steers.length ? { actions: [], impossible: [] } : next
    if ((hasActions(wanted) && !isStuck) || chain.steers.length) continue
    if (notice) addNotice(talk, notice)
    if (heldActions(talk).length) break
    if (actionCount > 1) addNotice(talk, 'Qual o próximo passo?')
    talk.offers = actionCount > 1 ? 'ways' : 'line'
    break
  }
  if (stop.aborted) reports.push('INTERROMPIDO: a pessoa parou aqui, e o resto não foi feito')
  if (reports.length)
    talk.historico.push({
      role: 'user',
      content: `${REPORT_PREFIX} ${reports.join(' | ')}.\n\nDaqui em diante fala a pessoa:`,
    })
  talk.chain = null
  redraw()
  return chain.steers
}

/** Stops the concierge. An action that has begun is still completed. */
export const interromperCadeia = () => {
  const { talk } = concierge
  if (!talk.isBusy || talk.stop.signal.aborted) return
  talk.stop.abort()
  addNotice(talk, 'Interrompi a execução.')
  redraw()
}
