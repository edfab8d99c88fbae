import { threadActions } from '../chat/header'
import { promptParts } from '../chat/prompt'
import { promptTools } from '../chat/prompt-box'
import { promptFollowers, promptGates } from '../chat/send'
import { answerFollowers } from '../chat/turn'
import { services } from '../kernel/services'
import type { Thread } from '../threads/thread'
import { makeWay } from './aside'
import { openThreadContextModal } from './directive'
import { maybeUpdateThreadDescription } from './first-name'
import { handleThreadMetaUpdate } from './rename'
import { followInsight, goOnWithInsights, insightButton } from './suggestions'
import { atualizarResumoThread, forgetWithdrawn, maybeAtualizarResumoThread } from './summary'
import { isThreadMetaRequest } from './wish'

declare module '../kernel/services' {
  interface Services {
    naming?: {
      /** Sums up the beginning of a thread that is too long for a request. */
      atualizarResumoThread(thread: Thread): Promise<void>
      /** Names a thread that has no name yet. */
      maybeUpdateThreadDescription(thread: Thread): Promise<void>
    }
  }
}
services.naming = { atualizarResumoThread, maybeUpdateThreadDescription }

promptGates.add({
  name: 'rename',
  order: 50,
  keeps(prompt) {
    const { thread, text, isMade } = prompt
    if (isMade || !isThreadMetaRequest(text) || promptParts.rows.some(part => part.waits(thread))) return false
    return { answer: handleThreadMetaUpdate(prompt) }
  },
})

promptFollowers.add({
  name: 'naming',
  order: 50,
  async follow(prompt) {
    makeWay()
    followInsight(prompt)
    forgetWithdrawn(prompt.thread)
    // Let the request for the prompt's answer go first.
    await null
    void maybeUpdateThreadDescription(prompt.thread)
  },
})

answerFollowers.add({
  name: 'naming',
  order: 50,
  async follow({ request: { thread } }) {
    if (!thread) return
    goOnWithInsights(thread)
    await maybeUpdateThreadDescription(thread)
    maybeAtualizarResumoThread(thread)
  },
})

threadActions.add({
  name: 'directive',
  order: 10,
  icon: 'notebook-pen',
  label: 'Contexto',
  act: openThreadContextModal,
})
promptTools.add({ name: 'insight', order: 30, view: insightButton, folds: true })
