import { invitedTo } from '../../account/invited'
import { onAccount } from '../../account/lifetime'
import { frame } from '../../kernel/frame'
import { icon } from '../../kernel/icon'
import { html, nothing } from '../../kernel/markup'
import { resume } from './resume'
import { mayOpenConsole } from './role'

/** Few people have a console, so that nobody else loads it. */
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
    // Whoever followed a room's link wants to see that.
    if (tab && !invitedTo && mayOpenConsole()) void openAdminConsole(tab)
  },
})
