import type { CompletionMessage } from './completions'

type Content = CompletionMessage['content']

/** Whether an API's error is about the roles of messages or their order. */
export const isRoleError = (complaint: string) =>
  /\balternat|\broles?\b|\b(system|developer) (role|message|prompt|instruction)/i.test(complaint)

const partsOf = (content: Content) =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? [])

const joinContents = (contents: Content[]): Content =>
  contents.every(one => typeof one === 'string') ? contents.join('\n\n') : contents.flatMap(partsOf)

/** Messages with more fields than a role and a content, such as a tool's result, aren't merged into the one before. */
const isPlain = (message: CompletionMessage) => Object.keys(message).length === 2

/** Merges neighbouring messages of the same role. */
export const mergeSameRoles = <Message extends CompletionMessage>(messages: Message[]) => {
  const turns: Message[][] = []
  for (const message of messages) {
    const turn = turns.at(-1)
    if (turn?.[0].role === message.role && isPlain(message)) turn.push(message)
    else turns.push([message])
  }
  return turns.map(([first, ...more]) =>
    more.length ? { ...first, content: joinContents([first, ...more].map(({ content }) => content)) } : first,
  )
}

/** Turns a system message into one of the person. */
const asUserMessage = <Message extends CompletionMessage>(message: Message): Message =>
  message.role === 'system' ? { ...message, role: 'user' } : message

/**
 * Rearranges a conversation for models that want one system message first, and then questions and answers in turn. Answers before
 * the first question, such as a greeting, go into the system message. System messages at the end go into the last question, since
 * nothing may stand between the results of tools and the model's answer.
 */
export const alternateRoles = <Message extends CompletionMessage>(messages: Message[]): Message[] => {
  const first = messages.findIndex(({ role }) => role === 'user')
  if (first < 0) return messages
  const intro = messages.slice(0, first).map((message): Message => {
    if (message.role !== 'assistant') return message
    return { ...message, role: 'system', content: joinContents(['Você já disse nesta conversa:', message.content]) }
  })
  const questionsEnd = messages.findLastIndex(({ role }) => role === 'user') + 1
  const reminders = messages.slice(questionsEnd).filter(({ role }) => role === 'system')
  const toolMessages = messages.slice(questionsEnd).filter(({ role }) => role !== 'system')
  return mergeSameRoles([
    ...intro,
    ...[...messages.slice(first, questionsEnd), ...reminders].map(asUserMessage),
    ...toolMessages,
  ])
}

/** As `alternateRoles`, for models without system messages: they become part of the first question. */
export const withoutSystemMessages = <Message extends CompletionMessage>(messages: Message[]): Message[] =>
  mergeSameRoles(alternateRoles(messages).map(asUserMessage))
