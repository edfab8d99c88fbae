import { inSight } from '../../../common/text'
import { described, type Target } from './tools'

/** Something that the person decides and not the model: which of a tool's own models runs, or how large a picture is. */
export interface McpPreCallQuestion {
  /** The argument's name. */
  param: string
  /** Portuguese; translated when shown. */
  rotulo: string
  opcoes: string[]
}

const MCP_PERGUNTA_PADROES: [RegExp, string][] = [
  [/^(model|engine|ia|provider|backend|diffusion_model|image_model)$/i, 'Qual IA usar?'],
  [/^(size|resolution|dimensions?|image_size|resolucao|output_size)$/i, 'Qual tamanho de imagem?'],
  [/^(aspect_ratio|ratio|aspect|formato)$/i, 'Qual formato (proporção)?'],
  [/^(style|estilo)$/i, 'Qual estilo?'],
]

/** What a tool's schema lets each argument be, where it names that. A schema may hold anything. */
const valuesOf = (target: Target) => {
  const { properties } = described(target)?.schema ?? {}
  return Object.entries(properties ?? {}).map(([param, property]) => {
    const values: unknown = (property as { enum?: unknown } | null)?.enum
    const named = Array.isArray(values) ? values.filter(value => ['string', 'number'].includes(typeof value)) : []
    return { param, values: named as (string | number)[] }
  })
}

/** What the person is asked before this tool runs. */
export const mcpAgentPerguntasDaTool = (target: Target): McpPreCallQuestion[] =>
  valuesOf(target).flatMap(({ param, values }) => {
    const rotulo = MCP_PERGUNTA_PADROES.find(([names]) => names.test(param))?.[1]
    return rotulo && values.length >= 2 && values.length <= 12 ? { param, rotulo, opcoes: values.map(String) } : []
  })

interface Asking extends Target {
  args: Record<string, unknown>
  perguntas?: McpPreCallQuestion[]
  /** What the person picked, by parameter. */
  sel?: Record<string, string>
}

/** The option that runs: what the person picked, or else what the model wanted, or else the first one. */
export const chosenOption = ({ param, opcoes }: McpPreCallQuestion, { sel, args }: Asking) =>
  sel?.[param] ?? opcoes.find(option => option === String(args[param])) ?? opcoes[0]

/** The arguments with the person's answers in them, in the types of the schema: what runs. */
export const answeredArgs = (call: Asking): Record<string, unknown> => {
  const known = call.perguntas?.length ? valuesOf(call) : []
  const answers = (call.perguntas ?? []).map(question => {
    const option = chosenOption(question, call)
    const values = known.find(({ param }) => param === question.param)?.values
    return [question.param, values?.find(value => String(value) === option) ?? option]
  })
  return { ...call.args, ...Object.fromEntries(answers) }
}

/** What runs, for whoever approves it: nothing of it is hidden by other signs. */
export const argsText = (call: Asking) => inSight(JSON.stringify(answeredArgs(call), null, 2))
