import { isTooLong, type Tool, toolsInError } from '../../../common/completions'
import { isRecord } from '../../../common/record'
import type { RequestError } from '../../chat/errors'
import type { ModelRequest } from '../../chat/request'

/* APIs accept different JSON Schemas, and refuse a whole request because of one tool. */

/** Reduces a schema to the few keywords that every API accepts. */
const simplifySchema = (schema: unknown, depth = 0): Record<string, unknown> => {
  if (!isRecord(schema) || depth > 10) return { type: 'string' }
  const { type, description, properties, required, items, enum: values, anyOf, oneOf } = schema
  const choices = [anyOf, oneOf].flat().filter(one => isRecord(one) && one.type !== 'null')
  if (choices.length) return { ...simplifySchema(choices[0], depth + 1), ...(description ? { description } : {}) }
  const ownType = [type].flat().find(name => typeof name === 'string' && name !== 'null')
  const resultType = ownType ?? (items ? 'array' : values ? 'string' : 'object')
  const isStringEnum = Array.isArray(values) && values.length > 0 && values.every(value => typeof value === 'string')
  return {
    type: resultType,
    ...(typeof description === 'string' && { description }),
    ...(resultType === 'string' && isStringEnum && { enum: values }),
    ...(resultType === 'array' && { items: simplifySchema(items, depth + 1) }),
    ...(resultType === 'object' && {
      properties: Object.fromEntries(
        Object.entries(isRecord(properties) ? properties : {}).map(([key, one]) => [
          key,
          simplifySchema(one, depth + 1),
        ]),
      ),
      ...(Array.isArray(required) && { required }),
    }),
  }
}

const withSimpleSchema = ({ type, function: { parameters, ...about } }: Tool): Tool => ({
  type,
  function: { ...about, parameters: simplifySchema(parameters) },
})

/** What each model's API has refused before: the tools to leave out, as JSON, and whether it needs simple schemas. */
const refusalsByModel = new Map<string, { refusedTools: Set<string>; needsSimpleSchemas?: boolean }>()

const toolJson = (tool: Tool) => JSON.stringify(tool.function)

const refusalsOf = ({ channel, provider, model }: ModelRequest) => {
  const key = `${channel} ${provider} ${model}`
  const refusals = refusalsByModel.get(key) ?? { refusedTools: new Set<string>() }
  refusalsByModel.set(key, refusals)
  return refusals
}

/** The tools in a form that the request's API accepts, as far as that is known. */
export const acceptedTools = (tools: Tool[], request: ModelRequest): Tool[] => {
  const { refusedTools, needsSimpleSchemas } = refusalsOf(request)
  const allowed = tools.filter(tool => !refusedTools.has(toolJson(tool)))
  return needsSimpleSchemas ? allowed.map(withSimpleSchema) : allowed
}

/**
 * Learns from an error what an API refuses. Returns the tools to leave out from now on, or an empty list if simple schemas may be
 * enough. Null if the error isn't about tools, or nothing more can be done.
 */
export const learnRefusedTools = (error: RequestError, tools: Tool[], request: ModelRequest): Tool[] | null => {
  const { message, status = 0, code } = error
  if (code || isTooLong(message) || status < 400 || status === 401 || status === 403 || status === 429) return null
  const refusals = refusalsOf(request)
  const blamed = toolsInError(message, acceptedTools(tools, request))
  const names = new Set(blamed.map(tool => tool.function.name))
  const newlyRefused = tools.filter(tool => names.has(tool.function.name) && !refusals.refusedTools.has(toolJson(tool)))
  for (const tool of newlyRefused) refusals.refusedTools.add(toolJson(tool))
  if (newlyRefused.length) return newlyRefused
  if (refusals.needsSimpleSchemas || !/schema|tool|function|parameter|propert/i.test(message)) return null
  refusals.needsSimpleSchemas = true
  return []
}
