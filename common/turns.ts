import type { Turn } from './completions'

type Content = Turn['content']

/** Whether an API's error is about the roles of messages or their order. */
export const isAboutTurns = (complaint: string) =>
  /\balternat|\broles?\b|\b(system|developer) (role|message|prompt|instruction)/i.test(complaint)

const partsOf = (content: Content) =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? [])

const joined = (contents: Content[]): Content =>
  contents.every(one => typeof one === 'string') ? contents.join('\n\n') : contents.flatMap(partsOf)

/** Tool calls and their results have more fields, and aren't merged. */
const isPlain = (message: Turn) => Object.keys(message).length === 2

/** Merges neighbouring messages of the same role. */
export const merged = <Message extends Turn>(messages: Message[]) => {
  const turns: Message[][] = []
  for (const message of messages) {
    const turn = turns.at(-1)
    if (turn?.[0].role === message.role && isPlain(message)) turn.push(message)
    else turns.push([message])
  }
  return turns.map(([first, ...more]) =>
    more.length ? { ...first, content: joined([first, ...more].map(({ content }) => content)) } : first,
  )
}

/** Turns a system message into one of the person. */
const asQuestion = <Message extends Turn>(message: Message): Message =>
  message.role === 'system' ? { ...message, role: 'user' } : message

/**
 * Rearranges a conversation for models that want one system message first, and then questions and answers in turn. Answers before
 * the first question, such as a greeting, go into the system message. System messages at the end go into the last question, since
 * nothing may stand between the results of tools and the model's answer.
 */
export const inTurns = <Message extends Turn>(messages: Message[]): Message[] => {
  const first = messages.findIndex(({ role }) => role === 'user')
  if (first < 0) return messages
  const told = messages.slice(0, first).map((message): Message => {
    if (message.role !== 'assistant') return message
    return { ...message, role: 'system', content: joined(['Você já disse nesta conversa:', message.content]) }
  })
  const next = messages.findLastIndex(({ role }) => role === 'user') + 1
  const reminders = messages.slice(next).filter(({ role }) => role === 'system')
  const work = messages.slice(next).filter(({ role }) => role !== 'system')
  return merged([...told, ...[...messages.slice(first, next), ...reminders].map(asQuestion), ...work])
}

/** As `inTurns`, for models without system messages: they become part of the first question. */
export const withoutSystem = <Message extends Turn>(messages: Message[]): Message[] =>
  merged(inTurns(messages).map(asQuestion))
