import { addTo, frame, screens } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { loadData } from './store'

services.threads = { loadData, leave() {}, reopen() {} }

addTo(
  frame.side,
  0,
  () => html`<button class="nav on">${icon('messages-square')}<span class="cut">Threads</span></button>`,
)

screens.grid = {
  top: () => html`<h1>Todas as Threads</h1>`,
  main: () => html`<p style="padding: 24px">${state.threads.length}</p>`,
  right: () => '',
}
