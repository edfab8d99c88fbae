import { onAccount } from '../account/lifetime'
import { inTab } from '../kernel/kept'
import { html } from '../kernel/markup'
import { screens, showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { bringThread } from '../threads/load'
import { continueThread, onThreadChange } from '../threads/open'
import { activeThread } from '../threads/thread'
import { chatHeader } from './header'
import './header-folder'
import { messageList } from './conversation'
import { threadPanel } from './panel'
import { promptBox } from './prompt-box'

/** Parts above the messages of an open thread, and parts beside them. */
export const conversationHead = newTable<Piece>()
export const conversationSide = newTable<Piece>()

/** The thread that this tab shows, to reopen it after a reload. */
const shown = inTab('vx_resume_thread')

const remember = () => shown.set(state.view === 'chat' && state.activeThreadId != null ? `${state.activeThreadId}` : '')

/** Reopens the tab's thread after a reload. Resolves to whether there was one. */
const resume = async () => {
  const thread = await bringThread(Number(shown.get()))
  if (!thread || thread.archived || state.view !== 'grid') return false
  continueThread(thread.id)
  return true
}

/** An open thread: the conversation, with the prompt box under it. */
screens.add({
  name: 'chat',
  top: chatHeader,
  main: () =>
    html`<div class="conversation ${activeThread()?.folderPath ? 'linked' : ''}">${pieces(conversationHead)} ${messageList()} ${promptBox()}</div>${pieces(conversationSide)}`,
  right: () => pieces(threadPanel),
  enter: remember,
  leave: remember,
})
onThreadChange(remember)
onAccount({ name: 'resume', order: 50, recall: resume, shown: resume, end: () => showScreen('grid') })
