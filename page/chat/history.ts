import { END_OF_DATA } from '../../common/chat'
import { isTooLong } from '../../common/completions'
import { beginning } from '../../common/text'
import { plainText } from '../content/plain'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { type ChatMessage, isPrompt } from '../threads/message'
import type { Thread } from '../threads/thread'
import type { ModelRequest } from './request'
import { summaryOf } from './transcript'

/** A message as models read it. */
export interface ApiMessage {
  role: 'system' | 'user' | 'assistant'
  content: string
  /** Keys of the message's pictures in the file store, for a model with vision. */
  imageRefs?: string[]
  /** The prompt is only about its pictures, so an answer without them makes no sense. */
  isOfPictures?: boolean
  /** A file that was read for the model, not a prompt. */
  isFile?: boolean
}

/** How many characters of a conversation go with a request. */
export const CHAT_HIST_ORCAMENTO = 120_000

/** Whether models read a message: not if it is hidden, and a card only if it has a text for them. */
const isForModels = (message: ChatMessage) =>
  !message.inactive &&
  !message.picture &&
  !['mcp', 'mcp-widget'].includes(message.role) &&
  (!message.isHtml || !!(message.fileRef || message.attachedFiles || message.promptText || message.isAnalysis))

const fileHeader = (file: { name: string; type: string }) => `[Arquivo anexado: "${file.name}" (${file.type})]`

const ANALYSIS = '[Análise de documento incluída na conversa]'
const IN_BASE = '[Documento na base]'

const apiMessage = (message: ChatMessage, sign: (text: string) => string, nameInBase?: string): ApiMessage => {
  const { attachedFiles, fileRef, promptText, imageRefs, content = '' } = message
  if (attachedFiles) {
    const files = attachedFiles.map(file => fileHeader(file) + (file.content ? `\nConteúdo:\n${file.content}` : ''))
    const text = sign([...files, promptText].filter(Boolean).join('\n\n'))
    return { role: 'user', content: text, ...(imageRefs && { imageRefs }) }
  }
  if (fileRef) {
    return {
      role: 'user',
      content: sign(fileHeader(fileRef) + (fileRef.content ? `\n\nConteúdo:\n${fileRef.content}` : '')),
    }
  }
  if (promptText) return { role: 'user', content: sign(promptText) }
  if (message.isHtml) {
    if (nameInBase) return { role: 'system', content: `${IN_BASE} ${nameInBase}` }
    return { role: 'system', content: `${ANALYSIS}\n${plainText(content)}` }
  }
  if (message.role === 'ai') return { role: 'assistant', content }
  if (message.role === 'system') return { role: 'system', content }
  return { role: 'user', content: sign(content) }
}

/** Data from outside, sent within the last prompt and never stored. In a system message, it might pass for an instruction. */
export const promptData = newTable<
  Row & { text(thread: Thread, prompt: ChatMessage, messages: ChatMessage[]): string | undefined }
>()

const SUMMED_UP = '[Resumo automático da conversa até aqui — contexto condensado das mensagens removidas por tamanho]'

const lengthOf = (history: ApiMessage[]) => history.reduce((sum, { content }) => sum + content.length, 0)

const isTurn = ({ role }: ApiMessage) => role !== 'system'
/** Instructions are system messages too, so cards are told apart by their first words. */
const isCard = ({ content }: ApiMessage) => content.startsWith(ANALYSIS) || content.startsWith(IN_BASE)

const lastPrompt = (history: ApiMessage[]) => history.findLast(({ role, isFile }) => role === 'user' && !isFile)

/** The messages since one of the last prompts or files, counted from the end, and always the last prompt. */
const turnsSince = (history: ApiMessage[], count: number) => {
  const userIndexes = history.flatMap(({ role }, at) => (role === 'user' ? at : []))
  const first = userIndexes.at(-count) ?? 0
  const prompt = lastPrompt(history)
  return history.filter((one, at) => isTurn(one) && (at >= first || one === prompt))
}

/**
 * Leaves out the oldest messages and document cards until a history fits into the budget, and adds the thread's summary instead.
 * Instructions always stay, and so does the last prompt, with the exchange before it: "and when is it due?" makes no sense alone.
 */
const fitToBudget = (thread: Thread, all: ApiMessage[], budget: number, kept = turnsSince(all, 2)): ApiMessage[] => {
  let total = lengthOf(all)
  const history = all.filter(one => {
    const isDropped = total > budget && (isTurn(one) || isCard(one)) && !kept.includes(one)
    if (isDropped) total -= one.content.length
    return !isDropped
  })
  if (history.length === all.length || history.some(({ content }) => content.startsWith(SUMMED_UP))) return history

  const summary = summaryOf(thread)
  if (!summary) void services.naming?.atualizarResumoThread(thread)
  history.splice(Math.max(0, history.findIndex(isTurn)), 0, {
    role: 'system',
    content: `${SUMMED_UP}\n${summary || '(Resumo em geração; apoie-se nas mensagens mais recentes.)'}`,
  })
  return history
}

/** Halves the longest lines of the `promptData` in the last prompt, so that something of each stays; null if all are short. */
const withLessData = (history: ApiMessage[]) => {
  const prompt = lastPrompt(history)
  const end = prompt?.content.lastIndexOf(END_OF_DATA) ?? -1
  if (end < 0) return null
  const lines = prompt!.content.slice(0, end).split('\n')
  const longest = lines.reduce((most, { length }) => Math.max(most, length), 0)
  if (longest < 1000) return null
  const shorter = lines.map(line => (line.length > longest / 2 ? `${beginning(line, longest / 2)} [truncado]` : line))
  const content = shorter.join('\n') + prompt!.content.slice(end)
  return history.map(one => (one === prompt ? { ...one, content } : one))
}

/**
 * The newer half of a history. If that is no shorter, only the last prompt, or all of it with less data, whichever is shorter:
 * "continue" makes no sense without the prompt before it. Null if nothing can be left out.
 */
const halved = (thread: Thread, history: ApiMessage[]) => {
  const [newer, last] = [2, 1].map(prompts =>
    fitToBudget(thread, history, lengthOf(history) / 2, turnsSince(history, prompts)),
  )
  if (lengthOf(newer) < lengthOf(history)) return newer
  const lessData = withLessData(history)
  const shorter = lessData && lengthOf(lessData) < lengthOf(last) ? lessData : last
  return lengthOf(shorter) < lengthOf(history) ? shorter : null
}

/** The length of a thread's history when a model last refused it as too long. */
const refusedLengths = new WeakMap<Thread, { model: string; length: number }>()

/**
 * Leaves out more and more of a conversation's beginning until the model accepts its length, since nobody knows the limit before.
 * Each try may search the web again, so the next prompt starts with what was accepted.
 */
export const askWithShorterHistory = async <Answer>(
  { thread, provider, model }: ModelRequest,
  history: ApiMessage[],
  ask: (history: ApiMessage[]) => Promise<Answer>,
) => {
  const name = `${provider} ${model}`
  const last = thread && refusedLengths.get(thread)
  if (last?.model === name && lengthOf(history) >= last.length) history = fitToBudget(thread!, history, last.length / 2)
  for (;;) {
    try {
      return await ask(history)
    } catch (error) {
      const shorter = thread && isTooLong((error as Error).message) && halved(thread, history)
      if (!shorter) throw error
      refusedLengths.set(thread, { model: name, length: lengthOf(history) })
      history = shorter
    }
  }
}

/**
 * Asks a model about a long text. `ask` may use up to `maxChars` characters of it. That limit is halved, down to `minChars`, as
 * long as the model refuses the question as too long.
 */
export const askWithShorterText = async <Answer>(
  maxChars: number,
  minChars: number,
  ask: (maxChars: number) => Promise<Answer>,
): Promise<Answer> => {
  try {
    return await ask(maxChars)
  } catch (error) {
    if (maxChars <= minChars || !isTooLong((error as Error).message)) throw error
    return askWithShorterText(Math.max(minChars, Math.floor(maxChars / 2)), minChars, ask)
  }
}

/**
 * A conversation as a model reads it: without cards, and within the budget. In a room, it has only the room's messages, with the
 * names of their authors. With `drawsOnBases`, the knowledge base supplies the texts of documents, so their cards only name them.
 */
export const construirApiMessagesChat = (thread: Thread, all = thread.messages, drawsOnBases = false): ApiMessage[] => {
  const messages = services.coop?.messagesForModel(thread, all) ?? all
  const isShared = services.coop?.coopIsActive(thread) && services.coop.coopParticipants().length >= 2
  const owner = isShared ? thread.userContext?.name || state.currentUser?.name || 'Dono da thread' : ''
  const prompt = messages.findLast(isPrompt)
  const history = messages
    .filter(isForModels)
    .map(message => {
      // Older versions stored no name with what people had said who were removed from the room.
      const name = message.coopName || (message.remote ? 'Alguém' : owner)
      const nameInBase = drawsOnBases ? services.knowledge?.nameInBase(thread, message) : undefined
      const converted = apiMessage(message, text => (name ? `[${name}] ${text}` : text), nameInBase)
      const data = message === prompt ? promptData.rows.map(({ text }) => text(thread, message, messages)) : []
      const content = [...data, converted.content].filter(Boolean).join('\n\n')
      return { ...converted, content, ...(message.isWorkspaceContext && { isFile: true }) }
    })
    // Several APIs refuse an empty turn.
    .filter(({ content }) => content)
  return fitToBudget(thread, history, CHAT_HIST_ORCAMENTO)
}

/**
 * Instructions that features add to a conversation. What they say for one `prompt` has to follow from its message, since a failed
 * prompt is answered again, perhaps after a reload. An agent has its tools directly, and needs no text about them.
 */
export const featureInstructions = newTable<
  Row & { text(thread: Thread, forAgent: boolean, prompt?: ChatMessage): string | undefined }
>()

/** The conversation, followed by the instructions for this request alone. */
export const apiMessagesChatComDiretivas = (
  thread: Thread,
  forAgent = false,
  messages = thread.messages,
  drawsOnBases = !forAgent,
): ApiMessage[] => [
  ...construirApiMessagesChat(thread, messages, drawsOnBases),
  ...featureInstructions.rows
    .map(feature => feature.text(thread, forAgent, messages.findLast(isPrompt)))
    .filter(text => !!text)
    .map(content => ({ role: 'system' as const, content: content! })),
]
