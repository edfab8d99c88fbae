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

export const setPlan = (message: ChatMessage, plan: StructurePlan) => void Object.assign(message, planFields(plan))
