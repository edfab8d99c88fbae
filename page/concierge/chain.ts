import { REPORT } from '../../common/concierge'
import { pause } from '../../common/pause'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { restOfTyping } from '../kernel/typing'
import { pedirAoBackend } from './ask'
import { holdBack, waiting } from './held'
import { withoutActions } from './markers'
import { performUnasked } from './perform'
import { type ActionCard, type Answer, type Chain, concierge, NOTHING_DONE, type Request, say, type Talk } from './talk'

/** How many reports the model gets for one request. After that, the person decides whether to go on. */
const MOST_REPORTS = 4

/** The pause between two actions, in ms, so that people see each of them. */
const BREATH = 350

const GO_ON =
  'Avalie agora se falta alguma parte desse pedido. Se falta, emita os marcadores do próximo passo e não encerre com parte pendente; se tudo foi atendido, responda com um resumo final curto, sem marcadores.'
const GO_ANEW =
  'A pessoa mandou uma nova direção acima. Replaneje a partir dela: emita os marcadores do próximo passo, ou responda sem marcadores se tudo estiver pronto.'

const reportOf = (lines: string[], request: string | null) => {
  const joined = lines.join(' | ')
  if (request === null) return [REPORT, joined, GO_ANEW].filter(Boolean).join(' ')
  const asked = request && `Pedido original do usuário: "${request.slice(0, 500)}".`
  return [REPORT, joined && `${joined}.`, asked, GO_ON].filter(Boolean).join(' ')
}

/** The actions that an answer asks for. */
type Wanted = Pick<Answer, 'actions' | 'impossible'>
export const isWanted = ({ actions, impossible }: Wanted) => actions.length + impossible.length > 0

/** Carries out an answer's actions one after the other, until the person stops them or gives a new direction. */
const carryOut = async (talk: Talk, chain: Chain, request: Request, cards: ActionCard[], stop: AbortSignal) => {
  const reports: string[] = []
  for (const [at, card] of cards.entries()) {
    if (at) await pause(BREATH)
    // The action may open another thread: wait while the person is typing in this one.
    await restOfTyping('concInput')
    if (stop.aborted || chain.steers.length) {
      for (const left of cards.slice(at)) left.isAllowed = false
      break
    }
    if (holdBack(card, talk, request)) {
      reports.push(
        `AGUARDA: ${card.id} — a conversa leu palavras de outros; a pessoa precisa clicar em Executar no cartão.`,
      )
      continue
    }
    chain.doing = { id: card.id, place: cards.length > 1 ? ` (${at + 1}/${cards.length})` : '' }
    reports.push(await performUnasked(card, { talk, aim: card.waits?.aim ?? request.aim, waiting: stop }))
  }
  return reports
}

/**
 * Carries out the actions of an answer, reports them to the model, and goes on with its next answer, until one has no actions.
 * Resolves to the person's directions that came too late, to be handled as requests of their own.
 */
export const runChain = async (talk: Talk, request: Request, first: Wanted, stop: AbortSignal): Promise<Request[]> => {
  const chain: Chain = { steers: [], late: new AbortController() }
  const isOver = AbortSignal.any([talk.end.signal, chain.late.signal])
  talk.chain = chain
  // The concierge moves into its corner, so that the page can be used.
  if (!stop.aborted) concierge.floats = true
  let reported = 0
  let wanted = first
  let deeds = 0
  /** Reports that the model has yet to get. */
  let done: string[] = []
  for (;;) {
    done = await carryOut(talk, chain, request, wanted.actions, stop)
    done.push(...wanted.impossible.map(one => `FALHOU: ${withoutActions(one).slice(0, 200)}`))
    const failures = done.filter(one => one.startsWith('FALHOU: ')).length
    deeds += done.length - failures
    // The program itself tells people about a failed step. It may only say that nothing was changed if no action had begun.
    const hasBegun = deeds + wanted.actions.length > 0
    const notice = failures && failures === done.length && (hasBegun ? 'O último passo não deu certo.' : NOTHING_DONE)
    chain.doing = undefined
    if (stop.aborted) break
    const steers = chain.steers.splice(0)
    if (steers.length) {
      // A new direction is about the same thread as before, if that still exists, whichever is open.
      const isThere = !!request.aim.thread && state.threads.includes(request.aim.thread)
      const { aim } = isThere ? request : steers.at(-1)!
      request = { ...steers.at(-1)!, aim }
      reported = 0
      for (const { content } of steers) talk.historico.push({ role: 'user', content })
    } else if (reported++ === MOST_REPORTS) {
      if (notice) say(talk, notice)
      say(talk, 'Encerrei a sequência automática (limite de passos). Se faltou alguma parte, é só pedir.')
      break
    }
    const content = reportOf(done, steers.length ? null : request.texto)
    const { length } = talk.historico
    const next = await pedirAoBackend(talk, { ...request, content }, isOver)
    if (talk.historico.length > length) done = []
    if (stop.aborted) break
    // The notice is enough if the model has no answer to a failed step.
    if (notice && next.failure === '') talk.lines = talk.lines.filter(line => line !== next)
    else if (next.failure !== undefined) {
      // Trying again continues the chain from here.
      next.again = { ...request, first: [] }
      break
    }
    const isStuck = wanted.impossible.length > 0 && !wanted.actions.length && !next.actions.length
    // After a new direction, the actions of this answer aren't run. The person can still click them.
    wanted = chain.steers.length ? { actions: [], impossible: [] } : next
    if ((isWanted(wanted) && !isStuck) || chain.steers.length) continue
    if (notice) say(talk, notice)
    if (waiting(talk).length) break
    if (deeds > 1) say(talk, 'Qual o próximo passo?')
    talk.offers = deeds > 1 ? 'ways' : 'line'
    break
  }
  if (stop.aborted) done.push('INTERROMPIDO: a pessoa parou aqui, e o resto não foi feito')
  if (done.length)
    talk.historico.push({ role: 'user', content: `${REPORT} ${done.join(' | ')}.\n\nDaqui em diante fala a pessoa:` })
  talk.chain = null
  redraw()
  return chain.steers
}

/** Stops the concierge. An action that has begun is still completed. */
export const interromperCadeia = () => {
  const { talk } = concierge
  if (!talk.isBusy || talk.stop.signal.aborted) return
  talk.stop.abort()
  say(talk, 'Interrompi a execução.')
  redraw()
}
