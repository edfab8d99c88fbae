import { revealAll } from '../../../common/text'
import { findTool, type ToolRef } from './tools'

/** An argument that the person chooses, not the model, such as the size of a picture. */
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

/** The values that a tool's schema lists for each argument. The schema comes from the server and may contain anything. */
const valuesOf = (target: ToolRef) => {
  const { properties } = findTool(target)?.schema ?? {}
  return Object.entries(properties ?? {}).map(([param, property]) => {
    const values: unknown = (property as { enum?: unknown } | null)?.enum
    const usable = Array.isArray(values) ? values.filter(value => ['string', 'number'].includes(typeof value)) : []
    return { param, values: usable as (string | number)[] }
  })
}

/** What the person is asked before this tool runs. */
export const mcpAgentPerguntasDaTool = (target: ToolRef): McpPreCallQuestion[] =>
  valuesOf(target).flatMap(({ param, values }) => {
    const rotulo = MCP_PERGUNTA_PADROES.find(([names]) => names.test(param))?.[1]
    return rotulo && values.length >= 2 && values.length <= 12 ? { param, rotulo, opcoes: values.map(String) } : []
  })

interface QuestionedCall extends ToolRef {
  args: Record<string, unknown>
  perguntas?: McpPreCallQuestion[]
  /** What the person picked, by parameter. */
  sel?: Record<string, string>
}

/** The option that is used: the person's choice, or else the model's, or else the first one. */
export const chosenOption = ({ param, opcoes }: McpPreCallQuestion, { sel, args }: QuestionedCall) =>
  sel?.[param] ?? opcoes.find(option => option === String(args[param])) ?? opcoes[0]

/** The arguments that the tool gets: the model's with the person's choices, in the types of the schema. */
export const answeredArgs = (call: QuestionedCall): Record<string, unknown> => {
  const allowed = call.perguntas?.length ? valuesOf(call) : []
  const answers = (call.perguntas ?? []).map(question => {
    const option = chosenOption(question, call)
    const values = allowed.find(({ param }) => param === question.param)?.values
    return [question.param, values?.find(value => String(value) === option) ?? option]
  })
  return { ...call.args, ...Object.fromEntries(answers) }
}

/** The arguments as the person sees them before approving, with invisible characters made visible. */
export const argsText = (call: QuestionedCall) => revealAll(JSON.stringify(answeredArgs(call), null, 2))
