import type { Turn } from './completions'

type Content = Turn['content']

/** What models say that take only certain speakers in a certain order. */
export const isAboutTurns = (complaint: string) =>
  /\balternat|\broles?\b|\b(system|developer) (role|message|prompt|instruction)/i.test(complaint)

const partsOf = (content: Content) =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? [])

const joined = (contents: Content[]): Content =>
  contents.every(one => typeof one === 'string') ? contents.join('\n\n') : contents.flatMap(partsOf)

/** Calls of tools and their results have more fields, and stay as they are. */
const isPlain = (message: Turn) => Object.keys(message).length === 2

/** Those who speak several times in a row say all of it at once. */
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

/** The program's own words as part of the question beside them. */
const asQuestion = <Message extends Turn>(message: Message): Message =>
  message.role === 'system' ? { ...message, role: 'user' } : message

/**
 * The same conversation for models that take one system message, and then questions and answers in turn, a question first. What
 * was said before it, such as a greeting, is told to the model. What the program says at the end joins the last question, since
 * nobody but the model may speak behind the results of its tools.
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

/** The same for models that know no system message at all. */
export const withoutSystem = <Message extends Turn>(messages: Message[]): Message[] =>
  merged(inTurns(messages).map(asQuestion))
