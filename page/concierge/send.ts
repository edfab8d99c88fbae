import { SYSTEM_PREFIX } from '../../common/concierge'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { coopToast } from '../kernel/toast'
import { listedThreads } from '../threads/cards'
import { activeThread } from '../threads/thread'
import { pedirAoBackend } from './ask'
import { ACOES } from './catalogue'
import { hasActions, runChain } from './chain'
import { juntarColadosAoConteudo } from './files'
import { heldActions } from './held-actions'
import { promessaSemAcao, withoutActions } from './markers'
import { wordsOf } from './own-words'
import { executarAcao } from './perform'
import { type ActionCard, type Answer, addNotice, concierge, NOTHING_DONE, type Talk, type UserRequest } from './talk'
import { addressOf } from './web-actions'

const NUDGE_PROMESSA = `${SYSTEM_PREFIX} Sua última resposta parece dizer que você faz ou fez algo, mas não trouxe nenhum marcador de ação, então nada foi executado: texto sozinho não executa nada. Se queria agir, envie agora os marcadores, por exemplo [[ACAO:ligar-tracker]], [[ACAO:enviar-prompt::texto]] ou [[ACAO:buscar-imagem::termo]]. Se espera uma resposta da pessoa, ou não havia nada a fazer, responda só "nada": a pessoa já leu a resposta e não vê esta mensagem.`

/** Whether an answer claims to act, but has no actions. */
const onlyClaimsToAct = (answer: Answer) =>
  answer.failure === undefined && !hasActions(answer) && promessaSemAcao(answer.content)

/**
 * Asks the model, without people seeing it, whether it meant to act when its answer only claimed to. If the new answer has no
 * actions either, the first one stands. If it claims the same again, the person is told that nothing was done.
 */
const askIntent = async (talk: Talk, request: UserRequest, promised: Answer, stop: AbortSignal): Promise<Answer> => {
  const oldHistory = [...talk.historico]
  const answer = await pedirAoBackend(talk, { ...request, content: NUDGE_PROMESSA, promised }, stop)
  if (hasActions(answer) || answer.failure !== undefined || stop.aborted) return answer
  if (onlyClaimsToAct(answer)) addNotice(talk, NOTHING_DONE)
  else talk.historico = oldHistory
  return answer
}

/** Has the model answer a request, and carries out its actions. Resolves to directions that came too late for these. */
const handleRequest = async (talk: Talk, request: UserRequest): Promise<UserRequest[]> => {
  talk.offers = undefined
  // The person may have closed the concierge meanwhile: it opens in its corner.
  if (!concierge.isShown) Object.assign(concierge, { isShown: true, floats: true })
  talk.stop = new AbortController()
  const stop = AbortSignal.any([talk.end.signal, talk.stop.signal])
  const { firstActions, promised, ...plainRequest } = request
  if (firstActions) return runChain(talk, plainRequest, { actions: firstActions, impossible: [] }, stop)
  let answer = promised ?? (await pedirAoBackend(talk, plainRequest, stop))
  if (onlyClaimsToAct(answer) && !stop.aborted) answer = await askIntent(talk, plainRequest, answer, stop)
  return hasActions(answer) ? runChain(talk, plainRequest, answer, stop) : []
}

/** Has screen readers announce that the concierge is done, and which actions wait for a click. */
const announceEnd = (talk: Talk) => {
  const last = talk.lines.findLast(line => line.role === 'ai' || line.role === 'notice')
  if (talk.end.signal.aborted || !last) return
  const waits = heldActions(talk).map(({ id }) => t(ACOES[id].rotulo))
  if (waits.length) announce(t('O Concierge espera por você: {acoes}', { acoes: waits.join(', ') }))
  else if (last.role === 'notice') announce(t(last.content))
  else if (last.failure !== undefined) announce(t('Não consegui falar com o assistente. Tente novamente.'))
  else announce(t('O Concierge respondeu.'))
}

/** Handles a request, and then those that have come meanwhile. */
const serve = async (talk: Talk, request: UserRequest) => {
  talk.isBusy = true
  talk.filaPedidos.push(request)
  while (talk.filaPedidos.length && !talk.end.signal.aborted) {
    const late = await handleRequest(talk, talk.filaPedidos.shift()!)
    talk.filaPedidos.unshift(...late)
  }
  talk.isBusy = false
  announceEnd(talk)
  redraw()
}

/** Handles a request now, or after those that are being handled. */
const queueRequest = (talk: Talk, request: UserRequest) => {
  if (!talk.isBusy) return void serve(talk, request)
  talk.filaPedidos.push(request)
  // A stopped chain doesn't delay the next request, unless one of its actions is still being completed.
  if (talk.chain && !talk.chain.doing && talk.stop.signal.aborted) return talk.chain.answerAbort.abort()
  coopToast(t('Recebido — vou atender assim que terminar o atendimento atual.'))
}

/**
 * Sends the person's text and the files that they pasted. Returns whether it was sent. If a chain of actions is running, the text
 * gives it a new direction.
 */
export const enviarConcierge = (texto: string): boolean => {
  const { talk } = concierge
  if (!(texto || talk.colados.length) || services.guests?.coopGuestBloqueiaPrompt()) return false
  const pasted = talk.copied.splice(0)
  const copied = pasted.join('\n')
  // Somebody who pastes a thread's title names that thread, so the title counts as their own words.
  const foreign = pasted.filter(piece => !listedThreads().some(({ title }) => title === piece.trim()))
  const typed = foreign.reduce((text, piece) => text.replace(piece, () => ' '), texto)
  // A pasted text that was edited can't be found in the request, so none of its words count as the person's own.
  const foreignWords = new Set(wordsOf(foreign.filter(piece => !texto.includes(piece)).join('\n')))
  for (const word of wordsOf(typed)) if (!foreignWords.has(word)) talk.said.add(word)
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
  if (files.length || copied) talk.hasReadOthers = true
  const request: UserRequest = { texto: withoutActions(texto), content, aim: { thread: activeThread() } }
  if (talk.chain && !talk.stop.signal.aborted) talk.chain.steers.push(request)
  else queueRequest(talk, request)
  redraw()
  return true
}

/** Carries out actions that waited for the person's click, and then continues the chain that they are a part of. */
export const allowActions = (cards: ActionCard[]) => {
  for (const card of cards) card.isAllowed = true
  queueRequest(concierge.talk, { ...cards[0].heldRequest!, firstActions: cards })
  redraw()
}

export const clickAction = (card: ActionCard) =>
  card.heldRequest && card.status === 'proposta' ? allowActions([card]) : void executarAcao(card)

/** Repeats a request that failed. */
export const tryAgain = (answer: Answer) => {
  const { talk } = concierge
  if (!answer.again) return
  talk.lines = talk.lines.filter(line => line !== answer)
  queueRequest(talk, answer.again)
  redraw()
}
