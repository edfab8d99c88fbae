import { onAccount } from '../account/lifetime'
import { forget, keep, kept } from '../kernel/kept'
import { state } from '../kernel/state'
import { updateThread } from '../threads/actions'
import { allRead } from '../threads/load'
import { threadById } from '../threads/thread'

type Edited = Parameters<typeof updateThread>

/**
 * What was typed last into a card. A busy device may lose a window that closes in the middle of it before it has stored the
 * text, which then waits here for the next start.
 */
const KEY = 'velmora-last-edit'

/** Stores what a card's field holds, whatever becomes of the window. */
export const storeField = (...edited: Edited) => {
  void updateThread(...edited)
  const at = threadById(edited[0])?.updatedTs
  if (at) keep(KEY, JSON.stringify({ account: state.currentUser?.userId, at, edited }))
}

onAccount({
  name: 'last-edit',
  order: 50,
  async shown({ userId }) {
    const last: { account: unknown; at: number; edited: Edited } | null = JSON.parse(kept(KEY) ?? 'null')
    if (last?.account !== userId || !(await allRead())) return
    const thread = threadById(last.edited[0])
    // Stored, or changed since by somebody else.
    if (thread && thread.updatedTs < last.at) void updateThread(...last.edited)
  },
  end: () => forget(KEY),
})
