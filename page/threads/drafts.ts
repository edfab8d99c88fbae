import { parsed } from '../../common/json'
import { isOlder, keep, kept, timeAfter } from '../kernel/kept'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'

/** A thread's next prompt, while it isn't sent. It stays on this device. Features add fields for what will be sent with it. */
export interface Draft {
  text: string
  /** The ids (`fid`) of the thread's files that will be sent with the prompt. */
  files?: string[]
}

/** A thread's id, or null for the start screen. */
type Place = number | null

export const DRAFTS = 'velmora-drafts'

type More = Omit<Draft, 'text'>

/** Each draft's text by its key, and its other fields under that key with a "+", since older versions expect only texts. */
type Drafts = Record<string, string | More>

/** All drafts, while local storage refuses them. */
let refused: Drafts | null = null
let read = { json: '', drafts: {} as Drafts }

const drafts = (): Drafts => {
  if (refused) return refused
  const json = kept(DRAFTS) ?? '{}'
  if (json === read.json) return read.drafts
  read = { json, drafts: parsed<Drafts>(json) ?? {} }
  return read.drafts
}

const keyOf = (place: Place) => String(place ?? `start:${state.currentUser?.userId}`)

export const draftOf = (place: Place): Draft => {
  const key = keyOf(place)
  const { [key]: text = '', [`${key}+`]: more } = drafts()
  return { text: text as string, ...(more as More) }
}

const isFilled = (value: unknown) =>
  typeof value === 'string' ? value.trim() : Array.isArray(value) ? value.length : value

export const hasDraft = (place: Place) => Object.values(draftOf(place)).some(isFilled)

/** The key for the time of the last change. */
const TIME = 'velmora-drafts-changes'
/** The key of a copy in the browser's database, which writes to disk at once. Local storage may take a minute. */
const COPY = 'pendrel-drafts'

interface Copy {
  /** The time of the last change. */
  changes: number
  drafts: Drafts
}

const keepAll = ({ changes, drafts }: Copy) => {
  refused = keep(DRAFTS, JSON.stringify(drafts)) && keep(TIME, `${changes}`) ? null : drafts
}

const write = (place: Place, text: string, more: More) => {
  const key = keyOf(place)
  const { [key]: _, [`${key}+`]: __, ...all } = drafts()
  if (isFilled(text)) all[key] = text
  if (Object.keys(more).length) all[`${key}+`] = more
  const copy = { changes: timeAfter(TIME), drafts: all }
  keepAll(copy)
  // If that fails, the drafts are still in local storage.
  storage.set(COPY, JSON.stringify(copy)).catch(() => {})
}

/** Restores the drafts from the copy if that is newer: a browser that was killed has lost the latest changes in local storage. */
export const recallDrafts = async () => {
  const copy = await storage.get(COPY)
  const found = copy && parsed<Copy>(copy.value)
  if (found && isOlder(TIME, found.changes)) keepAll(found)
}

/** Changes a draft, and deletes it if nothing is left in it. */
export const changeDraft = (place: Place, change: Partial<Draft>) => {
  const { text, ...more } = { ...draftOf(place), ...change }
  write(place, text, Object.fromEntries(Object.entries(more).filter(([, value]) => isFilled(value))))
}

export const forgetDraft = (place: Place) => hasDraft(place) && write(place, '', {})

/** The draft that is shown in this window, with the text that was last read or stored. */
let known = { key: '', text: '' }

export const isShownHere = (place: Place) => known.key === keyOf(place)

/** Returns the draft's text for a thread that is being opened, or for the start screen. */
export const takeDraft = (place: Place) => {
  known = { key: keyOf(place), text: draftOf(place).text }
  return known.text
}

const isTyped = (place: Place, text: string) => text !== (isShownHere(place) ? known.text : '')

/** Stores the text of the prompt box if it was changed in this window. If not, another window may have stored a later draft. */
export const keepTyped = (place: Place, text: string) => {
  if (!isTyped(place, text)) return
  known = { key: keyOf(place), text }
  changeDraft(place, { text })
}

/** Returns what the prompt box shows after another window has changed drafts. A text that was changed here stays. */
export const followDraft = (place: Place, text: string) => (isTyped(place, text) ? text : takeDraft(place))
