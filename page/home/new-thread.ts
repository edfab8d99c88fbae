import './new-thread.css'
import { frame } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { openNewThread } from '../threads/open'

frame.corner.add({
  name: 'new-thread',
  order: 10,
  view: () => html`<button class="btn go new-thread" title="Nova thread" aria-label="Nova thread" @click=${() => openNewThread()}>
    ${icon('plus')}<span>Nova thread</span>
  </button>`,
})
