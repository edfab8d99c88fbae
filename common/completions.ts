import * as v from 'valibot'
import { exactText } from './field'
import { route } from './route'

/** One message, with all fields that its vendor gave it: models want their own messages and calls back unchanged. */
const CompletionMessage = v.looseObject({
  role: v.picklist(['system', 'user', 'assistant', 'tool']),
  content: v.nullish(v.union([v.string(), v.array(v.looseObject({ type: v.string() }))])),
})
export type CompletionMessage = v.InferOutput<typeof CompletionMessage>

const Tool = v.looseObject({ type: v.literal('function'), function: v.looseObject({ name: v.string() }) })
export type Tool = v.InferOutput<typeof Tool>

/** Which model of an API is asked, and at which temperature. */
export const ModelFields = {
  model: v.optional(exactText(200), ''),
  temperature: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(2))),
}

/** Matches the errors of vendors and local servers when a conversation is too long for the model or the account's limit. */
export const TOO_LONG =
  /context (?:length|window|size)|(?:prompt|input) (?:(?:is )?too long|exceeds)|request (?!entity)(?:\w+ )?too large|model token limit|maximum prompt length|input (?:token count|length)|reduce the length/i

export const isTooLong = (complaint: string) => TOO_LONG.test(complaint)

/** The tools that an API's error is about: most errors name them, some give only their position in the list. */
export const toolsInError = (complaint: string, tools: Tool[]) => {
  const named = tools.filter(({ function: { name } }) => complaint.split(/[^\w-]+/).includes(name))
  if (named.length) return named
  const counted = [...complaint.matchAll(/\b(?:tools|functions|function_?declarations)\W{1,4}(\d+)/gi)].at(-1)
  return counted ? tools.slice(Number(counted[1])).slice(0, 1) : []
}

/**
 * Whether an API's error means that the model can't call tools at all, rather than that it refuses one call or one tool. Some
 * errors say so and then advise to try without the first tool, hence the cut at "try".
 */
export const isToolUseUnsupported = (complaint: string, tools: Tool[] = []) =>
  /\btool|function.?call/i.test(complaint) &&
  /(\bnot?\b.*|n't |\bun)support|not enabled|requires --/i.test(complaint) &&
  !/schema/i.test(complaint) &&
  !toolsInError(complaint.split(/\btry /i)[0], tools).length

/** A model's next message, in the form common to most APIs. */
export interface Completion {
  choices?: { message?: CompletionMessage; finish_reason?: string | null }[]
  usage?: Record<string, unknown> | null
}

/**
 * For programs on a person's own machine, such as coding agents: requests, answers, errors and streams have the form common to
 * most APIs. Unknown fields are passed on to the API that the account chose for coding.
 */
export const complete = route(
  '/v1/chat/completions',
  v.looseObject({
    model: ModelFields.model,
    stream: v.nullish(v.boolean(), false),
    tools: v.optional(v.array(Tool)),
    messages: v.pipe(v.array(CompletionMessage), v.minLength(1)),
  }),
).answers<Completion>()

/** Searches the web for a program on a person's own machine. */
export const searchWeb = route('/v1/search', { query: v.pipe(v.string(), v.trim(), v.minLength(1)) }).answers<{
  answer?: string
  results: { title: string; url: string; content: string }[]
}>()

/** Asks a model for its next message in a conversation with tools. The answer is streamed in the form common to most APIs. */
export const completeWithTools = route('/v1/chat/agent-completions', {
  ...ModelFields,
  provider: v.string(),
  max_tokens: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
  tools: v.optional(v.array(Tool)),
  messages: v.pipe(v.array(CompletionMessage), v.minLength(1)),
}).answers<Completion>()
