import { invitedTo } from '../../account/invited'
import { onAccount } from '../../account/lifetime'
import { frame } from '../../kernel/frame'
import { icon } from '../../kernel/icon'
import { html, nothing } from '../../kernel/markup'
import { resume } from './resume'
import { mayOpenConsole } from './role'

/** Loads the console only when it is opened: few people have access to it. */
export const openAdminConsole = async (tab?: string) => (await import('./inside')).openAdminConsole(tab)

frame.sideFoot.add({
  name: 'admin',
  order: 0,
  view: () =>
    mayOpenConsole()
      ? html`<button class="nav" id="adminNavBtn" @click=${() => openAdminConsole()}>${icon('shield')}<span class="cut">Admin</span></button>`
      : nothing,
})

onAccount({
  name: 'console',
  order: 60,
  shown() {
    const tab = resume.get()
    // After a click on a room's link, the room opens instead.
    if (tab && !invitedTo && mayOpenConsole()) void openAdminConsole(tab)
  },
})
