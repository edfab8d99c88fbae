import { parsed } from '../../common/json'
import { isOlder, keep, kept, timeAfter } from '../kernel/kept'
import { state } from '../kernel/state'
import { storage } from '../kernel/storage'

/** What was written for a thread's next prompt and not sent yet. Features add what goes with it. It stays on this device. */
export interface Draft {
  text: string
  /** Those of the thread's files that go with it, by their ids. */
  files?: string[]
}

/** Null is the start screen, while no thread is open there. */
type Place = number | null

export const DRAFTS = 'velmora-drafts'

type More = Omit<Draft, 'text'>

/** By thread the text, and under its key with a "+" what goes with it: a window of an older version takes all else for text. */
type Drafts = Record<string, string | More>

/** All drafts, for as long as the device refuses to keep them. */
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

const says = (value: unknown) =>
  typeof value === 'string' ? value.trim() : Array.isArray(value) ? value.length : value

export const hasDraft = (place: Place) => Object.values(draftOf(place)).some(says)

/** When they were changed last. */
const TIME = 'velmora-drafts-changes'
/** The same drafts in the browser's database, which is on disk at once; local storage may take a minute to get there. */
const COPY = 'pendrel-drafts'

interface Copy {
  /** Their time. */
  changes: number
  drafts: Drafts
}

const keepAll = ({ changes, drafts }: Copy) => {
  refused = keep(DRAFTS, JSON.stringify(drafts)) && keep(TIME, `${changes}`) ? null : drafts
}

const write = (place: Place, text: string, more: More) => {
  const key = keyOf(place)
  const { [key]: _, [`${key}+`]: __, ...all } = drafts()
  if (says(text)) all[key] = text
  if (Object.keys(more).length) all[`${key}+`] = more
  const copy = { changes: timeAfter(TIME), drafts: all }
  keepAll(copy)
  // Where that fails, they stand where they did.
  storage.set(COPY, JSON.stringify(copy)).catch(() => {})
}

/** A browser that was killed has forgotten what was written last, and what was sent: takes both up again. */
export const recallDrafts = async () => {
  const copy = await storage.get(COPY)
  const found = copy && parsed<Copy>(copy.value)
  if (found && isOlder(TIME, found.changes)) keepAll(found)
}

/** Changes a draft, and forgets it when nothing of it is left. */
export const changeDraft = (place: Place, change: Partial<Draft>) => {
  const { text, ...more } = { ...draftOf(place), ...change }
  write(place, text, Object.fromEntries(Object.entries(more).filter(([, value]) => says(value))))
}

export const forgetDraft = (place: Place) => hasDraft(place) && write(place, '', {})

/** The text of what is open in this window, as it last read or kept it. */
let known = { key: '', text: '' }

export const isShownHere = (place: Place) => known.key === keyOf(place)

/** The text of the place that is being opened. */
export const takeDraft = (place: Place) => {
  known = { key: keyOf(place), text: draftOf(place).text }
  return known.text
}

const isTyped = (place: Place, text: string) => text !== (isShownHere(place) ? known.text : '')

/** Keeps what stands in the prompt box, unless nobody typed here: another window may have kept a later draft. */
export const keepTyped = (place: Place, text: string) => {
  if (!isTyped(place, text)) return
  known = { key: keyOf(place), text }
  changeDraft(place, { text })
}

/** What the prompt box shows once another window has changed drafts: what was typed here stays. */
export const followDraft = (place: Place, text: string) => (isTyped(place, text) ? text : takeDraft(place))
