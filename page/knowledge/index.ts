import { clearKnowledge, clearThreadKnowledge } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { fbAuthAvailable } from '../account/firebase'
import { addAccountHooks } from '../account/lifecycle'
import { newRetryQueue } from '../account/retry-queue'
import { copyResponse } from '../chat/actions'
import { messageKinds } from '../chat/bubble'
import { threadActions, threadHeader } from '../chat/header'
import { featureInstructions } from '../chat/history'
import { threadPanel } from '../chat/panel'
import { isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { onActiveThreadChange } from '../threads/open'
import { onRemoteChange } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'
import { analyseAddedFiles } from './actions'
import { forgetAnalyses, pauseAnalyses, resumeAnalyses, stopAnalyses, waitingText } from './analysis'
import { isKnowledgeLocal, knowledgeId } from './bases'
import { analysisCardView, nameInBase } from './card'
import { knowledgeDelete } from './device-graph'
import { consultarGrafoLocal } from './device-search'
import { openKnowledgeModal } from './dialog'
import { importConversation } from './import-conversation'
import { knowledgePanel, renderKnowledgeBasePanel } from './panel'
import { kbActiveProjectId, loadProjects, projectById } from './projects'
import './settings'

const forgetAtService = newRetryQueue('velmora-forget', id =>
  callService(clearKnowledge, { scope: 'thread', threadId: Number(id) }),
)

const knowledge = {
  renderKnowledgeBasePanel,
  analyseAddedFiles,
  /** Whether a thread's knowledge is stored by the service. */
  hasCloudBase: (thread: Thread) => !isKnowledgeLocal(thread),
  importConversation,
  nameInBase,
  kbActiveProjectId,
  consultarGrafoLocal,
  stopAnalyses,
  /**
   * Whether the service will keep knowledge of a thread after its deletion, which it does until no device can bring the thread
   * back. Only knowledge at the service has a card in the thread.
   */
  isKeptAfterDeletion: ({ syncId, messages }: Thread) =>
    !!syncId && messages.some(({ isAnalysis, analysis }) => isAnalysis && analysis?.scope === 'thread'),
  /**
   * Deletes the knowledge of a deleted thread: `onDevice` what is on this device, `atService` what the service has. After a
   * change of the thread's kind, both may have some.
   */
  async forgetThread(thread: Thread, { onDevice, atService }: { onDevice: boolean; atService: boolean }) {
    const threadId = knowledgeId(thread)
    // Without a hosted account, the service has nothing to delete.
    if (atService && fbAuthAvailable()) forgetAtService(String(threadId))
    if (onDevice) await knowledgeDelete([threadId])
  },
  /** Deletes the knowledge of all the account's threads, here and at the service. Rejects unless the service confirms it. */
  async forgetThreads(threads: Thread[]) {
    await forgetAnalyses()
    if (fbAuthAvailable()) await callService(clearThreadKnowledge, {})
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
  view: analysisCardView,
  copy: message => copyResponse({ ...message, content: message.analysis!.resumo }),
  again: null,
})

featureInstructions.add({ name: 'knowledge', order: 30, text: waitingText })

onRemoteChange((thread, gone) => {
  // The window that deleted the thread also deletes its knowledge. Here, only the running analyses have to end.
  if (gone) void stopAnalyses(thread)
  // The thread may be linked to a project that was created there.
  else if (thread === activeThread() && thread.projectId && !projectById(thread.projectId))
    void renderKnowledgeBasePanel(thread)
})
onActiveThreadChange(thread => thread && renderKnowledgeBasePanel(thread))
addEventListener('online', () => activeThread() && renderKnowledgeBasePanel())
addAccountHooks({
  name: 'knowledge',
  order: 50,
  async shown(user) {
    await loadProjects()
    if (state.currentUser === user) await resumeAnalyses()
  },
  end: () => void pauseAnalyses(),
})
