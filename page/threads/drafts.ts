const KEY = 'velmora-drafts'

/** What was typed and not sent, by thread. It stays on this device. */
const drafts = (): Record<string, string> => {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? '{}') ?? {}
  } catch {
    return {}
  }
}

export const draftOf = (id: number) => drafts()[id] ?? ''

export const hasDraft = (id: number) => draftOf(id).trim() !== ''

/** Keeps the text, or forgets the draft when it is blank. */
export const keepDraft = (id: number, text: string) => {
  const all = drafts()
  if (text.trim()) all[id] = text
  else delete all[id]
  try {
    localStorage.setItem(KEY, JSON.stringify(all))
  } catch {
    // The text is still in the box.
  }
}
