import { publishThread, unpublishThread } from '../../common/publishing'
import { callService } from '../account/call-service'
import { newRetryQueue } from '../account/retry-queue'
import { edition } from '../account/settings'
import { isBeingAnswered, waitForReplyText } from '../chat/turn'
import { translatedError } from '../kernel/language'
import { state } from '../kernel/state'
import { loadAllThreads } from '../threads/load'
import { saveThread } from '../threads/store'
import { dateText, isVault, type Thread } from '../threads/thread'
import { publicMessages } from './public-messages'

export const publicThreadLink = (token: string) => `${edition.web}/t/${token}`

/** Whether a thread can't be published: a Vault thread, or a private branch, even if that is Synced by now. */
export const mayNotPublish = (thread: Thread) => isVault(thread) || !!thread.branchOf

/** Deletes a public copy at the service, at once or when the network is back. */
const deletePublicCopy = newRetryQueue('velmora-unpublish', async token => {
  // If the thread was published again meanwhile, it has the same link.
  const isPublic = (thread: Thread) => thread.publicToken === token && !mayNotPublish(thread)
  if ((await loadAllThreads()) && state.threads.some(isPublic)) return
  await callService(unpublishThread, { token })
})

const forgetLink = (thread: Thread) => {
  delete thread.publicToken
  delete thread.publicAt
}

/** To be called when a thread becomes private or is deleted: ends its public link. */
export const withdraw = (thread: Thread) => {
  const { publicToken } = thread
  if (!publicToken) return
  forgetLink(thread)
  deletePublicCopy(publicToken)
}

/** Publishes a thread as it is now, or updates its published copy. */
export const publicThreadPublish = async (thread: Thread) => {
  // Readers would get half an answer, marked as interrupted, until the next update.
  if (await isBeingAnswered(thread)) throw new Error(waitForReplyText())
  const { id, bornId = id, title, desc, updatedAt, publicToken } = thread
  const { currentUser } = state
  const assertPublishable = () => {
    if (mayNotPublish(thread))
      throw translatedError('Esta thread é privada (Modo Cofre), e nada dela vai para a nuvem.')
  }
  const { token } = await callService(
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
    { guard: assertPublishable },
  )
  // During the request, the thread may have been deleted or made private, or the person may have signed out.
  if (mayNotPublish(thread) || !state.threads.includes(thread)) return deletePublicCopy(token, currentUser)
  thread.publicToken = token
  thread.publicAt = dateText()
  void saveThread(thread)
}

export const publicThreadUnpublish = async (thread: Thread) => {
  await callService(unpublishThread, { token: thread.publicToken! })
  forgetLink(thread)
  void saveThread(thread)
}
