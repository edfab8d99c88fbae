import type { ActionId, ConciergeEntry, ConciergeImage } from '../../common/concierge'
import type { List } from '../chat/shown'
import { ownState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** The thread that a request is about: the one that was open when it was made, or that its actions opened since. */
export interface Aim {
  thread: Thread | undefined
  /** An action has opened it, and the person hasn't named it: they asked for nothing there. */
  isFound?: boolean
}

/** Something that a person asked for. */
export interface Request {
  /** Their own words. */
  texto: string
  /** The same as the model reads it, with what they pasted. */
  content: ConciergeEntry['content']
  aim: Aim
  /** Actions that are its next step. Otherwise the model is asked. */
  first?: ActionCard[]
  /** An answer that only promised something: the model is asked, out of sight, what it meant to do. */
  promised?: Answer
}

/** An action that the model asked for. */
export interface ActionCard {
  id: ActionId
  args: string[]
  status: 'proposta' | 'rodando' | 'feita'
  /** Why it didn't work. */
  reason?: string
  /** What else people should know of what it did. */
  nota?: string
  /** The model had read words of others when it asked for this. */
  afterOthers: boolean
  /** It waits for the person's click: then it goes on with what it is a part of, in the thread that was meant. */
  waits?: Request
  /** They have clicked it, and its turn comes. */
  isAllowed?: boolean
  /** Takes back what it did. */
  undo?(): unknown
}

/** What the concierge says. */
export interface Answer {
  role: 'ai'
  /** What people read of it. */
  content: string
  isStreaming?: boolean
  actions: ActionCard[]
  /** What it asked for and nobody can do, with the reason, as the model hears it. */
  impossible: string[]
  /** Why there is none, and the request that can be made again. */
  failure?: string
  again?: Request
}

/** Pictures from image banks, and which of them the person put into a thread. */
export interface Gallery {
  role: 'images'
  termo: string
  images: ConciergeImage[]
  sent: Set<ConciergeImage>
}

/** What the program says by itself, in Portuguese. The model doesn't hear of it. */
export interface Notice {
  role: 'notice'
  content: string
}

export type Line = { role: 'user'; content: string } | Answer | Gallery | Notice

/** Actions that follow one another without the person. */
export interface Chain {
  /** The action that is being done, and which one it is of how many. In between, the model is asked. */
  doing?: { id: ActionId; place: string }
  /** New directions of the person, until it takes them up. */
  steers: Request[]
  /** Breaks off the answer under way, after the person has stopped and wants something else. */
  late: AbortController
}

/** A file that goes with the next request: its text, or a picture as an address. */
export type Pasted =
  { tipo: 'texto'; name: string; text: string; truncado: boolean } | { tipo: 'imagem'; name: string; base64: string }

/** One conversation with the concierge. Whatever began in it ends with it. */
const newTalk = () => ({
  /** What the model reads. */
  historico: [] as ConciergeEntry[],
  /** What people read, and where it is shown. Entries change in place. */
  lines: [] as Line[],
  list: undefined as List<Line> | undefined,
  /** What stands in the text box, and what was pasted into it. */
  typed: '',
  colados: [] as Pasted[],
  /** Texts that were pasted into the words of the next request: others may have written them. */
  copied: [] as string[],
  /** Requests that wait for the end of others. */
  filaPedidos: [] as Request[],
  isBusy: false,
  /** Ends what is being served: its first answer breaks off, and none of its actions begins any more. */
  stop: new AbortController(),
  chain: null as Chain | null,
  /** Ways to go on are offered: after a small deed, behind one line. */
  offers: undefined as 'line' | 'ways' | undefined,
  /** All words that the person has written themselves, in small letters, and the web addresses. */
  said: new Set<string>(),
  addresses: new Set<string>(),
  /** The model has read what others wrote. */
  hasReadOthers: false,
  /** It has asked for all names, also those that others gave. */
  readsNames: false,
  end: new AbortController(),
})
export type Talk = ReturnType<typeof newTalk>

export const concierge = ownState('concierge', () => ({
  talk: newTalk(),
  isShown: false,
  /** It stands in a corner, over a page that can be used. */
  floats: false,
}))

/** Ends the conversation with everything that runs in it, and begins another one. */
export const renewTalk = () => {
  concierge.talk.end.abort()
  concierge.talk = newTalk()
}

/** A claim must not stand where nothing came of it. */
export const NOTHING_DONE = 'Nada foi feito, e nada foi alterado.'

export const say = (talk: Talk, content: string) => void talk.lines.push({ role: 'notice', content })
