import { fillPlaces } from '../../common/text'
import { now } from '../kernel/clock'
import { DEFAULT_TITLES, fmtDateTime, t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import type { ChatMessage } from './message'

/** "sync" (Synced, Sincronizada): cloud models, on all devices. "cofre" (Vault, Modo Cofre): never leaves this device. */
export type ThreadKind = 'sync' | 'cofre'

/** A file of a thread. This record is synced; the file's bytes stay in this device's file store, under `storageId`. */
export interface ThreadAttachment {
  name: string
  type: string
  date?: string
  /** Id such as "fid#x7k2p", unique in the thread. People mention the file by it in their prompts. */
  fid?: string
  /** The beginning of the file's text, of which the whole has `contentLength` characters. */
  content?: string | null
  contentLength?: number
  extracting?: boolean
  /** Why the file has no text, or what to know about the text it has. Both are Portuguese, for `t`. */
  extractError?: string
  extractNote?: string
  storageId?: string | null
  /** The person saved this file from a reply. */
  generated?: boolean
  analysisStatus?: 'analyzed' | 'stored'
  [field: string]: unknown
}

/** What this device has changed in a thread and the cloud has not confirmed. */
export interface Unsent {
  /** The `mid`s of new and changed messages. */
  messages?: string[]
  /**
   * Other changed fields, each with the hash (`hashOf`) of what the cloud holds there. A value that was sent but never confirmed
   * may be there instead: its hash follows after a space.
   */
  fields?: Record<string, string>
  /** The thread is private, or was so for a while: the cloud's copy may have changed independently. */
  apart?: boolean
}

/** An entry of a thread's history. It is stored in Portuguese, and translated when it is shown. */
export interface LogEntry {
  type: string
  text: string
  time: string
  /** Only for a text with values: its template, and the values, for the translation. */
  form?: string
  values?: Record<string, string | number>
}

/** A summary of the first `ate` messages that `conversationForModel` returns, of which the last has the `mid` `ultima`. */
export interface ThreadSummary {
  texto: string
  ate?: number
  ultima?: string
  /** The hash of that message's text, since another answer may take its place. */
  fala?: string
  /** The hash of which answers the summary covers, since an earlier one may be replaced, too. Older versions stored none. */
  falas?: string
  em: number
  /** A person wrote this text. */
  manual?: boolean
  /** The last text that a person wrote, once a model has extended it. */
  written?: ThreadSummary
  /** The summary before its last updates, the newest first. One of them is restored when the last messages are hidden. */
  earlier?: Pick<ThreadSummary, 'texto' | 'ate' | 'ultima' | 'fala' | 'falas' | 'em'>[]
}

/** A conversation with all that belongs to it: one record on the device, and one in the cloud when Synced. */
export interface Thread {
  /** Unique on this device. Other devices may hold the thread under another id. */
  id: number
  /** The thread's first `id`, the same on every device. The service stores a thread's knowledge and public link under it. */
  bornId?: number
  title: string
  /** The last title that the person or the program gave. If `title` differs, a model or somebody else wrote that one. */
  givenTitle?: string
  desc: string
  tags: string[]
  rating: number
  fav: boolean
  pinned: boolean
  archived: boolean
  /** When the thread began, got its last prompt or left its room, as `dateText` writes it. The search by date reads this text. */
  updatedAt: string
  /** Time of the last change in ms, by the service's clock. Sync prefers the newer copy. */
  updatedTs: number
  lastDownloaded: string | null
  /** `messageIndex` is the place of the prompt in `messages`. */
  activities: { summary: string; timestamp: string; messageIndex: number }[]
  logs: LogEntry[]
  previews: { code: string; timestamp: string }[]
  favorites: { content: string; timestamp: string; messageIndex: number; kind: 'ai' | 'user' }[]
  /** Stars that were given to replies, by their index in `messages`. */
  ratings: Record<string, number>
  messages: ChatMessage[]
  attachments: ThreadAttachment[]
  /** Id of the thread's project (`Folder`). */
  folder: string | null
  /** A folder on this computer's disk, linked on the desktop. */
  folderPath: string | null
  /** The knowledge project linked to it. */
  projectId?: string | null
  /** Name and self-description of the person who created the thread, as they were then. */
  userContext?: { name: string; context: string } | null
  /** The instruction that the person set for this thread. */
  directive?: string
  autoResumo?: ThreadSummary
  /** Absent until the person chooses one, and nothing is sent before. Older threads without a kind count as Synced. */
  kind?: ThreadKind
  mode?: 'texto' | 'codigo' | 'imagem'
  tracker?: boolean
  imageRatio?: string
  imageRes?: string
  /** The six characters by which people tell threads apart, made by `threadCode`. */
  code?: string
  /** The thread's key in the cloud, the same on every device. Given before the thread is first sent. */
  syncId?: string
  branchOf?: { code: string; title: string }
  privateBranch?: { code: string; criadoEm: number }
  publicToken?: string
  publicAt?: string
  skillsJaUsadas?: boolean
  skillsUsadasNomes?: string[]
  coopRoom?: string
  /** Summary for the model's answers in a room: it covers only messages that the room's people know. */
  coopResumo?: ThreadSummary
  coopGuest?: boolean
  coopMembers?: { name: string; color: string; avatar?: string | null; online?: boolean }[]
  coopBannerHidden?: boolean
  mcpAgentOn?: boolean
  /**
   * Hashes of the tool servers that the person lets run without asking. Only valid while the thread has this `kind`, and until
   * somebody else writes in it: `others` is a hash of which messages of theirs it had, and absent if there were none.
   */
  mcpTrusted?: { kind: ThreadKind; servers: string[]; others?: string }
  onbSeed?: boolean
  /**
   * The version that the cloud has, as far as this device knows: the time of the upload in ms, always higher than the version
   * before. Absent until the first upload.
   */
  sentTs?: number
  /** When messages and files were deleted, by `mid` or `fid`. Without an entry, one that only one copy has counts as new. */
  removed?: Record<string, number>
  /** Changes that the cloud has not confirmed. Only stored on this device. */
  unsent?: Unsent
  /** Fields of features and of newer versions. They are stored and synced like the others. */
  [field: string]: unknown
}

declare module '../kernel/state' {
  interface State {
    threads: Thread[]
    /** The id of the open thread, on the chat screen or in the grid's chat; null if there is none. */
    activeThreadId: number | null
    /** The text in the prompt box. */
    promptText: string
    /** The open thread's mode. */
    currentMode: 'texto' | 'codigo' | 'imagem'
    /** Whether the model is asked to reason, and its reasoning is shown. */
    trackerEnabled: boolean
  }
}
accountState(() => ({
  threads: [],
  activeThreadId: null,
  promptText: '',
  currentMode: 'texto',
  trackerEnabled: false,
}))

export const threadById = (id: number | null | undefined) =>
  id == null ? undefined : state.threads.find(thread => thread.id === id)

export const activeThread = () => threadById(state.activeThreadId)

export const getThreadKind = (thread?: Thread | null): ThreadKind => thread?.kind ?? 'sync'

/** Whether nothing of a thread leaves this device. */
export const isVault = (thread?: Pick<Thread, 'kind'> | null) => thread?.kind === 'cofre'

let lastId = 0

/**
 * A new thread id, never used before on this device: drafts and other data are stored under a thread's id. Another window may
 * choose the same one at the same time; then `storeThreads` gives the thread a new one.
 */
export const newId = () => {
  const largest = state.threads.reduce((most, thread) => Math.max(most, Number(thread.id) || 0), 0)
  lastId = Math.max(largest + 1 + Math.floor(Math.random() * 1000), Date.now(), lastId + 1)
  return lastId
}

export const twoDigits = (number: number) => String(number).padStart(2, '0')

/** Date and time with the day first, in every language and browser: "30/12/2026, 14:05:09". */
export const dateText = (time = now()) => {
  const date = new Date(time)
  const day = `${twoDigits(date.getDate())}/${twoDigits(date.getMonth() + 1)}/${date.getFullYear()}`
  return `${day}, ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}:${twoDigits(date.getSeconds())}`
}

/** Parses a text of `dateText`, or any other date as `Date.parse` does. NaN if neither works. */
export const parseLocaleDateMs = (text?: string | null): number => {
  if (!text) return Number.NaN
  const found = text.match(/(\d{1,2})\/(\d{1,2})\/(\d{4})(?:[,\s]+(\d{1,2}):(\d{2})(?::(\d{2}))?)?/)
  if (!found) return Date.parse(text)
  const [day, month, year, hours, minutes, seconds] = found.slice(1).map(part => Number(part ?? 0))
  return new Date(year, month - 1, day, hours, minutes, seconds).getTime()
}

/** A stored date as the reader's language writes it. */
export const formatDate = (text: string) => fmtDateTime(parseLocaleDateMs(text)) || text

export const addLog = (thread: Thread, type: string, text: string, values?: LogEntry['values']) => {
  const entry: LogEntry = {
    type,
    text: fillPlaces(text, values),
    time: dateText(),
    ...(values && { form: text, values }),
  }
  thread.logs.push(entry)
  return entry
}

/** Stored entries may still call a project a folder. */
export const logText = ({ text, form = text, values }: LogEntry) =>
  t(form.replace('Movida para a pasta:', 'Movida para o projeto:'), values)

/** When somebody last wrote in the thread, in ms. Changing its title or tags doesn't count. */
export const threadDateMs = (thread: Thread): number => {
  for (let at = (thread.messages?.length ?? 0) - 1; at >= 0; at--) {
    const { ts } = thread.messages[at]
    if (typeof ts === 'number') return ts
  }
  return typeof thread.updatedTs === 'number' ? thread.updatedTs : parseLocaleDateMs(thread.updatedAt)
}

/** Completes a record from the device or the cloud, which stores no empty lists. Older records also lack fields. */
export const wholeThread = (record: Partial<Thread>): Thread => {
  const thread = record as Thread
  for (const list of ['tags', 'messages', 'favorites', 'previews', 'activities', 'logs', 'attachments'] as const) {
    // The cloud returns a list as a map if its first entries are missing.
    if (!Array.isArray(thread[list])) (thread as Record<string, unknown>)[list] = Object.values(thread[list] ?? {})
  }
  if (!thread.ratings || Array.isArray(thread.ratings)) {
    thread.ratings = Object.fromEntries(Object.entries(thread.ratings ?? {}).filter(([, stars]) => stars))
  }
  for (const text of ['title', 'desc'] as const) if (typeof thread[text] !== 'string') thread[text] = ''
  thread.folder ??= null
  thread.folderPath ??= null
  if (typeof thread.updatedTs !== 'number' || Number.isNaN(thread.updatedTs)) {
    thread.updatedTs = parseLocaleDateMs(thread.updatedAt) || now()
  }
  return thread
}

/** Whether a title is the default one, in any language, perhaps followed by its project's name. */
export const isDefaultThreadTitle = (title?: string) => {
  const text = title?.trim() ?? ''
  return DEFAULT_TITLES.some(one => text === one || text.startsWith(`${one} — `))
}

export const greeting = () =>
  `${t('Oi! 👋 Sou o Velmora, seu parceiro de ideias por aqui. Bora criar algo bom juntos?')}\n\n${t(
    'Manda o que vier — escrita, código, campanhas, pesquisa, brainstorm... to pronto pra ajudar.',
  )}`
