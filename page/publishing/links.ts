import { publishThread, unpublishThread } from '../../common/publishing'
import { ask } from '../account/ask'
import { newErrands } from '../account/errands'
import { edition } from '../account/settings'
import { failure } from '../kernel/language'
import { state } from '../kernel/state'
import { allRead } from '../threads/load'
import { saveThread } from '../threads/store'
import { dateText, isVault, type Thread } from '../threads/thread'
import { publicMessages } from './public'

export const publicThreadLink = (token: string) => `${edition.web}/t/${token}`

/** Whether a thread may have readers at all. What is private never leaves, whatever it was before. */
export const isPrivate = (thread: Thread) => isVault(thread) || !!thread.branchOf

/** Takes a public copy away, at once or with the next connection. */
const takeAway = newErrands('velmora-unpublish', async token => {
  // A thread that was published again meanwhile has the same link.
  const isPublic = (thread: Thread) => thread.publicToken === token && !isPrivate(thread)
  if ((await allRead()) && state.threads.some(isPublic)) return
  await ask(unpublishThread, { token })
})

const forgetLink = (thread: Thread) => {
  delete thread.publicToken
  delete thread.publicAt
}

/** The thread went into the Vault or was deleted: nobody reads it any more. */
export const withdraw = (thread: Thread) => {
  const { publicToken } = thread
  if (!publicToken) return
  forgetLink(thread)
  takeAway(publicToken)
}

/** Publishes a thread as it stands, or gives its link the present content. */
export const publicThreadPublish = async (thread: Thread) => {
  const { id, bornId = id, title, desc, updatedAt, publicToken } = thread
  const { currentUser } = state
  const mayLeave = () => {
    if (isPrivate(thread)) throw failure('Esta thread é privada (Modo Cofre), e nada dela vai para a nuvem.')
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
  // While it was on its way, the thread may have gone or become private, or its person have signed out.
  if (isPrivate(thread) || !state.threads.includes(thread)) return takeAway(token, currentUser)
  thread.publicToken = token
  thread.publicAt = dateText()
  void saveThread(thread)
}

export const publicThreadUnpublish = async (thread: Thread) => {
  await ask(unpublishThread, { token: thread.publicToken! })
  forgetLink(thread)
  void saveThread(thread)
}
