import { isTooLong } from '../../common/completions'
import { plainText } from '../content/plain'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import type { ModelRequest } from './request'
import { memoryOf } from './transcript'

/** A message as models read it. */
export interface ApiMessage {
  role: 'system' | 'user' | 'assistant'
  content: string
  /** Keys of the pictures that go with it, for a model that sees. */
  imageRefs?: string[]
  /** It asks about nothing but its pictures. */
  isOfPictures?: boolean
}

/** How many characters of a conversation go with a request. */
export const CHAT_HIST_ORCAMENTO = 120_000

/** Cards and rewound messages stay with the person, unless a card says what the model reads in its place. */
const isRead = (message: ChatMessage) =>
  !message.inactive &&
  !message.picture &&
  !['mcp', 'mcp-widget'].includes(message.role) &&
  (!message.isHtml || !!(message.fileRef || message.attachedFiles || message.promptText || message.isAnalysis))

const fileHeader = (file: { name: string; type: string }) => `[Arquivo anexado: "${file.name}" (${file.type})]`

const ANALYSIS = '[Análise de documento incluída na conversa]'
const IN_BASE = '[Documento na base]'

const apiMessage = (message: ChatMessage, signed: (text: string) => string, inBase?: string): ApiMessage => {
  const { attachedFiles, fileRef, promptText, imageRefs, content = '' } = message
  if (attachedFiles) {
    const files = attachedFiles.map(file => fileHeader(file) + (file.content ? `\nConteúdo:\n${file.content}` : ''))
    const text = signed([...files, promptText].filter(Boolean).join('\n\n'))
    return { role: 'user', content: text, ...(imageRefs && { imageRefs }) }
  }
  if (fileRef) {
    return {
      role: 'user',
      content: signed(fileHeader(fileRef) + (fileRef.content ? `\n\nConteúdo:\n${fileRef.content}` : '')),
    }
  }
  if (promptText) return { role: 'user', content: signed(promptText) }
  if (message.isHtml) {
    if (inBase) return { role: 'system', content: `${IN_BASE} ${inBase}` }
    return { role: 'system', content: `${ANALYSIS}\n${plainText(content)}` }
  }
  if (message.role === 'ai') return { role: 'assistant', content }
  if (message.role === 'system') return { role: 'system', content }
  return { role: 'user', content: signed(content) }
}

/**
 * What goes to the model inside of the last prompt and is never stored with it: data from elsewhere, which the person
 * hands over and nobody instructs with.
 */
export const enclosures = newTable<
  Row & { text(thread: Thread, prompt: ChatMessage, messages: ChatMessage[]): string | undefined }
>()

const SUMMED_UP = '[Resumo automático da conversa até aqui — contexto condensado das mensagens removidas por tamanho]'

const lengthOf = (history: ApiMessage[]) => history.reduce((sum, { content }) => sum + content.length, 0)

const isTurn = ({ role }: ApiMessage) => role !== 'system'
/** Instructions are system messages too. */
const isCard = ({ content }: ApiMessage) => content.startsWith(ANALYSIS) || content.startsWith(IN_BASE)

/** What was said since one of the last prompts. */
const turnsSince = (history: ApiMessage[], prompts: number) => {
  const asked = history.flatMap(({ role }, at) => (role === 'user' ? at : []))
  return history.slice(asked.at(-prompts) ?? 0).filter(isTurn)
}

/**
 * Leaves out what is oldest where a history is longer than this, be it said or read. What is asked stays always, with the
 * exchange before it, which "and when is it due?" is about; and so do instructions. What was summed up of the thread takes
 * the place of the others.
 */
const within = (thread: Thread, all: ApiMessage[], budget: number, stays = turnsSince(all, 2)): ApiMessage[] => {
  let total = lengthOf(all)
  const history = all.filter(one => {
    const leaves = total > budget && (isTurn(one) || isCard(one)) && !stays.includes(one)
    if (leaves) total -= one.content.length
    return !leaves
  })
  if (history.length === all.length || history.some(({ content }) => content.startsWith(SUMMED_UP))) return history

  const summary = memoryOf(thread)
  if (!summary) void services.naming?.atualizarResumoThread(thread)
  history.splice(Math.max(0, history.findIndex(isTurn)), 0, {
    role: 'system',
    content: `${SUMMED_UP}\n${summary || '(Resumo em geração; apoie-se nas mensagens mais recentes.)'}`,
  })
  return history
}

/** The newer half of a history. A model that has no room for the last exchange either gets the prompt alone; null after that. */
const halved = (thread: Thread, history: ApiMessage[]) =>
  [2, 1]
    .map(prompts => within(thread, history, lengthOf(history) / 2, turnsSince(history, prompts)))
    .find(shorter => lengthOf(shorter) < lengthOf(history)) ?? null

/** How long a thread's conversation was when a model last had no room for it. */
const refused = new WeakMap<Thread, { model: string; length: number }>()

/**
 * Asks with less and less of a conversation until it fits into the model, whose room nobody knows before: without its oldest
 * turns it still goes on. Each try may search the web anew, so the next prompt begins with what went in.
 */
export const askWithLess = async <Answer>(
  { thread, provider, model }: ModelRequest,
  history: ApiMessage[],
  ask: (history: ApiMessage[]) => Promise<Answer>,
) => {
  const name = `${provider} ${model}`
  const last = thread && refused.get(thread)
  if (last?.model === name && lengthOf(history) >= last.length) history = within(thread!, history, last.length / 2)
  for (;;) {
    try {
      return await ask(history)
    } catch (error) {
      const shorter = thread && isTooLong((error as Error).message) && halved(thread, history)
      if (!shorter) throw error
      refused.set(thread, { model: name, length: lengthOf(history) })
      history = shorter
    }
  }
}

/** The same for a question that holds what it is about: it is asked of less and less, but of no less than `least`. */
export const askOfLess = async <Answer>(
  most: number,
  least: number,
  ask: (most: number) => Promise<Answer>,
): Promise<Answer> => {
  try {
    return await ask(most)
  } catch (error) {
    if (most <= least || !isTooLong((error as Error).message)) throw error
    return askOfLess(Math.max(least, Math.floor(most / 2)), least, ask)
  }
}

/**
 * A conversation as a model reads it: without cards, signed by its people, and no longer than the budget. In a room it is what
 * the room knows. Where the answer draws on the thread's bases, they tell what their documents say, and the cards only name
 * them.
 */
export const construirApiMessagesChat = (thread: Thread, all = thread.messages, drawsOnBases = false): ApiMessage[] => {
  const messages = services.coop?.heard(thread, all) ?? all
  const room = services.coop?.coopIsActive(thread) && services.coop.coopParticipants().length >= 2
  const owner = room ? thread.userContext?.name || state.currentUser?.name || 'Dono da thread' : ''
  const prompt = messages.findLast(({ role }) => role === 'user')
  const history = messages
    .filter(isRead)
    .map(message => {
      const name = message.coopName || owner
      const inBase = drawsOnBases ? services.knowledge?.inBase(thread, message) : undefined
      const told = apiMessage(message, text => (name ? `[${name}] ${text}` : text), inBase)
      const data = message === prompt ? enclosures.rows.map(({ text }) => text(thread, message, messages)) : []
      return { ...told, content: [...data, told.content].filter(Boolean).join('\n\n') }
    })
    // Several APIs refuse an empty turn.
    .filter(({ content }) => content)
  return within(thread, history, CHAT_HIST_ORCAMENTO)
}

/** What features tell the model besides the conversation. An agent is given tools themselves, and needs no text about them. */
export const briefings = newTable<Row & { text(thread: Thread, forAgent: boolean): string | undefined }>()

/** The conversation, and behind it what only this request is told. The newest instruction is the last. */
export const apiMessagesChatComDiretivas = (
  thread: Thread,
  directive = '',
  forAgent = false,
  messages = thread.messages,
): ApiMessage[] => [
  ...construirApiMessagesChat(thread, messages, !forAgent),
  ...[...briefings.rows.map(briefing => briefing.text(thread, forAgent)), directive]
    .filter(text => !!text)
    .map(content => ({ role: 'system' as const, content: content! })),
]
