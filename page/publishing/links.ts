import { publishThread, unpublishThread } from '../../common/publishing'
import { ask } from '../account/ask'
import { WEB_URL } from '../account/settings'
import { forget, keep, kept } from '../kernel/kept'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { saveThread } from '../threads/store'
import { dateText, getThreadKind, type Thread } from '../threads/thread'
import { publicMessages } from './public'

export const publicThreadLink = (token: string) => `${WEB_URL}/t/${token}`

/** Whether a thread may have readers at all. What is private never leaves, whatever it was before. */
export const isPrivate = (thread: Thread) => getThreadKind(thread) === 'cofre' || !!thread.branchOf

/** Where this device keeps the account's copies that have yet to go. */
const leavingKey = () => `velmora-unpublish:${state.currentUser?.userId ?? ''}`
const leaving = (): string[] => JSON.parse(kept(leavingKey()) ?? '[]')
const setLeaving = (tokens: string[]) => {
  if (tokens.length) keep(leavingKey(), JSON.stringify(tokens))
  else forget(leavingKey())
}

/** Takes away the copies that had to wait for a connection. Each stays noted until the service confirmed it. */
export const takeAway = async () => {
  const { currentUser } = state
  for (const token of leaving()) {
    try {
      await ask(unpublishThread, { token })
    } catch {
      // The next start, or the next connection, tries again.
      return
    }
    if (state.currentUser !== currentUser) return
    setLeaving(leaving().filter(one => one !== token))
  }
}

const noteAsGone = (token: string) => {
  setLeaving([...new Set([...leaving(), token])])
  void takeAway()
}

const forgetLink = (thread: Thread) => {
  delete thread.publicToken
  delete thread.publicAt
}

/** The thread went into the Vault or was deleted: nobody reads it any more. */
export const withdraw = (thread: Thread) => {
  if (!thread.publicToken) return
  noteAsGone(thread.publicToken)
  forgetLink(thread)
}

/** Publishes a thread as it stands, or gives its link the present content. */
export const publicThreadPublish = async (thread: Thread) => {
  const { id, bornId = id, title, desc, updatedAt, publicToken } = thread
  const mayLeave = () => {
    if (isPrivate(thread)) throw new Error(t('Esta thread é privada (Modo Cofre), e nada dela vai para a nuvem.'))
  }
  const { token } = await ask(
    publishThread,
    {
      threadId: String(bornId),
      title,
      desc,
      updatedAt,
      messages: publicMessages(thread),
      renovar: !!publicToken,
      token: publicToken ?? null,
    },
    { guard: mayLeave },
  )
  // While it was on its way, the thread may have gone or become private.
  if (isPrivate(thread) || !state.threads.includes(thread)) return noteAsGone(token)
  thread.publicToken = token
  thread.publicAt = dateText()
  void saveThread(thread)
  redraw()
}

export const publicThreadUnpublish = async (thread: Thread) => {
  await ask(unpublishThread, { token: thread.publicToken! })
  forgetLink(thread)
  void saveThread(thread)
  redraw()
}
