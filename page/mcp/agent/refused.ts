import { isTooLong, type Tool, toolsMeant } from '../../../common/completions'
import { isRecord } from '../../../common/record'
import type { RequestError } from '../../chat/errors'
import type { ModelRequest } from '../../chat/request'

/* APIs accept different JSON Schemas, and refuse a whole request because of one tool. */

/** Reduces a schema to the few keywords that every API accepts. */
const plain = (schema: unknown, depth = 0): Record<string, unknown> => {
  if (!isRecord(schema) || depth > 10) return { type: 'string' }
  const { type, description, properties, required, items, enum: values, anyOf, oneOf } = schema
  const choices = [anyOf, oneOf].flat().filter(one => isRecord(one) && one.type !== 'null')
  if (choices.length) return { ...plain(choices[0], depth + 1), ...(description ? { description } : {}) }
  const known = [type].flat().find(name => typeof name === 'string' && name !== 'null')
  const named = known ?? (items ? 'array' : values ? 'string' : 'object')
  const isWords = Array.isArray(values) && values.length > 0 && values.every(value => typeof value === 'string')
  return {
    type: named,
    ...(typeof description === 'string' && { description }),
    ...(named === 'string' && isWords && { enum: values }),
    ...(named === 'array' && { items: plain(items, depth + 1) }),
    ...(named === 'object' && {
      properties: Object.fromEntries(
        Object.entries(isRecord(properties) ? properties : {}).map(([key, one]) => [key, plain(one, depth + 1)]),
      ),
      ...(Array.isArray(required) && { required }),
    }),
  }
}

const plainly = ({ type, function: { parameters, ...about } }: Tool): Tool => ({
  type,
  function: { ...about, parameters: plain(parameters) },
})

/** What each model's API has refused before: the tools to leave out, and whether it needs plain schemas. */
const learnt = new Map<string, { left: Set<string>; isPlain?: boolean }>()

const printed = (tool: Tool) => JSON.stringify(tool.function)

const learntOf = ({ channel, provider, model }: ModelRequest) => {
  const name = `${channel} ${provider} ${model}`
  const known = learnt.get(name) ?? { left: new Set<string>() }
  learnt.set(name, known)
  return known
}

/** The tools in a form that the request's API accepts, as far as that is known. */
export const acceptable = (tools: Tool[], request: ModelRequest): Tool[] => {
  const { left, isPlain } = learntOf(request)
  const taken = tools.filter(tool => !left.has(printed(tool)))
  return isPlain ? taken.map(plainly) : taken
}

/** Learns from an error which tools to leave out, and returns them. Null if it isn't about tools, or nothing more can be done. */
export const learnFrom = (error: RequestError, tools: Tool[], request: ModelRequest): Tool[] | null => {
  const { message, status = 0, code } = error
  if (code || isTooLong(message) || status < 400 || status === 401 || status === 403 || status === 429) return null
  const known = learntOf(request)
  const meant = toolsMeant(message, acceptable(tools, request))
  const names = new Set(meant.map(tool => tool.function.name))
  const out = tools.filter(tool => names.has(tool.function.name) && !known.left.has(printed(tool)))
  for (const tool of out) known.left.add(printed(tool))
  if (out.length) return out
  if (known.isPlain || !/schema|tool|function|parameter|propert/i.test(message)) return null
  known.isPlain = true
  return []
}
