import { filled } from '../../common/text'
import { now } from '../kernel/clock'
import { DEFAULT_TITLES, fmtDateTime, t } from '../kernel/language'
import { accountState, state } from '../kernel/state'
import type { ChatMessage } from './message'

/** "sync" (Sincronizada): cloud models, on all devices. "cofre" (Modo Cofre): never leaves this device. */
export type ThreadKind = 'sync' | 'cofre'

/** A file of a thread. Its bytes stay in this device's file store under `storageId`; the record travels. */
export interface ThreadAttachment {
  name: string
  type: string
  date?: string
  /** What people name it by in their prompts, and the program everywhere; no other file of the thread has it. */
  fid?: string
  /** The beginning of its text; all of it has `contentLength` characters. */
  content?: string | null
  contentLength?: number
  extracting?: boolean
  /** Why there is no text, or what is odd about it: Portuguese sentences, for `t`. */
  extractError?: string
  extractNote?: string
  storageId?: string | null
  /** It was saved from a reply. */
  generated?: boolean
  analysisStatus?: 'analyzed' | 'stored'
  [field: string]: unknown
}

/** What was changed here since the cloud last held the thread as it stands here. */
export interface Unsent {
  /** Messages that are new or changed. */
  messages?: string[]
  /**
   * Other changed fields, with the print of what the cloud holds there as far as this device knows. Where nobody has heard
   * yet whether something arrived, the print of that follows after a space.
   */
  fields?: Record<string, string>
  /** It was a Vault thread meanwhile, so the cloud's copy went its own way. */
  apart?: boolean
}

/** One line of what happened in a thread. It is stored in Portuguese, and shown in the language of the moment. */
export interface LogEntry {
  type: string
  text: string
  time: string
  /** Where the text has values: the text without them, and what they are. */
  form?: string
  values?: Record<string, string | number>
}

/** What was said in a thread so far: `ate` messages of it, the last of them `ultima`. */
export interface ThreadSummary {
  texto: string
  ate?: number
  ultima?: string
  em: number
  /** A person wrote it. */
  manual?: boolean
  /** What a person wrote last, once a model has gone on from there. */
  written?: ThreadSummary
  /** How it stood before its last updates, the newest first: what is left of it once the last messages are withdrawn. */
  earlier?: Pick<ThreadSummary, 'texto' | 'ate' | 'ultima' | 'em'>[]
}

/** One conversation with all that belongs to it; one record on the device, and one in the cloud when Synced. */
export interface Thread {
  /** Given by the device that holds this copy, and never used twice there. */
  id: number
  /** The `id` it was made with. It travels: what the service keeps for a thread is found by it on every device. */
  bornId?: number
  title: string
  /** The title that the person or the program gave it last. Where `title` is another one, a model or somebody else did. */
  givenTitle?: string
  desc: string
  tags: string[]
  rating: number
  fav: boolean
  pinned: boolean
  archived: boolean
  /** Time of the last prompt as people read it, day first: the search by date reads it. */
  updatedAt: string
  /** The clock of the sync, in ms: the newer copy wins. */
  updatedTs: number
  lastDownloaded: string | null
  /** `messageIndex` is the place of the prompt in `messages`. */
  activities: { summary: string; timestamp: string; messageIndex: number }[]
  logs: LogEntry[]
  previews: { code: string; timestamp: string }[]
  favorites: { content: string; timestamp: string; messageIndex: number; kind: 'ai' | 'user' }[]
  /** Stars of single replies, by their place. */
  ratings: Record<string, number>
  messages: ChatMessage[]
  attachments: ThreadAttachment[]
  /** Id of the project folder (`Folder`) that it belongs to. */
  folder: string | null
  /** A folder on this computer's disk, linked on the desktop. */
  folderPath: string | null
  /** The knowledge project linked to it. */
  projectId?: string | null
  /** Who made it, as they were then. */
  userContext?: { name: string; context: string } | null
  /** The instruction that the person set for this thread. */
  directive?: string
  autoResumo?: ThreadSummary
  /** Absent until the person chose; then nothing was sent yet. */
  kind?: ThreadKind
  mode?: 'texto' | 'codigo' | 'imagem'
  tracker?: boolean
  imageRatio?: string
  imageRes?: string
  /** The six characters that people see; kept once shown. */
  code?: string
  /** The same on every device; given at the first push. */
  syncId?: string
  branchOf?: { code: string; title: string }
  privateBranch?: { code: string; criadoEm: number }
  publicToken?: string
  publicAt?: string
  skillsJaUsadas?: boolean
  skillsUsadasNomes?: string[]
  coopRoom?: string
  /** What was said in that room so far: its people know all that this sums up. */
  coopResumo?: ThreadSummary
  coopGuest?: boolean
  coopMembers?: { name: string; color: string; avatar?: string | null; online?: boolean }[]
  coopBannerHidden?: boolean
  mcpAgentOn?: boolean
  /** Tool servers that run unasked here, by their prints, as the person allowed while the thread was of that kind. */
  mcpTrusted?: { kind: ThreadKind; servers: string[] }
  onbSeed?: boolean
  /**
   * Which version of it the cloud has, as far as this device knows: the time of its sending, or one more than the version
   * before where a clock is slow. Absent until it had one.
   */
  sentTs?: number
  /** Messages and files that were taken out, by their `mid` or `fid`, with the time: an absence alone says nothing to other devices. */
  removed?: Record<string, number>
  /** Only on this device: there are changes that the cloud has not confirmed yet. */
  unsent?: Unsent
  /** Fields of newer builds and of features travel along. */
  [field: string]: unknown
}

declare module '../kernel/state' {
  interface State {
    threads: Thread[]
    /** The open thread, or null on the grid. */
    activeThreadId: number | null
    /** The open thread's own list, not a copy. */
    currentChatMessages: ChatMessage[]
    currentThreadAttachments: ThreadAttachment[]
    /** What stands in the prompt box. */
    promptText: string
    /** The open thread's mode. */
    currentMode: 'texto' | 'codigo' | 'imagem'
    /** The model is asked to reason, and its reasoning shows. */
    trackerEnabled: boolean
  }
}
accountState(() => ({
  threads: [],
  activeThreadId: null,
  currentChatMessages: [],
  currentThreadAttachments: [],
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

/** A new thread id: larger than any before, so that what other places keep for a thread never meets another one. */
export const newId = () => {
  const largest = state.threads.reduce((most, thread) => Math.max(most, Number(thread.id) || 0), 0)
  lastId = Math.max(largest + 1 + Math.floor(Math.random() * 1000), Date.now(), lastId + 1)
  return lastId
}

export const two = (number: number) => String(number).padStart(2, '0')

/** Date and time with the day first, in every language and browser: "30/12/2026, 14:05:09". */
export const dateText = (time = now()) => {
  const date = new Date(time)
  const day = `${two(date.getDate())}/${two(date.getMonth() + 1)}/${date.getFullYear()}`
  return `${day}, ${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`
}

/** Reads a text of that form; anything else as the platform does. Not a number when nobody can read it. */
export const parseLocaleDateMs = (text?: string | null): number => {
  if (!text) return Number.NaN
  const found = text.match(/(\d{1,2})\/(\d{1,2})\/(\d{4})(?:[,\s]+(\d{1,2}):(\d{2})(?::(\d{2}))?)?/)
  if (!found) return Date.parse(text)
  const [day, month, year, hours, minutes, seconds] = found.slice(1).map(part => Number(part ?? 0))
  return new Date(year, month - 1, day, hours, minutes, seconds).getTime()
}

/** A stored date as the reader's language writes it. */
export const readDate = (text: string) => fmtDateTime(parseLocaleDateMs(text)) || text

export const addLog = (thread: Thread, type: string, text: string, values?: LogEntry['values']) => {
  const entry: LogEntry = { type, text: filled(text, values), time: dateText(), ...(values && { form: text, values }) }
  thread.logs.push(entry)
  return entry
}

/** Stored entries may still call a project a folder. */
export const logText = ({ text, form = text, values }: LogEntry) =>
  t(form.replace('Movida para a pasta:', 'Movida para o projeto:'), values)

/** When somebody last wrote in it. Editing its card does not count. */
export const threadDateMs = (thread: Thread): number => {
  for (let at = (thread.messages?.length ?? 0) - 1; at >= 0; at--) {
    const { ts } = thread.messages[at]
    if (typeof ts === 'number') return ts
  }
  return typeof thread.updatedTs === 'number' ? thread.updatedTs : parseLocaleDateMs(thread.updatedAt)
}

/** A record from storage or the cloud, whole again: neither keeps empty lists, and older ones lack fields. */
export const wholeThread = (record: Partial<Thread>): Thread => {
  const thread = record as Thread
  for (const list of ['tags', 'messages', 'favorites', 'previews', 'activities', 'logs', 'attachments'] as const) {
    // A list whose first entries went comes back from the cloud as a map.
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

/** A title that nobody chose, in any language, alone or with the folder's name behind it. */
export const isDefaultThreadTitle = (title?: string) => {
  const text = title?.trim() ?? ''
  return DEFAULT_TITLES.some(one => text === one || text.startsWith(`${one} — `))
}

export const greeting = () =>
  `${t('Oi! 👋 Sou o Velmora, seu parceiro de ideias por aqui. Bora criar algo bom juntos?')}\n\n${t(
    'Manda o que vier — escrita, código, campanhas, pesquisa, brainstorm... to pronto pra ajudar.',
  )}`
