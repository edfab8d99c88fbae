import './new-thread.css'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { screens } from '../kernel/screen'
import { state } from '../kernel/state'
import { openNewThread } from '../threads/open'

frame.corner.add({
  name: 'new-thread',
  order: 10,
  // Screens with a sidebar of their own aren't about threads.
  view: () =>
    screens.get(state.view)?.side
      ? nothing
      : html`<button class="btn go new-thread" title="Nova thread" aria-label="Nova thread" @click=${() => openNewThread()}>
          ${icon('plus')}<span>Nova thread</span>
        </button>`,
})
