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

const LONGEST = 20_000

const LONGEST_FAILURE = 500

const MOST_SOURCES = 20

/** A picture's path at our own service. Any other server would learn the IP address of everybody in the room. */
const PICTURE = /^\/pictures\/[\w-]{1,64}$/

const text = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest) : '')

/** The text of a message as people read it, with the names of its files. */
export const readable = (message: ChatMessage) => {
  const files = message.attachedFiles ?? (message.fileRef ? [message.fileRef] : [])
  // Where a message is nothing but files, its `promptText` is only for the model.
  const words = files.length && !message.isHtml ? message.content : wordsOf(message)
  return [...files.map(({ name }) => `📎 ${name}`), words].filter(Boolean).join('\n')
}

/** Whether a message may go to a room. Tool cards, greetings and files that were read for the model don't. */
export const isShared = (message: ChatMessage) =>
  ['user', 'ai'].includes(message.role) &&
  !message.greeting &&
  !message.isStreaming &&
  !message.isWorkspaceContext &&
  !isPrivate(message) &&
  /\S/.test(readable(message))

const toldOf = (message: ChatMessage) =>
  message.analysis ? analysisTold(message.analysis) : { content: readable(message), ownWords: message.ownWords }

/** The text that a room gets of a message. */
export const contentOf = (message: ChatMessage) =>
  toldOf(message).content.slice(0, hasFailed(message) ? LONGEST_FAILURE : LONGEST)

/** The web pages among an answer's sources. */
const pagesIn = (sources: RoomMessage['sources']) =>
  Object.values(sources ?? {})
    .filter(one => /^https?:\/\/.{1,1990}$/i.test(text(one?.url, 2000)))
    .slice(0, MOST_SOURCES)
    .map(({ title, url }) => ({ title: text(title, 300), url }))

const pictureIn = (url: unknown) => (PICTURE.test(text(url, 80)) ? (url as string) : null)

/** The failure that the others see in an answer. An answer that is too long for the room is incomplete only for them. */
const missingIn = (message: ChatMessage): Partial<ChatMessage> => {
  if (message.failure || message.role !== 'ai' || readable(message).length <= LONGEST) return message
  return cutShort(failure('A sala só mostra os primeiros {n} caracteres desta resposta.', { n: fmtNumber(LONGEST) }))
}

/** Data as JSON, or null if that is longer than the room accepts. */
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

/** The beginning of a task's description is enough, since its card shows no more. */
const taskOf = ({ task }: ChatMessage) => task && { ...task, ...('desc' in task && { desc: task.desc.slice(0, 1000) }) }

/** A message as it is written to a room. Null removes a field that an earlier version had. */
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
    // The database rules accept an answer without `coopReplyTo` only from the host.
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

/** The name, colour and face to show for a message. */
const speaker = ({ quoted, coopAuthor, coopName, coopColor, coopAvatar }: RoomMessage) => {
  const { name, color, avatar } = quoted
    ? { name: text(coopName, 120), color: coopSafeColor(coopColor), avatar: coopSafeUrl(coopAvatar) }
    : { name: '', color: '', avatar: null, ...coopParticipant(coopAuthor) }
  // Without a colour, the message would look like the reader's own.
  return { coopName: name, coopColor: color || COOP_COLORS[0], coopAvatar: avatar }
}

/** Turns a record from the room into a message, or null if it can't be used. All its fields are checked: others wrote them. */
export const received = (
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
    // The device that sent this person's own message has all of it: with `changedTs` 0, sync prefers that version.
    ...(coopAuthor === selfId ? { changedTs: 0 } : { remote: true }),
  }
  const card = text(sent.estruturaKey, 64)
  if (card) {
    Object.assign(message, { estruturaKey: card, isHtml: true })
    setPlan(message, estruturaDeDados(cardInRoom(card) ?? sent.estruturaSnapshot))
  }
  return message
}
