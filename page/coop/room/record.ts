import { parsed } from '../../../common/json'
import { wordsOf } from '../../chat/transcript'
import { failure, fmtNumber, isSaid } from '../../kernel/language'
import { coopSafeColor, coopSafeUrl } from '../../kernel/person'
import { analysisTold } from '../../knowledge/card'
import { estruturaDeDados, setPlan } from '../../structure/plan'
import { cardFields, readCard } from '../../tasks/stored-card'
import { type ChatMessage, cutShort, hasFailed, newMessage, type OwnWords, sayingAnew } from '../../threads/message'
import { isPrivate } from './marks'
import { cardInRoom } from './plans'
import { COOP_COLORS, type CoopSession, coopIsHost, coopParticipant, coopSelf } from './session'

/** A message as the room keeps it. */
export interface RoomMessage {
  role?: string
  /** Absent while whoever brought it hides it: it has no more than its place then. */
  content?: string
  /** The message's identity in everybody's thread. Older programs write none. */
  mid?: string
  /** Who brought it. The room makes sure of that; their name and face are those in its list of people. */
  coopAuthor?: string
  coopName?: string
  coopColor?: string
  coopAvatar?: string | null
  /** Somebody else's words from before, which only the host brings: the name and the face are those that it says. */
  quoted?: true
  coopReplyTo?: string
  coopReplyColor?: string
  /** The web pages that an answer was made from, and its picture. */
  sources?: ChatMessage['sources'] | null
  genImageUrl?: string | null
  /** Why an answer isn't whole, and the same as data, for readers of another language. */
  failure?: string | null
  failureWords?: string | null
  /** What the program itself says in its content, as data too. */
  ownWords?: string | null
  /** A task's card, as data too. */
  task?: string | null
  /** What it answers, if others have spoken since: it stands there. */
  after?: string
  /** A plan's card in the room, with what it says now. */
  estruturaKey?: string
  estruturaOwner?: unknown
  estruturaSnapshot?: unknown
  /** When the service got it, and when a new answer came in its place. */
  ts?: number
  changedTs?: number
  /** When it was said, which may have been before there was a room. */
  saidTs?: number
}

const LONGEST = 20_000

const LONGEST_FAILURE = 500

const MOST_SOURCES = 20

/** A picture's address at the service. Another one would tell its server where each of the others is. */
const PICTURE = /^\/pictures\/[\w-]{1,64}$/

const text = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest) : '')

/** What people can read of a message, with the names of the files that went with it. */
export const readable = (message: ChatMessage) => {
  const files = message.attachedFiles ?? (message.fileRef ? [message.fileRef] : [])
  // Where nothing was said with them, the other words are for the model.
  const words = files.length && !message.isHtml ? message.content : wordsOf(message)
  return [...files.map(({ name }) => `📎 ${name}`), words].filter(Boolean).join('\n')
}

/** Cards of tools, greetings, and files that were read for the model stay where they are. */
export const isShared = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.greeting &&
  !message.isStreaming &&
  !message.isWorkspaceContext &&
  !isPrivate(message) &&
  /\S/.test(readable(message))

const toldOf = (message: ChatMessage) =>
  message.analysis ? analysisTold(message.analysis) : { content: readable(message), ownWords: message.ownWords }

/** What a room shows of a message. */
export const contentOf = (message: ChatMessage) =>
  toldOf(message).content.slice(0, hasFailed(message) ? LONGEST_FAILURE : LONGEST)

/** The web pages among an answer's sources. */
const pagesIn = (sources: RoomMessage['sources']) =>
  Object.values(sources ?? {})
    .filter(one => /^https?:\/\/.{1,1990}$/i.test(text(one?.url, 2000)))
    .slice(0, MOST_SOURCES)
    .map(({ title, url }) => ({ title: text(title, 300), url }))

const pictureIn = (url: unknown) => (PICTURE.test(text(url, 80)) ? (url as string) : null)

/** What the others learn of an answer that isn't whole, be it only for them. */
const missingIn = (message: ChatMessage): Partial<ChatMessage> => {
  if (message.failure || message.role !== 'ai' || readable(message).length <= LONGEST) return message
  return cutShort(failure('A sala só mostra os primeiros {n} caracteres desta resposta.', { n: fmtNumber(LONGEST) }))
}

/** Data as a text that a room takes. What is longer isn't told. */
const asText = (data: unknown, longest: number) => {
  const told = data ? JSON.stringify(data) : null
  return told && told.length <= longest ? told : null
}

const ownWordsIn = (told: unknown): OwnWords[] => {
  const read = dataIn(told)
  return Array.isArray(read)
    ? read.filter(one => typeof one?.at === 'number' && typeof one.said === 'string' && isSaid(one.words))
    : []
}

const dataIn = (told: unknown): unknown => parsed(text(told, 4000))

/** A task's card shows no more of its description than its beginning. */
const taskOf = ({ task }: ChatMessage) => task && { ...task, ...('desc' in task && { desc: task.desc.slice(0, 1000) }) }

/** A message as a room gets it. What is null there takes away what an older version had. */
export const recordOf = (message: ChatMessage, { selfId, room }: CoopSession): RoomMessage & { isHtml?: boolean } => {
  const { name = '', color = '', avatar = null } = coopSelf() ?? {}
  const { role, mid, coopAuthor, coopName, coopColor, coopAvatar, coopReplyTo, coopReplyColor, ts } = message
  const { failure, failureWords } = missingIn(message)
  const { ownWords } = toldOf(message)
  const isQuoted = coopIsHost() && !!coopName && (coopAuthor !== selfId || coopName !== name)
  const place = {
    role,
    mid,
    coopAuthor: selfId,
    ...(coopReplyTo && coopReplyColor && { coopReplyTo, coopReplyColor }),
    // Only a host brings answers that were given to nobody.
    ...(role === 'ai' && !coopReplyTo && !coopIsHost() && { coopReplyTo: selfId }),
    ts: room!.live.serverTimestamp() as unknown as number,
  }
  if (message.inactive) return place
  return {
    ...place,
    content: contentOf(message),
    isHtml: false,
    ...(isQuoted
      ? { quoted: true, coopName, coopColor: coopColor ?? '', coopAvatar: coopSafeUrl(coopAvatar) }
      : { coopName: name, coopColor: color, coopAvatar: avatar }),
    failure: failure?.slice(0, LONGEST_FAILURE) ?? null,
    failureWords: asText(failureWords, 2000),
    ownWords: asText(ownWords?.length && ownWords, 4000),
    task: asText(taskOf(message), 4000),
    sources: pagesIn(message.sources),
    genImageUrl: pictureIn(message.genImageUrl),
    ...(ts && { saidTs: ts }),
  }
}

/** Whose words these are, as the others know them. */
const speaker = ({ quoted, coopAuthor, coopName, coopColor, coopAvatar }: RoomMessage) => {
  const { name, color, avatar } = quoted
    ? { name: text(coopName, 120), color: coopSafeColor(coopColor), avatar: coopSafeUrl(coopAvatar) }
    : { name: '', color: '', avatar: null, ...coopParticipant(coopAuthor) }
  // Without a colour they would look like the reader's own.
  return { coopName: name, coopColor: color || COOP_COLORS[0], coopAvatar: avatar }
}

/** A message of somebody else, or of this person from another device. Only people and models speak in a room. */
export const received = (
  key: string,
  sent: RoomMessage,
  { selfId, room }: Pick<CoopSession, 'selfId' | 'room'>,
): ChatMessage | null => {
  const { role = 'user', coopAuthor, ts, changedTs, saidTs } = sent
  if ((role !== 'user' && role !== 'ai') || typeof ts !== 'number') return null
  const mid = /^[\w-]{1,64}$/.test(text(sent.mid, 65)) ? sent.mid! : key
  // An older program of the same person wrote it, and nobody can tell whether it is here.
  if (coopAuthor === selfId && mid === key) return null
  const replyColor = coopSafeColor(sent.coopReplyColor)
  const failure = text(sent.failure, LONGEST_FAILURE)
  const failureWords = dataIn(sent.failureWords)
  const ownWords = ownWordsIn(sent.ownWords)
  const task = readCard(dataIn(sent.task))
  const genImageUrl = pictureIn(sent.genImageUrl)
  const sources = pagesIn(sent.sources)
  const message: ChatMessage = {
    ...newMessage({ role, content: text(sent.content, LONGEST) }),
    mid,
    ts: typeof saidTs === 'number' ? Math.min(saidTs, ts) : ts,
    ...(typeof changedTs === 'number' && { changedTs }),
    ...(room && { coopRoom: room.code }),
    coopAuthor: text(coopAuthor, 140),
    ...speaker(sent),
    ...(replyColor && { coopReplyTo: text(sent.coopReplyTo, 140), coopReplyColor: replyColor }),
    ...(failure && { failure, ...(isSaid(failureWords) && { failureWords }) }),
    ...(ownWords.length && sayingAnew(text(sent.content, LONGEST), ownWords)),
    ...(task && cardFields(task)),
    ...(sources.length && { sources }),
    ...(genImageUrl && { genImageUrl }),
    // This person's own message is whole where they wrote it: that version stands.
    ...(coopAuthor === selfId ? { changedTs: 0 } : { remote: true }),
  }
  const card = text(sent.estruturaKey, 64)
  if (card) {
    Object.assign(message, { estruturaKey: card, isHtml: true })
    setPlan(message, estruturaDeDados(cardInRoom(card) ?? sent.estruturaSnapshot))
  }
  return message
}
