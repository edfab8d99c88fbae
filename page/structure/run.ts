import { sendButtonText } from '../chat/send'
import type { CompleteAnswer } from '../chat/turn'
import { askConfirmation } from '../kernel/dialog'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { type ChatMessage, isPrompt } from '../threads/message'
import type { Thread } from '../threads/thread'
import { editPlan, saveEdits } from './edit'
import { estruturaParaTexto, planOf, RUN_PREFIX } from './plan'

declare module '../threads/message' {
  interface ChatMessage {
    /** Set on a prompt that runs a plan: the id of the plan's message, and what its `executado` becomes. */
    runs?: { mid: string; executado: string }
  }
}

const run = async (thread: Thread, message: ChatMessage, executado: string, instruction: string) => {
  const revealsPlan = services.coop?.isInRoom(thread) && services.coop.isUnshared(thread, message)
  const question = t('Só você lê esta estrutura. Para executar aqui, o texto dela aparece para todos na sala.')
  if (revealsPlan && !(await askConfirmation(question, t('Mostrar e executar')))) return
  const text = `${RUN_PREFIX} ${instruction}\n${estruturaParaTexto(planOf(message))}`
  return sendButtonText(thread, text, { runs: { mid: message.mid, executado } })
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
export const noteRun = ({ request: { thread }, message }: CompleteAnswer) => {
  const earlier = thread!.messages.slice(0, thread!.messages.indexOf(message))
  const { runs, ts } = earlier.findLast(isPrompt) ?? {}
  const planned = runs && earlier.find(({ mid }) => mid === runs.mid)
  // On another device, a new plan may have taken the place of the one that was run.
  if (!planned?.estrutura || ts! < (planOf(planned).refeitoTs ?? 0)) return
  editPlan(thread!, planned, () => ({ executado: runs!.executado }))
  saveEdits()
}
