import { parseJson } from '../../common/json'
import { isLocalOlder, nextChangeTime, readLocal, writeLocal } from '../kernel/local-storage'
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

export const DRAFTS_KEY = 'velmora-drafts'

type OtherFields = Omit<Draft, 'text'>

/** Each draft's text by its key, and its other fields under that key with a "+", since older versions expect only texts. */
type Drafts = Record<string, string | OtherFields>

/** All drafts, while local storage refuses them. */
let unstoredDrafts: Drafts | null = null
let lastRead = { json: '', drafts: {} as Drafts }

const drafts = (): Drafts => {
  if (unstoredDrafts) return unstoredDrafts
  const json = readLocal(DRAFTS_KEY) ?? '{}'
  if (json === lastRead.json) return lastRead.drafts
  lastRead = { json, drafts: parseJson<Drafts>(json) ?? {} }
  return lastRead.drafts
}

const keyOf = (place: Place) => String(place ?? `start:${state.currentUser?.userId}`)

export const draftOf = (place: Place): Draft => {
  const key = keyOf(place)
  const { [key]: text = '', [`${key}+`]: more } = drafts()
  return { text: text as string, ...(more as OtherFields) }
}

const isFilled = (value: unknown) =>
  typeof value === 'string' ? value.trim() : Array.isArray(value) ? value.length : value

export const hasDraft = (place: Place) => Object.values(draftOf(place)).some(isFilled)

/** The key for the time of the last change. */
const CHANGED_KEY = 'velmora-drafts-changes'
/** The key of a copy in the browser's database, which writes to disk at once. Local storage may take a minute. */
const COPY_KEY = 'pendrel-drafts'

interface Copy {
  /** The time of the last change. */
  changes: number
  drafts: Drafts
}

const storeLocally = ({ changes, drafts }: Copy) => {
  unstoredDrafts =
    writeLocal(DRAFTS_KEY, JSON.stringify(drafts)) && writeLocal(CHANGED_KEY, `${changes}`) ? null : drafts
}

const write = (place: Place, text: string, more: OtherFields) => {
  const key = keyOf(place)
  const { [key]: _, [`${key}+`]: __, ...others } = drafts()
  if (isFilled(text)) others[key] = text
  if (Object.keys(more).length) others[`${key}+`] = more
  const copy = { changes: nextChangeTime(CHANGED_KEY), drafts: others }
  storeLocally(copy)
  // If that fails, the drafts are still in local storage.
  storage.set(COPY_KEY, JSON.stringify(copy)).catch(() => {})
}

/**
 * Restores the drafts from the copy if those in local storage are older or damaged: a browser that was killed has lost the latest
 * changes there.
 */
export const restoreDrafts = async () => {
  const copy = await storage.get(COPY_KEY)
  const found = copy && parseJson<Copy>(copy.value)
  if (found && (isLocalOlder(CHANGED_KEY, found.changes) || !parseJson(readLocal(DRAFTS_KEY)))) storeLocally(found)
}

/** Changes a draft, and deletes it if nothing is left in it. */
export const changeDraft = (place: Place, change: Partial<Draft>) => {
  const { text, ...more } = { ...draftOf(place), ...change }
  write(place, text, Object.fromEntries(Object.entries(more).filter(([, value]) => isFilled(value))))
}

export const forgetDraft = (place: Place) => hasDraft(place) && write(place, '', {})

/** The draft that is shown in this window, with the text that was last read or stored. */
let shownDraft = { key: '', text: '' }

export const isDraftShown = (place: Place) => shownDraft.key === keyOf(place)

/** Returns the draft's text for a thread that is being opened, or for the start screen. */
export const openDraft = (place: Place) => {
  shownDraft = { key: keyOf(place), text: draftOf(place).text }
  return shownDraft.text
}

const isTyped = (place: Place, text: string) => text !== (isDraftShown(place) ? shownDraft.text : '')

/** Stores the text of the prompt box if it was changed in this window. If not, another window may have stored a later draft. */
export const saveTypedText = (place: Place, text: string) => {
  if (!isTyped(place, text)) return
  shownDraft = { key: keyOf(place), text }
  changeDraft(place, { text })
}

/** Whether an event of local storage says that another window has changed the text of this draft, and not only other drafts. */
export const isDraftChange = ({ key, oldValue, newValue }: StorageEvent, place: Place) => {
  const [before, after] = [oldValue, newValue].map(json => parseJson<Drafts>(json)?.[keyOf(place)])
  return key === DRAFTS_KEY && before !== after
}

/** Returns what the prompt box shows after another window has changed drafts. A text that was changed here stays. */
export const refreshedPromptText = (place: Place, text: string) => (isTyped(place, text) ? text : openDraft(place))
