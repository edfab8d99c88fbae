import type { PictureRequest } from '../../common/pictures'
import { now } from '../kernel/clock'
import { type Translatable, translate } from '../kernel/language'
import { holdLock, releaseLock } from './message-locks'

/** A file that went with a prompt. */
export interface AttachedFile {
  name: string
  /** Display name of the file's type: "PDF". */
  type: string
  /** The file's text as models read it. */
  content: string | null
  /** A picture's key in this device's file store. */
  storageId?: string
  /** `content` is only a part of the document. */
  partly?: boolean
}

/** A phrase of the program in a message's text: `said` stands at the index `at`, and `words` are the same untranslated. */
export interface ProgramPhrase {
  at: number
  said: string
  words: Translatable
}

/** A message of a thread, stored as it is. Only `role` and `mid` are always set. */
export interface ChatMessage {
  /** The message's id, the same on every device. Sync matches messages by it. */
  mid: string
  /** "mcp" and "mcp-widget" are tool cards. Any other value comes from a newer version: at most `content` is shown. */
  role: 'user' | 'ai' | 'system' | 'mcp' | 'mcp-widget' | (string & {})
  /** Markdown from a model, plain text from a person, or a card if `isHtml` is set. */
  content?: string
  /** The program's phrases in `content`. People in a room get them in their own language. */
  ownWords?: ProgramPhrase[]
  /**
   * `content` is a card's HTML, or the text of a plan (`estrutura`). HTML is sanitised whenever it is shown, so its buttons have
   * `data-act` instead of handlers.
   */
  isHtml?: boolean
  /** Creation time in ms. Without it, the bubble shows no time. */
  ts?: number
  /** Time of the last change since the creation, by the service's clock. Of two copies, the later one counts. */
  changedTs?: number
  /** Hidden by the person: shown as a stub, and never sent to a model. */
  inactive?: boolean
  /** When `inactive` last changed. `changedTs` leaves that out, or hiding an old answer could undo a new one made elsewhere. */
  inactiveTs?: number
  /** The opening words of the assistant. */
  greeting?: boolean
  /** True while this window writes the message, or a tool card waits for the person or its result. Never stored. */
  isStreaming?: boolean
  /** Why an answer is incomplete, as people read it below the partial text. If nothing has arrived, `content` is the same. */
  failure?: string
  /** `failure` untranslated. Without it, the text can't be shown in another language. */
  failureWords?: Translatable
  reasoning?: string
  sources?: { title: string; url: string }[]
  /** The sources from the knowledge base that a reply used. Older messages hold plain texts. */
  knowledge?: (string | { name?: string; title?: string; url?: string })[]
  /** A summary of the reply in one sentence, if its text has none. */
  resumo?: string
  /** What the model reads in place of the card. */
  promptText?: string
  attachedFiles?: AttachedFile[]
  /** Keys of the prompt's pictures in the device's file store. */
  imageRefs?: string[]
  /** The file of a card that an older version stored. */
  fileRef?: { name: string; type: string; content: string | null }
  isAnalysis?: boolean
  /** Says that nothing was sent, since the thread is private and the person's own model server didn't answer. */
  isCofreBlock?: boolean
  /** Set on a prompt that must reach nobody but the model: the web isn't searched for its answers. */
  isUnsearched?: boolean
  /** A file that was read for the model: always sent, never shown. */
  isWorkspaceContext?: boolean
  /** A note of the program about the linked folder, with names from it: nobody else gets it. */
  isWorkspaceNotice?: boolean
  /** Address of the picture that was generated for this message. It works for 24 hours. */
  genImageUrl?: string
  /** The request for a generated picture. It is set before the picture exists, and stays if that fails. */
  picture?: PictureRequest
  /** The request for the picture that will take this one's place, once an API has begun it. */
  nextPicture?: PictureRequest
  taskCard?: boolean
  estrutura?: unknown
  estruturaKey?: string
  /** Code of the room whose people have this message. Absent if nobody else has the message, and always in older threads. */
  coopRoom?: string
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  coopReplyTo?: string
  coopReplyColor?: string
  /** Somebody else sent the message to the room. */
  remote?: boolean
  /** Fields of single features, such as those of tool cards. */
  [field: string]: unknown
}

const randomLetters = () => Math.random().toString(36).slice(2, 10).padEnd(8, '0')

export const newMessage = (fields: Omit<ChatMessage, 'mid'>) =>
  ({ mid: Date.now().toString(36) + randomLetters(), ...fields }) as ChatMessage

/** A new answer of the assistant, empty unless `fields` say otherwise. */
export const newAnswer = (fields: Partial<ChatMessage> = {}) =>
  newMessage({ role: 'ai', content: '', ts: now(), ...fields })

/** Whether a message is somebody's prompt. A file that was read for the model has the role "user" too. */
export const isPrompt = ({ role, isWorkspaceContext }: ChatMessage) => role === 'user' && !isWorkspaceContext

/** The fields of a message that is made of plain texts and of phrases of the program, which get translated. */
export const translatableContent = (...parts: (string | Translatable)[]) => {
  const ownWords: ProgramPhrase[] = []
  let content = ''
  for (const part of parts) {
    const said = typeof part === 'string' ? part : translate(part)
    if (typeof part !== 'string') ownWords.push({ at: content.length, said, words: part })
    content += said
  }
  return { content, ownWords }
}

/** Translates the program's phrases in a text to the current language. One that isn't found at its place stays as it is. */
export const retranslate = (content: string, ownWords: ProgramPhrase[]) => {
  const parts: (string | Translatable)[] = []
  let end = 0
  for (const { at, said, words } of ownWords) {
    if (at < end || !content.startsWith(said, at)) continue
    parts.push(content.slice(end, at), words)
    end = at + said.length
  }
  return translatableContent(...parts, content.slice(end))
}

/** Whether an answer failed before any of it arrived. */
export const hasFailed = ({ failure, content }: Partial<ChatMessage>) => !!failure && failure === content

/** An error. `words` is its message untranslated, if the program wrote it. */
type MessageError = Pick<Error, 'message'> & { words?: Translatable }

/** The fields that mark an answer as incomplete. */
export const incompleteFields = ({ message, words }: MessageError): Partial<ChatMessage> => ({
  failure: message,
  ...(words && { failureWords: words }),
})

/** The fields of an answer that failed before any of it arrived. */
export const failureFields = (error: MessageError): Partial<ChatMessage> => ({
  content: error.message,
  ...incompleteFields(error),
})

/** Why an answer is incomplete, in the current language. */
export const failureOf = ({ failure, failureWords }: Partial<ChatMessage>) =>
  failureWords ? translate(failureWords) : failure

/** The messages that are being written, each with a function that returns its stored form. */
const unfinished = new WeakMap<ChatMessage, () => ChatMessage>()

/** Marks a message as being written. Until `endWriting`, `stored()` is what gets stored, in case this window closes. */
export const beginWriting = (message: ChatMessage, stored: () => ChatMessage) => {
  unfinished.set(message, stored)
  holdLock(message)
  // Not enumerable, so that copies of the message don't have it.
  Object.defineProperty(message, 'isStreaming', { value: true, configurable: true })
}

export const endWriting = (message: ChatMessage) => {
  unfinished.delete(message)
  releaseLock(message)
  delete message.isStreaming
}

/** The message as it is stored, sent and copied. While it is being written, that isn't the message itself. */
export const storedForm = (message: ChatMessage): ChatMessage => unfinished.get(message)?.() ?? message

/** Replaces all fields of an object in place, so that whoever references it sees the new ones. */
export const replaceFields = <T extends Record<string, unknown>>(record: T, fields: T): T => {
  for (const field of Object.keys(record)) if (!(field in fields)) delete record[field]
  return Object.assign(record, fields)
}

/** Ends a message that nobody will finish: it takes on its stored form. */
export const interruptMessage = (message: ChatMessage) => {
  replaceFields(message, storedForm(message))
  endWriting(message)
}
