import * as v from 'valibot'
import { exactText } from './field'
import { route } from './route'

/** One turn, with the fields that its vendor gave it: a model gets its own words and calls back as it wrote them. */
const Turn = v.looseObject({
  role: v.picklist(['system', 'user', 'assistant', 'tool']),
  content: v.nullish(v.union([v.string(), v.array(v.looseObject({ type: v.string() }))])),
})
export type Turn = v.InferOutput<typeof Turn>

const Tool = v.looseObject({ type: v.literal('function'), function: v.looseObject({ name: v.string() }) })
export type Tool = v.InferOutput<typeof Tool>

/** Which of an API's models is asked, and how freely it answers. */
export const Wanted = {
  model: v.optional(exactText(200), ''),
  temperature: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(2))),
}

/** What vendors and local servers say of a conversation that doesn't fit into their model or an account's limit. */
export const TOO_LONG =
  /context (?:length|window|size)|(?:prompt|input) (?:(?:is )?too long|exceeds)|request (?!entity)(?:\w+ )?too large|model token limit|maximum prompt length|input (?:token count|length)|reduce the length/i

export const isTooLong = (complaint: string) => TOO_LONG.test(complaint)

/** The tools that a complaint is about: most APIs name them, and some only count to them. */
export const toolsMeant = (complaint: string, tools: Tool[]) => {
  const named = tools.filter(({ function: { name } }) => complaint.split(/[^\w-]+/).includes(name))
  if (named.length) return named
  const counted = [...complaint.matchAll(/\b(?:tools|functions|function_?declarations)\W{1,4}(\d+)/gi)].at(-1)
  return counted ? tools.slice(Number(counted[1])).slice(0, 1) : []
}

/**
 * Whether a complaint says that the model calls no tools at all. What is said of a single call, or of one of the tools that
 * it was given, is another matter; but some APIs say it, and then advise to try without the first tool.
 */
export const callsNone = (complaint: string, tools: Tool[] = []) =>
  /\btool|function.?call/i.test(complaint) &&
  /(\bnot?\b.*|n't |\bun)support|not enabled|requires --/i.test(complaint) &&
  !/schema/i.test(complaint) &&
  !toolsMeant(complaint.split(/\btry /i)[0], tools).length

/** What a model says and does next. */
export interface Completion {
  choices?: { message?: Turn; finish_reason?: string | null }[]
  usage?: Record<string, unknown> | null
}

/**
 * The same for a program on somebody's own machine, in the form of other APIs, with their errors and their streams. The API
 * behind it is the account's for coding agents. Fields that don't stand here go to it as they are.
 */
export const complete = route(
  '/v1/chat/completions',
  v.looseObject({
    model: Wanted.model,
    stream: v.nullish(v.boolean(), false),
    tools: v.optional(v.array(Tool)),
    messages: v.pipe(v.array(Turn), v.minLength(1)),
  }),
).answers<Completion>()

/** Looks something up for a program on somebody's own machine. */
export const searchWeb = route('/v1/search', { query: v.pipe(v.string(), v.trim(), v.minLength(1)) }).answers<{
  answer?: string
  results: { title: string; url: string; content: string }[]
}>()

/** A model's next turn in a conversation where it may call tools. It is streamed in the form of other APIs. */
export const completeWithTools = route('/v1/chat/agent-completions', {
  ...Wanted,
  provider: v.string(),
  max_tokens: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
  tools: v.optional(v.array(Tool)),
  messages: v.pipe(v.array(Turn), v.minLength(1)),
}).answers<Completion>()
