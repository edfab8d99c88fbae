import { sendWords } from '../chat/send'
import type { Answered } from '../chat/turn'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { editPlan, saveEdits } from './edit'
import { estruturaParaTexto, PLAY, planOf } from './plan'

declare module '../threads/message' {
  interface ChatMessage {
    /** Set on a prompt that runs a plan: the id of the plan's message, and what its `executado` becomes. */
    runs?: { mid: string; executado: string }
  }
}

const run = async (thread: Thread, message: ChatMessage, executado: string, words: string) => {
  const revealsPlan = services.coop?.isInRoom(thread) && services.coop.isOwn(thread, message)
  const question = t('Só você lê esta estrutura. Para executar aqui, o texto dela aparece para todos na sala.')
  if (revealsPlan && !(await sure(question, t('Mostrar e executar')))) return
  const text = `${PLAY} ${words}\n${estruturaParaTexto(planOf(message))}`
  return sendWords(thread, text, { runs: { mid: message.mid, executado } })
}

export const executarEstrutura = (thread: Thread, message: ChatMessage) =>
  run(
    thread,
    message,
    'completa',
    'Executar análise completa da estrutura abaixo — responda cada ramo com um título próprio e consolide a conclusão ao final.\n',
  )

export const executarRamoEstrutura = (thread: Thread, message: ChatMessage, at: number) => {
  const { nome, detalhe } = planOf(message).ramos[at]
  return run(
    thread,
    message,
    `ramo: ${nome}`,
    `Responda SOMENTE o ramo "${nome}" da estrutura combinada${detalhe && ` (${detalhe})`}. Profundidade completa neste ângulo.\n\nContexto da estrutura:`,
  )
}

/** Notes on a plan what was run, once the answer is complete. */
export const noteRun = ({ request: { thread }, message }: Answered) => {
  const before = thread!.messages.slice(0, thread!.messages.indexOf(message))
  const runs = before.findLast(({ role }) => role === 'user')?.runs
  const planned = runs && before.find(({ mid }) => mid === runs.mid)
  if (!planned?.estrutura) return
  editPlan(thread!, planned, () => ({ executado: runs!.executado }))
  saveEdits()
}
