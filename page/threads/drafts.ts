import { keep, kept } from '../kernel/kept'

const KEY = 'velmora-drafts'

/** All drafts, for as long as the device refuses to keep them. */
let refused: Record<string, string> | null = null

/** What was typed and not sent, by thread. It stays on this device. */
const drafts = (): Record<string, string> => {
  if (refused) return refused
  try {
    return JSON.parse(kept(KEY) ?? '{}') ?? {}
  } catch {
    return {}
  }
}

export const draftOf = (id: number) => drafts()[id] ?? ''

export const hasDraft = (id: number) => draftOf(id).trim() !== ''

/** The draft that this window last read or kept. */
let known = { id: 0, text: '' }

/** The draft of a thread that is being opened. */
export const takeDraft = (id: number) => {
  known = { id, text: draftOf(id) }
  return known.text
}

/** Keeps the text, or forgets the draft when it is blank. */
export const keepDraft = (id: number, text: string) => {
  known = { id, text }
  const all = drafts()
  if (text.trim()) all[id] = text
  else delete all[id]
  refused = keep(KEY, JSON.stringify(all)) ? null : all
}

/** Keeps what stands in the prompt box, unless nobody typed here: another window may have kept a later draft. */
export const keepTyped = (id: number, text: string) => {
  if (id !== known.id || text !== known.text) keepDraft(id, text)
}
