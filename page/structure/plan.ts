import { t } from '../kernel/language'
import { type ChatMessage, hasFailed } from '../threads/message'

export interface Branch {
  nome: string
  detalhe: string
}

/** What a model proposes before it answers. People edit it on its card; its names are those of the stored record. */
export interface StructurePlan {
  /** The approach. A plan without one doesn't count among those of its thread. */
  resumo: string
  /** The branch of an earlier plan that this one deepens, as the model named it. */
  tema: string
  ramos: Branch[]
  perguntas: string[]
  passos: string[]
  /** What was carried out last: "completa", or "ramo: " and the name of one. */
  executado: string
  /** The thread had a plan before this one. */
  continuacao: boolean
  /** The request behind it. */
  prompt: string
  /** The names of the skills that took part in it. */
  skills?: string[]
  /** Fields of rooms and of newer builds travel along. */
  [field: string]: unknown
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')
/** When two people change a room's plan in one moment, a place between others may be left empty. */
const list = (value: unknown): unknown[] => (value && typeof value === 'object' ? Object.values(value) : [])

/** A whole plan from what was stored or received: other builds and rooms leave out what is empty. */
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

/** The messages that hold the plans of a conversation, in their order. Those that a rewind hid are left out. */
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

/** How the prompts begin that carry out a plan, in older threads too. */
export const PLAY = '▶️'

/** Also one of somebody else in a room, where only the text arrives. */
export const carriesOutPlan = ({ role, content = '' }: ChatMessage) =>
  role === 'user' && content.startsWith(PLAY) && content.includes(`\n${HEAD}\n`)

/** What of a plan was carried out, for people. */
export const runName = (executado: string) =>
  executado === 'completa' ? t('completa') : t('ramo: {nome}', { nome: executado.replace(/^ramo: /, '') })

/** What a message with this plan says: the plan, and the text that stands for it elsewhere. */
export const planFields = (estrutura: StructurePlan) => ({ estrutura, content: estruturaParaTexto(estrutura) })

/** Gives a message another plan. */
export const setPlan = (message: ChatMessage, plan: StructurePlan) => void Object.assign(message, planFields(plan))
