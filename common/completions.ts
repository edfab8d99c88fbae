import * as v from 'valibot'
import { route } from './route'

/** One turn, with the fields that its vendor gave it: a model gets its own words and calls back as it wrote them. */
const Turn = v.looseObject({
  role: v.picklist(['system', 'user', 'assistant', 'tool']),
  content: v.nullish(v.union([v.string(), v.array(v.looseObject({ type: v.string() }))])),
})
export type Turn = v.InferOutput<typeof Turn>

const Tool = v.looseObject({ type: v.literal('function'), function: v.looseObject({ name: v.string() }) })
export type Tool = v.InferOutput<typeof Tool>

/** What a model says and does next. */
export interface Completion {
  choices?: { message?: Turn; finish_reason?: string | null }[]
  usage?: Record<string, unknown> | null
}

/** A model's next turn, whole, in a conversation where it may call tools. */
export const completeWithTools = route(
  '/v1/chat/agent-completions',
  v.object({
    provider: v.string(),
    model: v.optional(v.pipe(v.string(), v.maxLength(200)), ''),
    temperature: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(2))),
    max_tokens: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
    tools: v.optional(v.array(Tool)),
    messages: v.pipe(v.array(Turn), v.minLength(1)),
  }),
).answers<Completion>()
