import { callLocalLLM } from '../chat/client'
import { type RequestError, reasonOf } from '../chat/errors'
import { type ApiMessage, askWithLess, construirApiMessagesChat } from '../chat/history'
import { progressLine } from '../chat/progress'
import type { Prompt } from '../chat/prompt'
import { type Turn, takeTurn } from '../chat/turn'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { skillsAtivasNomes, skillsTextoParaPrompt } from '../skills/prompt'
import { type ChatMessage, newAnswer } from '../threads/message'
import { addLog, type Thread } from '../threads/thread'
import { parseEstruturaCommand } from './command'
import { continuation, ESTRUTURA_DIRECTIVE } from './directives'
import { parseEstruturaJson } from './parse'
import { estruturaDeDados, planFields, planOf, plansIn } from './plan'

/** How long a model may take to make a plan, in ms. */
const LONGEST = 120_000

const NO_JSON =
  'A resposta acima não veio em JSON válido. Responda AGORA somente o JSON no formato pedido — sem markdown, sem cercas, sem comentários.'

/** Asks a model for a plan. If its answer can't be read as one, it gets a second chance. Null if that fails too. */
const gerarEstrutura = async ({ thread, request }: Turn, messages: ChatMessage[], signal: AbortSignal) => {
  const latest = plansIn(messages).at(-1)
  const told = [
    skillsTextoParaPrompt('estrutura', thread),
    latest && continuation(planOf(latest)),
    ESTRUTURA_DIRECTIVE,
  ].filter(text => !!text)
  let question: ApiMessage[] = [
    ...construirApiMessagesChat(thread, messages),
    ...told.map(text => ({ role: 'system' as const, content: text! })),
  ]
  const answer = await askWithLess(request, question, shorter => {
    question = shorter
    return callLocalLLM(question, request, signal)
  })
  const plan = parseEstruturaJson(answer)
  if (plan) return plan
  const said = answer.slice(0, 600) || '(resposta vazia)'
  const again = await callLocalLLM(
    [...question, { role: 'assistant', content: said }, { role: 'user', content: NO_JSON }],
    request,
    signal,
  )
  const second = parseEstruturaJson(again)
  if (!second) console.warn('[Modo Estrutura] JSON não aproveitável recebido:', again)
  return second
}

const PHASES = [
  'metaprompting em andamento',
  'metaprompting em andamento · mapeando o pedido',
  'separando o pedido em temas e ramos de análise',
  'levantando perguntas-chave',
  'ligando decisões e próximos passos',
]
const PHASE = 4000

/** When the current plan was begun (`Date.now()`). */
let began = 0

export const makingLine = () => {
  const phase = Math.floor((Date.now() - began) / PHASE) % PHASES.length
  return progressLine({ icon: 'network', text: t(PHASES[phase]), began })
}

/** Has a plan made from what was said before a message. Resolves to the fields for that message. */
const planFor = async (turn: Turn, message: ChatMessage) => {
  const { messages } = turn.thread
  const all = messages.slice(0, messages.indexOf(message))
  const before = services.coop?.heard(turn.thread, all) ?? all
  const late = AbortSignal.timeout(LONGEST)
  const plan = await gerarEstrutura(turn, before, AbortSignal.any([turn.signal, late])).catch((error: RequestError) => {
    turn.signal.throwIfAborted()
    const erro = late.aborted ? { text: 'o plano não ficou pronto a tempo. Tente reenviar o pedido.' } : reasonOf(error)
    throw failure('Modo Estrutura: {erro}', { erro })
  })
  if (!plan) throw failure('O Modo Estrutura não conseguiu montar o plano desta vez. Tente reenviar o pedido.')
  return planFields({
    ...planOf(message),
    ...plan,
    executado: '',
    continuacao: plansIn(before).length > 0,
    skills: skillsAtivasNomes('estrutura', turn.thread),
  })
}

/** Gives a message a new plan. If that fails, its old plan stays. */
const make = (thread: Thread, message: ChatMessage) =>
  takeTurn(
    thread,
    async turn => {
      const old = planOf(message).ramos.length ? { ...message } : undefined
      delete message.failure
      delete message.failureWords
      began = Date.now()
      const moving = setInterval(redraw, PHASE)
      const isMade = await turn.write(message, () => planFor(turn, message), old).finally(() => clearInterval(moving))
      if (isMade) {
        services.coop?.planChanged(message, true)
        addLog(thread, 'comment', 'Estrutura gerada (Modo Estrutura)')
      }
      return null
    },
    'estrutura',
    message,
  )

/** Answers a prompt with a plan. */
export const requestEstruturaResponse = ({ thread, text }: Prompt) => {
  const prompt = parseEstruturaCommand(text)?.clean ?? text
  const estrutura = estruturaDeDados({ prompt })
  return make(thread, newAnswer({ isHtml: true, estrutura }))
}

/** Says why only the owner of a plan in a room can run it. */
export const ownersOnly = (ownerName?: string) =>
  t('Só {nome} pode dar o OK e executar a análise.', { nome: ownerName || t('quem criou o card') })

/** Replaces a plan by a new one. In a room, only the plan's owner can do that. */
export const refazerEstrutura = async (message: ChatMessage, thread: Thread) => {
  const sharing = services.coop?.planSharing(message)
  if (sharing?.isMine === false) return coopToast(ownersOnly(sharing.ownerName))
  await make(thread, message)
}
