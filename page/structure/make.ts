import { callLocalLLM } from '../chat/client'
import { type RequestError, reasonOf } from '../chat/errors'
import { type ApiMessage, askWithShorterHistory, construirApiMessagesChat } from '../chat/history'
import { progressLine } from '../chat/progress'
import type { Prompt } from '../chat/prompt'
import { type Turn, takeTurn } from '../chat/turn'
import { now } from '../kernel/clock'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { coopToast } from '../kernel/toast'
import { skillsAtivasNomes, skillsTextoParaPrompt } from '../skills/prompt'
import { type ChatMessage, isPrompt, newAnswer } from '../threads/message'
import { addLog, type Thread } from '../threads/thread'
import { parseEstruturaCommand } from './command'
import { continuationDirective, ESTRUTURA_DIRECTIVE } from './directives'
import { parseEstruturaJson } from './parse'
import { estruturaDeDados, planFields, planOf, plansIn } from './plan'

/** How long a model may take to make a plan, in ms. */
const TIMEOUT_MS = 120_000

const NO_JSON =
  'A resposta acima não veio em JSON válido. Responda AGORA somente o JSON no formato pedido — sem markdown, sem cercas, sem comentários.'

/** Asks a model for a plan. If its answer can't be read as one, it gets a second chance. Null if that fails too. */
const gerarEstrutura = async ({ thread, request }: Turn, messages: ChatMessage[], signal: AbortSignal) => {
  const latest = plansIn(messages).at(-1)
  const instructions = [
    skillsTextoParaPrompt('estrutura', thread, messages.findLast(isPrompt)),
    latest && continuationDirective(planOf(latest)),
    ESTRUTURA_DIRECTIVE,
  ].filter(text => !!text)
  let question: ApiMessage[] = [
    ...construirApiMessagesChat(thread, messages),
    ...instructions.map(text => ({ role: 'system' as const, content: text! })),
  ]
  const answer = await askWithShorterHistory(request, question, shorter => {
    question = shorter
    return callLocalLLM(question, request, signal)
  })
  const plan = parseEstruturaJson(answer)
  if (plan) return plan
  const quoted = answer.slice(0, 600) || '(resposta vazia)'
  const secondAnswer = await callLocalLLM(
    [...question, { role: 'assistant', content: quoted }, { role: 'user', content: NO_JSON }],
    request,
    signal,
  )
  const secondPlan = parseEstruturaJson(secondAnswer)
  if (!secondPlan) console.warn('[Modo Estrutura] JSON não aproveitável recebido:', secondAnswer)
  return secondPlan
}

const PHASES = [
  'metaprompting em andamento',
  'metaprompting em andamento · mapeando o pedido',
  'separando o pedido em temas e ramos de análise',
  'levantando perguntas-chave',
  'ligando decisões e próximos passos',
]
const PHASE_MS = 4000

/** When the current plan was begun (`Date.now()`). */
let startedAt = 0

export const planProgressLine = () => {
  const phase = Math.floor((Date.now() - startedAt) / PHASE_MS) % PHASES.length
  return progressLine({ icon: 'network', text: t(PHASES[phase]), began: startedAt })
}

/** Has the model make a plan from the conversation before a message. Resolves to the fields for that message. */
const planFor = async (turn: Turn, message: ChatMessage) => {
  const { messages } = turn.thread
  const earlier = messages.slice(0, messages.indexOf(message))
  const before = services.coop?.messagesForModel(turn.thread, earlier) ?? earlier
  const late = AbortSignal.timeout(TIMEOUT_MS)
  const plan = await gerarEstrutura(turn, before, AbortSignal.any([turn.signal, late])).catch((error: RequestError) => {
    turn.signal.throwIfAborted()
    const erro = late.aborted ? { text: 'o plano não ficou pronto a tempo. Tente reenviar o pedido.' } : reasonOf(error)
    throw translatedError('Modo Estrutura: {erro}', { erro })
  })
  if (!plan) throw translatedError('O Modo Estrutura não conseguiu montar o plano desta vez. Tente reenviar o pedido.')
  const { editTimes, ...old } = planOf(message)
  return planFields({
    ...old,
    ...plan,
    ...(old.ramos.length && { refeitoTs: now() }),
    executado: '',
    continuacao: plansIn(before).length > 0,
    skills: skillsAtivasNomes('estrutura', turn.thread),
  })
}

/** Gives a message a new plan. If that fails, its old plan stays. */
const makePlan = (thread: Thread, message: ChatMessage) => {
  startedAt = Date.now()
  return takeTurn(
    thread,
    async turn => {
      const old = planOf(message).ramos.length ? { ...message } : undefined
      // After a failure, the content is its reason.
      if (!old) message.content = ''
      delete message.failure
      delete message.failureWords
      const timer = setInterval(redraw, PHASE_MS)
      const work = () =>
        planFor(turn, message).finally(() => {
          clearInterval(timer)
          // Meanwhile, the old plan may have been edited on another device, or by others in the room.
          if (old) Object.assign(old, planFields(planOf(message)))
        })
      const isMade = await turn.write(message, work, old)
      if (isMade) {
        services.coop?.afterPlanEdit(message, true)
        addLog(thread, 'comment', 'Estrutura gerada (Modo Estrutura)')
      }
      return null
    },
    'estrutura',
    message,
  )
}

/** Answers a prompt with a plan. */
export const requestEstruturaResponse = ({ thread, text }: Prompt) => {
  const prompt = parseEstruturaCommand(text)?.clean ?? text
  const estrutura = estruturaDeDados({ prompt })
  return makePlan(thread, newAnswer({ isHtml: true, estrutura }))
}

/** Says that only the owner of a room's plan can run it. */
export const ownerOnlyText = (ownerName?: string) =>
  t('Só {nome} pode dar o OK e executar a análise.', { nome: ownerName || t('quem criou o card') })

/** Replaces a plan by a new one. In a room, only the plan's owner can do that. */
export const refazerEstrutura = async (message: ChatMessage, thread: Thread) => {
  const sharing = services.coop?.planSharing(message)
  if (sharing?.isMine === false) return coopToast(ownerOnlyText(sharing.ownerName))
  await makePlan(thread, message)
}
