import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { type ChatMessage, hasFailed } from '../threads/message'

export interface Branch {
  nome: string
  detalhe: string
}

/** A plan that a model proposes before it answers. People can edit it. The fields are named as in stored threads. */
export interface StructurePlan {
  /** The approach. `plansIn` leaves out a plan without one. */
  resumo: string
  /** The branch of an earlier plan that this one deepens, as the model named it. */
  tema: string
  ramos: Branch[]
  perguntas: string[]
  passos: string[]
  /** What was run last: "completa" for all of it, or "ramo: " and the name of a branch. */
  executado: string
  /** The thread had a plan before this one. */
  continuacao: boolean
  /** The request that the plan is for. */
  prompt: string
  /** When this plan took the place of another, in ms. Answers from before are the other one's. */
  refeitoTs?: number
  /** The names of the skills that were active when the plan was made. */
  skills?: string[]
  /** When each text was last changed since the plan was made, in ms, by its place, such as "ramos/2/nome". */
  editTimes?: Record<string, number>
  /** Fields that rooms and newer versions add are kept. */
  [field: string]: unknown
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')
/** The items of a list, which may have gaps if two people have changed a room's plan at the same time. */
const list = (value: unknown): unknown[] => (value && typeof value === 'object' ? Object.values(value) : [])

/** Completes a plan that was stored or received: rooms and other versions leave out empty fields. */
export const estruturaDeDados = (data: unknown): StructurePlan => {
  const plan = (data ?? {}) as Partial<StructurePlan>
  return {
    ...plan,
    resumo: text(plan.resumo),
    tema: text(plan.tema),
    ramos: (list(plan.ramos) as Partial<Branch>[]).map(branch => ({
      nome: text(branch?.nome),
      detalhe: text(branch?.detalhe),
    })),
    perguntas: list(plan.perguntas).map(text),
    passos: list(plan.passos).map(text),
    executado: text(plan.executado),
    continuacao: !!plan.continuacao,
    prompt: text(plan.prompt),
  }
}

export const planOf = ({ estrutura }: ChatMessage) => estruturaDeDados(estrutura)

/** The messages that contain a conversation's plans, in their order, without hidden, failed and unfinished ones. */
export const plansIn = (messages: ChatMessage[]) =>
  messages.filter(message => message.estrutura && !message.inactive && !hasFailed(message) && planOf(message).resumo)

const HEAD = '== ESTRUTURA =='

/** A plan as text: what models, exports and the clipboard get. */
export const estruturaParaTexto = ({ resumo, ramos, perguntas, passos }: StructurePlan) =>
  [
    HEAD,
    `Abordagem: ${resumo}`,
    'Ramos de análise:',
    ...ramos.map(({ nome, detalhe }) => `  • ${nome}${detalhe && ` — ${detalhe}`}`),
    ...(perguntas.length ? ['Perguntas-chave:', ...perguntas.map(one => `  ? ${one}`)] : []),
    ...(passos.length ? ['Próximos passos:', ...passos.map(one => `  → ${one}`)] : []),
  ].join('\n')

/** The beginning of prompts that run a plan. Existing threads have it too, so it can't change. */
export const RUN_PREFIX = '▶️'

/** Whether a prompt runs a plan. This looks at the text, since a room sends others nothing else of it. */
export const isPlanRun = ({ role, content = '' }: ChatMessage) =>
  role === 'user' && content.startsWith(RUN_PREFIX) && content.includes(`\n${HEAD}\n`)

/** What `executado` says, in the person's language. */
export const executedLabel = (executado: string) =>
  executado === 'completa' ? t('completa') : t('ramo: {nome}', { nome: executado.replace(/^ramo: /, '') })

/** The fields of a message with a plan: the plan itself, and its text for everything that only reads text. */
export const planFields = (estrutura: StructurePlan) => ({ estrutura, content: estruturaParaTexto(estrutura) })

/** A plan with each of its texts replaced by what `change` returns for it and its place. */
export const withTexts = (plan: StructurePlan, change: (text: string, place: string) => string): StructurePlan => {
  const items = (name: 'perguntas' | 'passos') => plan[name].map((text, at) => change(text, `${name}/${at}`))
  return {
    ...plan,
    resumo: change(plan.resumo, 'resumo'),
    ramos: plan.ramos.map(({ nome, detalhe }, at) => ({
      nome: change(nome, `ramos/${at}/nome`),
      detalhe: change(detalhe, `ramos/${at}/detalhe`),
    })),
    perguntas: items('perguntas'),
    passos: items('passos'),
    executado: change(plan.executado, 'executado'),
  }
}

export const textsOf = (plan: StructurePlan) => {
  const texts: Record<string, string> = {}
  withTexts(plan, (text, place) => {
    texts[place] = text
    return text
  })
  return texts
}

/** Changes the plan of a message, and notes when each text was changed. */
export const setPlan = (message: ChatMessage, plan: StructurePlan) => {
  const texts = textsOf(plan)
  const before = message.estrutura ? textsOf(planOf(message)) : texts
  const editTimes = { ...plan.editTimes }
  for (const place in texts) {
    // The clock of the device that made the last change may have been ahead.
    if (place in before && texts[place] !== before[place])
      editTimes[place] = Math.max(now(), (editTimes[place] ?? 0) + 1)
  }
  Object.assign(message, planFields({ ...plan, editTimes }))
}
