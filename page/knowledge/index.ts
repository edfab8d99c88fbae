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
  /** Whether a thread's knowledge is stored by the service. */
  hasCloudBase: (thread: Thread) => !staysHere(thread),
  learnThread,
  inBase,
  kbActiveProjectId,
  consultarGrafoLocal,
  stopAnalyses,
  /**
   * Whether the service will keep knowledge of a thread after its deletion, which it does until no device can bring the thread
   * back. Only knowledge at the service has a card in the thread.
   */
  outlives: ({ syncId, messages }: Thread) =>
    !!syncId && messages.some(({ isAnalysis, analysis }) => isAnalysis && analysis?.scope === 'thread'),
  /** Deletes the knowledge of a deleted thread. After a change of its kind, both this device and the service may have some. */
  async forgetThread(thread: Thread, { here, there }: { here: boolean; there: boolean }) {
    const threadId = knowledgeId(thread)
    // Without a hosted account, the service has nothing to delete.
    if (there && fbAuthAvailable()) forgetThere(String(threadId))
    if (here) await knowledgeDelete([threadId])
  },
  /** Deletes the knowledge of all the account's threads, here and at the service. Rejects unless the service confirms it. */
  async forgetThreads(threads: Thread[]) {
    await forgetAnalyses()
    if (fbAuthAvailable()) await ask(clearThreads, {})
    await knowledgeDelete(threads.map(knowledgeId))
  },
}

declare module '../kernel/services' {
  interface Services {
    /** Knowledge from documents and web pages, by thread and by project. */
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

// The window that deleted the thread also deletes its knowledge. Here, only the running analyses have to end.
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
