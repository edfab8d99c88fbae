import type { ActionId, ConciergeEntry, ConciergeImage } from '../../common/concierge'
import type { MessageList } from '../chat/message-lists'
import { ownState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** The thread that a request is about: the one that was open when it was made, or that its actions opened since. */
export interface Aim {
  thread: Thread | undefined
  /** An action has opened the thread, which the person never named: they asked for nothing there. */
  isFound?: boolean
}

/** A request from the person. */
export interface UserRequest {
  /** The person's own words. */
  texto: string
  /** The message for the model: those words, and what was pasted with them. */
  content: ConciergeEntry['content']
  aim: Aim
  /** Actions to begin with. Without them, the model is asked first. */
  firstActions?: ActionCard[]
  /** An answer that only claimed to act. The model is asked, without people seeing it, what it meant to do. */
  promised?: Answer
}

/** An action that the model asked for. */
export interface ActionCard {
  id: ActionId
  args: string[]
  status: 'proposta' | 'rodando' | 'feita'
  /** Why the action failed. */
  reason?: string
  /** A remark for the person about the result. */
  nota?: string
  /** The action brought only a part of what was asked for. */
  isIncomplete?: boolean
  /** The model had read text by others before it asked for the action. */
  afterOthers: boolean
  /** Set if the action needs the person's click: the request that it is a part of, and that goes on after the click. */
  heldRequest?: UserRequest
  /** The person has clicked, and the action will follow as soon as it is its turn. */
  isAllowed?: boolean
  /** Undoes the action. */
  undo?(): unknown
}

/** An answer of the concierge's model. */
export interface Answer {
  role: 'ai'
  /** The text for people, without markers. */
  content: string
  isStreaming?: boolean
  actions: ActionCard[]
  /** Actions that it asked for and that don't exist, or whose markers are incomplete, with the reason for the model. */
  impossible: string[]
  /** Why there is no answer, and the request to repeat. */
  failure?: string
  again?: UserRequest
}

/** Pictures from image banks, and which of them the person put into a thread. */
export interface Gallery {
  role: 'images'
  termo: string
  images: ConciergeImage[]
  sent: Set<ConciergeImage>
}

/** A message of the program itself, in Portuguese. The model doesn't get it. */
export interface Notice {
  role: 'notice'
  content: string
}

export type Line = { role: 'user'; content: string } | Answer | Gallery | Notice

/** A series of actions and answers that runs by itself. */
export interface Chain {
  /** The current action, and its place among those of the answer. Absent while the model is being asked. */
  doing?: { id: ActionId; place: string }
  /** New directions from the person, until the chain takes them up. */
  steers: UserRequest[]
  /** Aborts the current answer, once the person has stopped the chain and sent another request. */
  answerAbort: AbortController
}

/** A file for the next request: its text, or a picture as a data URL. */
export type PastedFile =
  { tipo: 'texto'; name: string; text: string; truncado: boolean } | { tipo: 'imagem'; name: string; base64: string }

/** One conversation with the concierge. Whatever began in it ends with it. */
const newTalk = () => ({
  /** The conversation as the model gets it. */
  historico: [] as ConciergeEntry[],
  /** The conversation as people see it, and its view on the page. Change lines in place. */
  lines: [] as Line[],
  list: undefined as MessageList<Line> | undefined,
  /** The text in the text box, and the files that were pasted into it. */
  typed: '',
  colados: [] as PastedFile[],
  /** Texts that were pasted into the next request, and that others may have written. */
  copied: [] as string[],
  /** Requests that wait for the end of others. */
  filaPedidos: [] as UserRequest[],
  isBusy: false,
  /** Stops the current request: its first answer is cut off, and no further action begins. */
  stop: new AbortController(),
  chain: null as Chain | null,
  /** How next steps are offered: openly (`ways`), or folded into one line after a single action. */
  offers: undefined as 'line' | 'ways' | undefined,
  /** All words that the person has written themselves, in lower case, and all web addresses. */
  said: new Set<string>(),
  addresses: new Set<string>(),
  /** Whether the model has read text by others. */
  hasReadOthers: false,
  /** Whether the model has asked for names in full, including those that others chose. */
  readsNames: false,
  end: new AbortController(),
})
export type Talk = ReturnType<typeof newTalk>

export const concierge = ownState('concierge', () => ({
  talk: newTalk(),
  isShown: false,
  /** Whether it is in its corner, where the page can be used, instead of in the middle. */
  floats: false,
}))

/** Ends the conversation with everything that runs in it, and begins another one. */
export const renewTalk = () => {
  concierge.talk.end.abort()
  concierge.talk = newTalk()
}

/** Shown if no action has begun, although the model asked for some or claims to have acted. */
export const NOTHING_DONE = 'Nada foi feito, e nada foi alterado.'

export const addNotice = (talk: Talk, content: string) => void talk.lines.push({ role: 'notice', content })
