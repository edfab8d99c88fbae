import type { Thread } from './thread'

/**
 * Makes a thread equal to a newer copy of it. The record, its message list and every message that both have stay the
 * same objects, since the open conversation and a running reply hold them.
 */
export const replaceThread = (mine: Thread, newer: Thread) => {
  const { id, messages } = mine
  const known = new Map(messages.map(message => [message.mid, message]))
  for (const field of Object.keys(mine)) if (!(field in newer)) delete mine[field]
  Object.assign(mine, newer, { id, messages })
  const next = newer.messages.map(message => {
    const same = known.get(message.mid)
    if (!same) return message
    for (const field of Object.keys(same)) if (!(field in message)) delete same[field]
    return Object.assign(same, message)
  })
  messages.splice(0, messages.length, ...next)
}
