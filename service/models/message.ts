import * as v from 'valibot'

const Part = v.variant('type', [
  v.object({ type: v.literal('text'), text: v.string() }),
  v.object({ type: v.literal('image_url'), image_url: v.object({ url: v.string() }) }),
])

/** One turn as the page sends it; a turn with pictures has a list of parts, the text first. */
export const ModelMessage = v.object({
  role: v.picklist(['system', 'user', 'assistant']),
  content: v.union([v.string(), v.array(Part)]),
})
export type ModelMessage = v.InferOutput<typeof ModelMessage>

export const textOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? content : content.map(part => (part.type === 'text' ? part.text : '')).join('\n')

export const picturesOf = ({ content }: ModelMessage) =>
  typeof content === 'string' ? 0 : content.filter(part => part.type === 'image_url').length
