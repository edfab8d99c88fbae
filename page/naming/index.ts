import { threadActions } from '../chat/header'
import { promptParts } from '../chat/prompt'
import { promptTools } from '../chat/prompt-box'
import { promptFollowUps, promptGates } from '../chat/send'
import { answerFollowUps } from '../chat/turn'
import { services } from '../kernel/services'
import type { Thread } from '../threads/thread'
import { maybeUpdateThreadDescription } from './auto-naming'
import { openThreadContextModal } from './directive'
import { handleThreadMetaUpdate } from './rename'
import { isThreadMetaRequest } from './rename-request'
import { stopLocalSideJobs } from './side-jobs'
import { insightButton, showNextInsights, updateInsightMode } from './suggestions'
import { atualizarResumoThread, maybeAtualizarResumoThread, revertStaleSummary } from './summary'

declare module '../kernel/services' {
  interface Services {
    naming?: {
      /** Brings a thread's summary up to date. Models get it with each prompt of the thread. */
      atualizarResumoThread(thread: Thread): Promise<void>
      /** Gives a thread the title, description and tags that it lacks. */
      maybeUpdateThreadDescription(thread: Thread): Promise<void>
      /** Call it before a model gets a thread's summary: messages that it covers may have been hidden or replaced. */
      revertStaleSummary(thread: Thread): void
    }
  }
}
services.naming = { atualizarResumoThread, maybeUpdateThreadDescription, revertStaleSummary }

promptGates.add({
  name: 'rename',
  order: 50,
  check(prompt) {
    const { thread, text, isByProgram } = prompt
    if (isByProgram || !isThreadMetaRequest(text) || promptParts.rows.some(part => part.waits(thread))) return false
    return { answer: handleThreadMetaUpdate(prompt) }
  },
})

promptFollowUps.add({
  name: 'naming',
  order: 50,
  async follow(prompt) {
    stopLocalSideJobs()
    updateInsightMode(prompt)
    // Let the request for the prompt's answer go first.
    await null
    void maybeUpdateThreadDescription(prompt.thread)
  },
})

answerFollowUps.add({
  name: 'naming',
  order: 50,
  async follow({ request: { thread } }) {
    if (!thread) return
    showNextInsights(thread)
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
