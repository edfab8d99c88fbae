import { clearKnowledge, clearThreads } from '../../common/knowledge'
import { ask } from '../account/ask'
import { newErrands } from '../account/errands'
import { fbAuthAvailable } from '../account/hosted'
import { onAccount } from '../account/lifetime'
import { copyResponse } from '../chat/actions'
import { messageKinds } from '../chat/bubble'
import { threadActions, threadHeader } from '../chat/header'
import { threadPanel } from '../chat/panel'
import { isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { onThreadChange } from '../threads/open'
import { onNewsOf } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'
import { takeDocuments } from './actions'
import { forgetAnalyses, goOnAnalysing, pauseAnalyses, stopAnalyses } from './analysis'
import { knowledgeId, staysHere } from './bases'
import { analysisView, inBase } from './card'
import { learnThread } from './conversation'
import { knowledgeDelete } from './device-graph'
import { consultarGrafoLocal } from './device-question'
import { openKnowledgeModal } from './dialog'
import { knowledgePanel, renderKnowledgeBasePanel } from './panel'
import { kbActiveProjectId, loadProjects } from './projects'
import './settings'

const forgetThere = newErrands('velmora-forget', id => ask(clearKnowledge, { scope: 'thread', threadId: Number(id) }))

const knowledge = {
  renderKnowledgeBasePanel,
  takeDocuments,
  /** Whether the service keeps what this thread learns. */
  hasCloudBase: (thread: Thread) => !staysHere(thread),
  learnThread,
  inBase,
  kbActiveProjectId,
  consultarGrafoLocal,
  stopAnalyses,
  /**
   * Whether the service keeps what a thread learnt beyond its deletion: until no device can bring the thread back. What was
   * learnt on the device leaves no card.
   */
  outlives: ({ syncId, messages }: Thread) =>
    !!syncId && messages.some(({ isAnalysis, analysis }) => isAnalysis && analysis?.scope === 'thread'),
  /** What a deleted thread learnt goes with it, from this device and from the service: its kind may have changed meanwhile. */
  async forgetThread(thread: Thread, { here, there }: { here: boolean; there: boolean }) {
    const threadId = knowledgeId(thread)
    // Who has no hosted account has no base there either.
    if (there && fbAuthAvailable()) forgetThere(String(threadId))
    if (here) await knowledgeDelete([threadId])
  },
  /** Everything that the account's threads learnt goes, here and at the service. Rejects unless that confirmed it. */
  async forgetThreads(threads: Thread[]) {
    await forgetAnalyses()
    if (fbAuthAvailable()) await ask(clearThreads, {})
    await knowledgeDelete(threads.map(knowledgeId))
  },
}

declare module '../kernel/services' {
  interface Services {
    /** What documents and pages taught, by thread and by project. */
    knowledge?: typeof knowledge
  }
}
services.knowledge = knowledge

threadPanel.add({ name: 'knowledge', order: 20, view: knowledgePanel })
threadHeader.add({
  name: 'knowledge',
  order: 80,
  view() {
    const thread = activeThread()
    if (!thread) return nothing
    return html`<button
      class="icon wide"
      data-tour="knowledge"
      title="Conhecimento"
      aria-label="Conhecimento"
      @click=${() => openKnowledgeModal(thread)}
    >${icon('brain')}</button>`
  },
})
threadActions.add({
  name: 'knowledge',
  order: 11,
  icon: 'brain',
  label: 'Conhecimento',
  act: openKnowledgeModal,
  when: isMobileLayout,
})
messageKinds.add({
  name: 'analysis',
  draws: ({ analysis }) => !!analysis,
  view: analysisView,
  copy: message => copyResponse({ ...message, content: message.analysis!.resumo }),
  again: null,
})

// Whoever deleted the thread has had forgotten what it knew by then.
onNewsOf((thread, gone) => gone && void stopAnalyses(thread))
onThreadChange(thread => thread && renderKnowledgeBasePanel(thread))
addEventListener('online', () => activeThread() && renderKnowledgeBasePanel())
onAccount({
  name: 'knowledge',
  order: 50,
  async shown(user) {
    await loadProjects()
    if (state.currentUser === user) await goOnAnalysing()
  },
  end: () => void pauseAnalyses(),
})
