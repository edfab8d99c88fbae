import { parseJson } from '../../../common/json'
import { messageText } from '../../chat/transcript'
import { fmtNumber, isTranslatable, t, translatedError } from '../../kernel/language'
import { coopSafeColor, coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { analysisForRoom } from '../../knowledge/card'
import { estruturaDeDados, setPlan } from '../../structure/plan'
import { cardFields, readCard } from '../../tasks/stored-card'
import {
  type ChatMessage,
  hasFailed,
  incompleteFields,
  newMessage,
  type ProgramPhrase,
  retranslate,
} from '../../threads/message'
import { isPrivate } from './message-rooms'
import { planInRoom } from './plans'
import { COOP_COLORS, type CoopSession, coopIsHost, coopParticipant, coopSelf } from './session'

/** A message as the room keeps it. */
export interface RoomMessage {
  role?: string
  /** Absent while the sender hides the message: the room then only has its place. */
  content?: string
  /** The message's id, the same in everybody's thread. Older versions of the program don't send one. */
  mid?: string
  /** Who sent it, which the database rules enforce. Name and face come from the list of participants. */
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  /** Set if the host passes on what somebody else said earlier. Only then do the fields above give the name and the face. */
  quoted?: true
  coopReplyTo?: string
  coopReplyColor?: string
  /** The web pages that an answer was made from, and its picture. */
  sources?: ChatMessage['sources'] | null
  genImageUrl?: string | null
  /** Why an answer is incomplete: as text, and as JSON that is translated for each reader. */
  failure?: string | null
  failureWords?: string | null
  /** The parts of `content` that the program itself wrote, as JSON that is translated for each reader. */
  ownWords?: string | null
  /** A task's card, as JSON. */
  task?: string | null
  /** The `mid` of the prompt that this answers: it stands below that one, even if others have written since. */
  after?: string
  /** A plan's key among the room's `estruturas`, with its owner and a copy from when it was sent. */
  estruturaKey?: string
  estruturaOwner?: unknown
  estruturaSnapshot?: unknown
  /** When the service received it, and when a new answer replaced it. */
  ts?: number
  changedTs?: number
  /** When it was said, which may have been before there was a room. */
  saidTs?: number
}

const MAX_MESSAGE_CHARS = 20_000

const MAX_FAILURE_CHARS = 500

const MAX_SOURCES = 20

/** A picture's path at our own service. Any other server would learn the IP address of everybody in the room. */
const PICTURE_PATH = /^\/pictures\/[\w-]{1,64}$/

const text = (value: unknown, maxLength: number) => (typeof value === 'string' ? value.slice(0, maxLength) : '')

/** The text of a message as people read it, with the names of its files. */
export const readableText = (message: ChatMessage) => {
  const files = message.attachedFiles ?? (message.fileRef ? [message.fileRef] : [])
  // Where a message is nothing but files, its `promptText` is only for the model.
  const words = files.length && !message.isHtml ? message.content : messageText(message)
  return [...files.map(({ name }) => `📎 ${name}`), words].filter(Boolean).join('\n')
}

/** Whether a message may go to a room. Tool cards, greetings and files that were read for the model don't. */
export const canBeShared = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.greeting &&
  !message.isStreaming &&
  !message.isWorkspaceContext &&
  !isPrivate(message) &&
  /\S/.test(readableText(message))

const contentForRoom = (message: ChatMessage) =>
  message.analysis ? analysisForRoom(message.analysis) : { content: readableText(message), ownWords: message.ownWords }

/** The text that a room gets of a message. */
export const textForRoom = (message: ChatMessage) =>
  contentForRoom(message).content.slice(0, hasFailed(message) ? MAX_FAILURE_CHARS : MAX_MESSAGE_CHARS)

/** The web pages among an answer's sources. */
const pagesIn = (sources: RoomMessage['sources']) =>
  Object.values(sources ?? {})
    .filter(one => /^https?:\/\/.{1,1990}$/i.test(text(one?.url, 2000)))
    .slice(0, MAX_SOURCES)
    .map(({ title, url }) => ({ title: text(title, 300), url }))

/** The path of a generated picture, or null if it isn't one at our own service. */
export const pictureIn = (url: unknown) => (PICTURE_PATH.test(text(url, 80)) ? (url as string) : null)

/** The failure that the others see in an answer. An answer that is too long for the room is incomplete only for them. */
const failureForRoom = (message: ChatMessage): Partial<ChatMessage> => {
  if (message.failure || message.role !== 'ai' || readableText(message).length <= MAX_MESSAGE_CHARS) return message
  return incompleteFields(
    translatedError('A sala só mostra os primeiros {n} caracteres desta resposta.', {
      n: fmtNumber(MAX_MESSAGE_CHARS),
    }),
  )
}

/** Data as JSON, or null if that is longer than the room accepts. */
const jsonWithin = (data: unknown, maxLength: number) => {
  const json = data ? JSON.stringify(data) : null
  return json && json.length <= maxLength ? json : null
}

const ownWordsIn = (json: unknown): ProgramPhrase[] => {
  const phrases = dataIn(json)
  return Array.isArray(phrases)
    ? phrases.filter(one => typeof one?.at === 'number' && typeof one.said === 'string' && isTranslatable(one.words))
    : []
}

const dataIn = (json: unknown): unknown => parseJson(text(json, 4000))

/** The beginning of a task's description is enough, since its card shows no more. */
const taskOf = ({ task }: ChatMessage) => task && { ...task, ...('desc' in task && { desc: task.desc.slice(0, 1000) }) }

/** A message as it is written to a room. Null removes a field that an earlier version had. */
export const toRoomMessage = (
  message: ChatMessage,
  { selfId, room }: CoopSession,
): RoomMessage & { isHtml?: boolean } => {
  const { name = '', color = '', avatar = null } = coopSelf() ?? {}
  const { role, mid, coopAuthor, coopName, coopColor, coopAvatar, coopReplyTo, coopReplyColor, ts } = message
  const { failure, failureWords } = failureForRoom(message)
  const { ownWords } = contentForRoom(message)
  const isQuoted = coopIsHost() && !!coopName && (coopAuthor !== selfId || coopName !== name)
  const header = {
    role,
    mid,
    coopAuthor: selfId,
    ...(coopReplyTo && coopReplyColor && { coopReplyTo, coopReplyColor }),
    // The database rules accept an answer without `coopReplyTo` only from the host.
    ...(role === 'ai' && !coopReplyTo && !coopIsHost() && { coopReplyTo: selfId }),
    ts: room!.live.serverTimestamp() as unknown as number,
  }
  if (message.inactive) return header
  return {
    ...header,
    content: textForRoom(message),
    isHtml: false,
    ...(isQuoted
      ? { quoted: true, coopName, coopColor: coopColor ?? '', coopAvatar: coopSafeUrl(coopAvatar) }
      : { coopName: name, coopColor: color, coopAvatar: avatar }),
    failure: failure?.slice(0, MAX_FAILURE_CHARS) ?? null,
    failureWords: jsonWithin(failureWords, 2000),
    ownWords: jsonWithin(ownWords?.length && ownWords, 4000),
    task: jsonWithin(taskOf(message), 4000),
    sources: pagesIn(message.sources),
    genImageUrl: pictureIn(message.genImageUrl),
    ...(ts && { saidTs: ts }),
  }
}

/** Whether somebody in the room has this name. */
const isNameTaken = (wanted: string) =>
  !!state.coopSession?.participants.some(({ name }) => name.trim().toLowerCase() === wanted.trim().toLowerCase())

/**
 * The name, colour and face to show for a message. Somebody whom the host has removed isn't in the list of participants any more:
 * the message itself then gives the name, unless that is one of a person in the list.
 */
const speaker = ({ quoted, coopAuthor, coopName, coopColor, coopAvatar }: RoomMessage) => {
  const sentName = text(coopName, 120)
  const color = coopSafeColor(coopColor)
  const listed = coopParticipant(coopAuthor)
  const { name, ...look } = quoted
    ? { name: sentName, color, avatar: coopSafeUrl(coopAvatar) }
    : (listed ?? { name: isNameTaken(sentName) ? '' : sentName, color, avatar: null })
  // Without a name, a model would take the words for the reader's own; without a colour, the message would look like that.
  return { coopName: name || t('Alguém'), coopColor: look.color || COOP_COLORS[0], coopAvatar: look.avatar }
}

/** Turns a record from the room into a message, or null if it can't be used. All its fields are checked: others wrote them. */
export const fromRoomMessage = (
  key: string,
  sent: RoomMessage,
  { selfId, room }: Pick<CoopSession, 'selfId' | 'room'>,
): ChatMessage | null => {
  const { role = 'user', coopAuthor, ts, changedTs, saidTs } = sent
  if ((role !== 'user' && role !== 'ai') || typeof ts !== 'number') return null
  const mid = /^[\w-]{1,64}$/.test(text(sent.mid, 65)) ? sent.mid! : key
  // This person sent it with an older version of the program. Without a `mid`, nothing tells if the thread has it already.
  if (coopAuthor === selfId && mid === key) return null
  const replyColor = coopSafeColor(sent.coopReplyColor)
  const failure = text(sent.failure, MAX_FAILURE_CHARS)
  const failureWords = dataIn(sent.failureWords)
  const ownWords = ownWordsIn(sent.ownWords)
  const task = readCard(dataIn(sent.task))
  const genImageUrl = pictureIn(sent.genImageUrl)
  const sources = pagesIn(sent.sources)
  const message: ChatMessage = {
    ...newMessage({ role, content: text(sent.content, MAX_MESSAGE_CHARS) }),
    mid,
    ts: typeof saidTs === 'number' ? Math.min(saidTs, ts) : ts,
    ...(typeof changedTs === 'number' && { changedTs }),
    ...(room && { coopRoom: room.code }),
    coopAuthor: text(coopAuthor, 140),
    ...speaker(sent),
    ...(replyColor && { coopReplyTo: text(sent.coopReplyTo, 140), coopReplyColor: replyColor }),
    ...(failure && { failure, ...(isTranslatable(failureWords) && { failureWords }) }),
    ...(ownWords.length && retranslate(text(sent.content, MAX_MESSAGE_CHARS), ownWords)),
    ...(task && cardFields(task)),
    ...(sources.length && { sources }),
    ...(genImageUrl && { genImageUrl }),
    // The device that sent this person's own message has all of it: with `changedTs` 0, sync prefers that version.
    ...(coopAuthor === selfId ? { changedTs: 0 } : { remote: true }),
  }
  const planKey = text(sent.estruturaKey, 64)
  if (planKey) {
    Object.assign(message, { estruturaKey: planKey, isHtml: true })
    setPlan(message, estruturaDeDados(planInRoom(planKey) ?? sent.estruturaSnapshot))
  }
  return message
}
