import { SYSTEM } from '../../common/concierge'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { activeThread } from '../threads/thread'
import { pedirAoBackend } from './ask'
import { ACOES } from './catalogue'
import { isWanted, runChain } from './chain'
import { juntarColadosAoConteudo } from './files'
import { waiting } from './held'
import { promessaSemAcao, withoutActions } from './markers'
import { addressOf } from './outside'
import { executarAcao } from './perform'
import { type ActionCard, type Answer, NOTHING_DONE, type Request, say, type Talk } from './talk'

const NUDGE_PROMESSA = `${SYSTEM} Sua última resposta prometeu executar uma ação, mas não trouxe nenhum marcador de ação, então nada foi executado: texto sozinho não executa nada. Envie a resposta de novo agora com os marcadores da ação prometida, por exemplo [[ACAO:ligar-tracker]], [[ACAO:enviar-prompt::texto]] ou [[ACAO:buscar-imagem::termo]]. Se não for agir, explique o caminho manual sem prometer nada.`

/** Whether an answer says that it does something, and asks for nothing. */
const promises = (answer: Answer) =>
  answer.failure === undefined && !isWanted(answer) && promessaSemAcao(answer.content)

/** Has the model answer a request, and does what it asks for. Gives back what came too late for that. */
const attend = async (talk: Talk, request: Request): Promise<Request[]> => {
  talk.offers = undefined
  // Whoever closed it meanwhile waits for this answer, and does something else.
  if (!state.concierge.isShown) Object.assign(state.concierge, { isShown: true, floats: true })
  talk.stop = new AbortController()
  const stop = AbortSignal.any([talk.end.signal, talk.stop.signal])
  const { first, ...asked } = request
  if (first) return runChain(talk, asked, { actions: first, impossible: [] }, stop)
  let answer = await pedirAoBackend(talk, request, stop)
  if (promises(answer) && !stop.aborted) {
    answer = await pedirAoBackend(talk, { ...request, content: NUDGE_PROMESSA }, stop)
    if (promises(answer) && !stop.aborted) say(talk, NOTHING_DONE)
  }
  return isWanted(answer) && !stop.aborted ? runChain(talk, request, answer, stop) : []
}

/** Those who hear the page learn that it is done, and what waits for their click. */
const tellEnd = (talk: Talk) => {
  const last = talk.lines.findLast(line => line.role === 'ai' || line.role === 'notice')
  if (talk.end.signal.aborted || !last) return
  const waits = waiting(talk).map(({ id }) => t(ACOES[id].rotulo))
  if (waits.length) announce(t('O Concierge espera por você: {acoes}', { acoes: waits.join(', ') }))
  else if (last.role === 'notice') announce(t(last.content))
  else if (last.failure !== undefined) announce(t('Não consegui falar com o assistente. Tente novamente.'))
  else announce(t('O Concierge respondeu.'))
}

/** Serves a request, and then those that came meanwhile. */
const serve = async (talk: Talk, request: Request) => {
  talk.isBusy = true
  talk.filaPedidos.push(request)
  while (talk.filaPedidos.length && !talk.end.signal.aborted) {
    const left = await attend(talk, talk.filaPedidos.shift()!)
    talk.filaPedidos.unshift(...left)
  }
  talk.isBusy = false
  tellEnd(talk)
  redraw()
}

/** Serves a request now, or after those that it is busy with. */
const takeIn = (talk: Talk, request: Request) => {
  if (!talk.isBusy) return void serve(talk, request)
  talk.filaPedidos.push(request)
  // What was stopped holds nobody up. Only an action that has begun comes to its end.
  if (talk.chain && !talk.chain.doing && talk.stop.signal.aborted) return talk.chain.late.abort()
  coopToast(t('Recebido — vou atender assim que terminar o atendimento atual.'))
}

/**
 * Sends what the person says, with the files that they pasted, and answers whether that went. While something is being done, it
 * gives that a new direction.
 */
export const enviarConcierge = (texto: string): boolean => {
  const { talk } = state.concierge
  if (!(texto || talk.colados.length) || services.guests?.coopGuestBloqueiaPrompt()) return false
  const copied = talk.copied.splice(0).join('\n')
  const files = talk.colados.splice(0)
  const content = juntarColadosAoConteudo(texto, files)
  const names = files.map(({ name }) => name).join(', ')
  const shown = [texto, names && `[${t('Arquivo colado')}: ${names}]`].filter(Boolean).join('\n')
  talk.lines.push({ role: 'user', content: shown })
  talk.offers = undefined
  for (const word of texto.split(/[\s"'<>()]+/)) {
    const address = addressOf(word.replace(/[.,;:!?]+$/, ''))
    if (address && !copied.includes(word)) talk.addresses.add(address)
  }
  if (files.length || copied) talk.read.add('elsewhere')
  const request: Request = { texto: withoutActions(texto), content, aim: { thread: activeThread() } }
  if (talk.chain && !talk.stop.signal.aborted) talk.chain.steers.push(request)
  else takeIn(talk, request)
  redraw()
  return true
}

/** The person clicks an action. Where it waited for that, what it is a part of goes on with it. */
export const clickAction = (card: ActionCard) => {
  const { talk } = state.concierge
  if (!card.waits || card.status !== 'proposta' || talk.isBusy) return void executarAcao(card)
  card.isAllowed = true
  takeIn(talk, card.waits)
}

/** Asks once more what had no answer. */
export const tryAgain = (answer: Answer) => {
  const { talk } = state.concierge
  if (!answer.again) return
  talk.lines = talk.lines.filter(line => line !== answer)
  takeIn(talk, answer.again)
  redraw()
}
