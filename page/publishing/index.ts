import { edition } from '../account/settings'
import { threadActions, threadHeader } from '../chat/header'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { activeThread, type Thread } from '../threads/thread'
import { withdraw } from './links'

declare module '../kernel/services' {
  interface Services {
    /** Public links to threads. */
    publishing?: {
      /** Ends a thread's public link for good, at once or when the network is back. The caller saves the thread. */
      withdraw(thread: Thread): void
    }
  }
}
services.publishing = { withdraw }

const openDialog = async (thread: Thread) => (await import('./dialog')).openPublicThreadModal(thread)

threadActions.add({
  name: 'publish',
  order: 70,
  icon: 'globe',
  label: 'Link público',
  act: openDialog,
  when: () => !!edition.backend,
})

threadHeader.add({
  name: 'public',
  order: 20,
  view() {
    const thread = activeThread()
    if (!thread?.publicToken) return ''
    return html`<button class="chip accent thread-kind-badge" id="publicThreadBadge" title="Thread com link público ativo" @click=${() => openDialog(thread)}>
      ${icon('globe')}<span>Pública</span>
    </button>`
  },
})
