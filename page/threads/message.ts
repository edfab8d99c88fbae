import type { WantedPicture } from '../../common/pictures'
import { now } from '../kernel/clock'
import { type Said, say } from '../kernel/language'
import { hold, letGo } from './elsewhere'

/** A file that went with a prompt. */
export interface AttachedFile {
  name: string
  /** What its kind is called: "PDF". */
  type: string
  /** Its text as models read it. */
  content: string | null
  /** Where this device keeps a picture's bytes. */
  storageId?: string
  /** The text is only a part of the document's. */
  partly?: boolean
}

/** What the program itself says within a text: as data, and as it stands there. */
export interface OwnWords {
  at: number
  said: string
  words: Said
}

/**
 * One entry of a conversation, stored as it stands with its thread. Only `role` and `mid` are always there: a field that
 * a writer does not set is absent, and readers test for presence.
 */
export interface ChatMessage {
  /** The message's own identity, the same on every device: lists of two devices are joined by it. */
  mid: string
  /** "mcp" and "mcp-widget" are tool cards. Any other value comes from a newer build and is drawn as nothing. */
  role: 'user' | 'ai' | 'system' | 'mcp' | 'mcp-widget' | (string & {})
  /** Markdown of the model, plain text of a person, or ready markup when `isHtml`. */
  content?: string
  /** The program's own words in the text that others read of it. They read those in their language. */
  ownWords?: OwnWords[]
  /** The markup of a card: sanitised whenever it is drawn, and without handlers. Its buttons carry `data-act`. */
  isHtml?: boolean
  /** When it was made, in ms; without it the bubble shows no time. */
  ts?: number
  /** When it was last changed after that, by the common clock: of two copies the later one stands. */
  changedTs?: number
  /** Rewound: it stays in the list as a stub, and no model reads it. */
  inactive?: boolean
  /** When that was last changed. It has a clock of its own, or hiding an old answer would take away a new one. */
  inactiveTs?: number
  /** The opening words of the assistant. */
  greeting?: boolean
  /** True while the message is being written here, or a card of it is open. Never stored. */
  isStreaming?: boolean
  /** Why an answer isn't whole, for people: it stands below what had arrived. Where nothing had, `content` says the same. */
  failure?: string
  /** The same as data. Without it, nobody knows it in another language. */
  failureWords?: Said
  reasoning?: string
  sources?: { title: string; url: string }[]
  /** What the knowledge base gave to the reply; older lines hold texts, newer ones records. */
  knowledge?: (string | { name?: string; title?: string; url?: string })[]
  /** One sentence about the reply, when the model gave none itself. */
  resumo?: string
  /** What the model reads in place of the card. */
  promptText?: string
  attachedFiles?: AttachedFile[]
  /** Keys of the prompt's pictures in the device's file store. */
  imageRefs?: string[]
  /** The single file of an older card; only read. */
  fileRef?: { name: string; type: string; content: string | null }
  isAnalysis?: boolean
  /** A notice of the Vault: the request was refused because it would have left the device. */
  isCofreBlock?: boolean
  /** A file that was read for the model: never drawn, always sent. */
  isWorkspaceContext?: boolean
  /** The address of a picture that was made for this message, for 24 hours. */
  genImageUrl?: string
  /** What that picture was asked for with; there before it is made, and where it could not be. */
  picture?: WantedPicture
  taskCard?: boolean
  estrutura?: unknown
  estruturaKey?: string
  /** The code of the room whose people know it, said or brought there. Without it, the message is its person's own. */
  coopRoom?: string
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  coopReplyTo?: string
  coopReplyColor?: string
  remote?: boolean
  /** Fields of tool cards, which their feature reads. */
  [field: string]: unknown
}

const letters = () => Math.random().toString(36).slice(2, 10).padEnd(8, '0')

export const newMessage = (fields: Omit<ChatMessage, 'mid'>) =>
  ({ mid: Date.now().toString(36) + letters(), ...fields }) as ChatMessage

/** A message of the program's side that is made at this moment. */
export const newAnswer = (fields: Partial<ChatMessage> = {}) =>
  newMessage({ role: 'ai', content: '', ts: now(), ...fields })

/** A text of which the program says a part itself. */
export const saying = (...parts: (string | Said)[]) => {
  const ownWords: OwnWords[] = []
  let content = ''
  for (const part of parts) {
    const said = typeof part === 'string' ? part : say(part)
    if (typeof part !== 'string') ownWords.push({ at: content.length, said, words: part })
    content += said
  }
  return { content, ownWords }
}

/** The same in the language of the moment. What isn't there as it was said stays. */
export const sayingAnew = (content: string, ownWords: OwnWords[]) => {
  const parts: (string | Said)[] = []
  let end = 0
  for (const { at, said, words } of ownWords) {
    if (at < end || !content.startsWith(said, at)) continue
    parts.push(content.slice(end, at), words)
    end = at + said.length
  }
  return saying(...parts, content.slice(end))
}

/** Whether nothing of this answer ever came. */
export const hasFailed = ({ failure, content }: Partial<ChatMessage>) => !!failure && failure === content

/** What fails, with its words as data where they are ours. */
type Trouble = Pick<Error, 'message'> & { words?: Said }

/** What a message says that isn't whole. */
export const cutShort = ({ message, words }: Trouble): Partial<ChatMessage> => ({
  failure: message,
  ...(words && { failureWords: words }),
})

/** What a message says of which nothing ever came. */
export const failed = (trouble: Trouble): Partial<ChatMessage> => ({ content: trouble.message, ...cutShort(trouble) })

/** Why an answer isn't whole, in the language of the moment. */
export const failureOf = ({ failure, failureWords }: Partial<ChatMessage>) =>
  failureWords ? say(failureWords) : failure

/** How each message that is being written is stored meanwhile. */
const unfinished = new WeakMap<ChatMessage, () => ChatMessage>()

/** Marks a message as one that is being written; `stored` gives what a copy of it says that outlives this window. */
export const openMessage = (message: ChatMessage, stored: () => ChatMessage) => {
  unfinished.set(message, stored)
  hold(message)
  // Copies of the message are not being written.
  Object.defineProperty(message, 'isStreaming', { value: true, configurable: true })
}

export const closeMessage = (message: ChatMessage) => {
  unfinished.delete(message)
  letGo(message)
  delete message.isStreaming
}

/** What stands for a message outside of this window's memory. */
export const storedForm = (message: ChatMessage): ChatMessage => unfinished.get(message)?.() ?? message

/** Gives a record other fields. Whoever holds it goes on holding it. */
export const replaceFields = <T extends Record<string, unknown>>(record: T, fields: T): T => {
  for (const field of Object.keys(record)) if (!(field in fields)) delete record[field]
  return Object.assign(record, fields)
}

/** Nobody goes on with this message: it becomes what is stored of it. */
export const breakOff = (message: ChatMessage) => {
  replaceFields(message, storedForm(message))
  closeMessage(message)
}
