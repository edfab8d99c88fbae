import { SYSTEM } from '../../common/concierge'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { activeThread } from '../threads/thread'
import { pedirAoBackend } from './ask'
import { runChain } from './chain'
import { juntarColadosAoConteudo } from './files'
import { promessaSemAcao } from './markers'
import { addressOf } from './outside'
import type { Answer, Request, Talk } from './talk'

const NUDGE_PROMESSA = `${SYSTEM} Sua última resposta prometeu executar uma ação, mas não trouxe nenhum marcador de ação, então nada foi executado: texto sozinho não executa nada. Envie a resposta de novo agora com os marcadores da ação prometida, por exemplo [[ACAO:ligar-tracker]], [[ACAO:enviar-prompt::texto]] ou [[ACAO:buscar-imagem::termo]]. Se não for agir, explique o caminho manual sem prometer nada.`

/** Has the model answer a request, and does what it asks for. Gives back what came too late for that. */
const attend = async (talk: Talk, request: Request): Promise<Request[]> => {
  talk.offers = false
  // Whoever closed it meanwhile waits for this answer.
  state.concierge.isShown = true
  talk.historico.push({ role: 'user', content: request.content })
  let answer = await pedirAoBackend(talk, request.aim)
  if (answer.failure !== undefined) answer.again = request
  else if (!answer.actions.length && promessaSemAcao(answer.content)) {
    talk.historico.push({ role: 'user', content: NUDGE_PROMESSA })
    answer = await pedirAoBackend(talk, request.aim)
  }
  return answer.actions.length ? runChain(talk, request, answer.actions) : []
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
  redraw()
}

/** Sends what the person says, with the files that they pasted. While something is being done, it gives that a new direction. */
export const enviarConcierge = (texto: string) => {
  const { talk } = state.concierge
  if (!(texto || talk.colados.length) || services.guests?.coopGuestBloqueiaPrompt()) return
  const files = talk.colados.splice(0)
  const content = juntarColadosAoConteudo(texto, files)
  const names = files.map(({ name }) => name).join(', ')
  const shown = [texto, names && `[${t('Arquivo colado')}: ${names}]`].filter(Boolean).join('\n')
  talk.lines.push({ role: 'user', content: shown })
  talk.offers = false
  for (const word of texto.split(/[\s"'<>()]+/)) {
    const address = addressOf(word.replace(/[.,;:!?]+$/, ''))
    if (address) talk.addresses.add(address)
  }
  if (files.length) talk.hasOutside = true
  const request: Request = { texto, content, aim: { thread: activeThread() } }
  if (talk.chain && !talk.chain.stop.signal.aborted) talk.chain.steers.push(request)
  else if (talk.isBusy) {
    talk.filaPedidos.push(request)
    coopToast(t('Recebido — vou atender assim que terminar o atendimento atual.'))
  } else void serve(talk, request)
  redraw()
}

/** Asks once more what had no answer. */
export const tryAgain = (answer: Answer) => {
  const { talk } = state.concierge
  if (!answer.again || talk.isBusy) return
  talk.lines = talk.lines.filter(line => line !== answer)
  void serve(talk, answer.again)
}
