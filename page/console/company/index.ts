import { addAccountHooks } from '../../account/lifecycle'
import { linkedRoomCode } from '../../account/room-link'
import { frame } from '../../kernel/frame'
import { icon } from '../../kernel/icon'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { isTyping } from '../../kernel/typing'
import { mayOpenConsole } from './role'
import { tabToReopen } from './tab-to-reopen'

/** Loads the console only when it is opened: few people have access to it. */
export const openAdminConsole = async (tab?: string) => (await import('./module')).openAdminConsole(tab)

frame.sideFoot.add({
  name: 'admin',
  order: 0,
  view: () =>
    mayOpenConsole()
      ? html`<button class="nav" id="adminNavBtn" @click=${() => openAdminConsole()}>${icon('shield')}<span class="cut">Admin</span></button>`
      : nothing,
})

addAccountHooks({
  name: 'console',
  order: 60,
  shown() {
    const tab = tabToReopen.get()
    if (!tab || state.view === 'console') return
    // Until the role is known, the person may have gone on to something else.
    if (state.view !== 'grid' || isTyping()) return tabToReopen.set('')
    // After a click on a room's link, the room opens instead.
    if (!linkedRoomCode && mayOpenConsole()) void openAdminConsole(tab)
  },
})
