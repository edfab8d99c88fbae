import './print.css'
import { addAccountHooks } from '../account/lifecycle'
import { tabValue } from '../kernel/local-storage'
import { html } from '../kernel/markup'
import { screens, showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { loadThread } from '../threads/load'
import { continueThread, onActiveThreadChange } from '../threads/open'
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
const lastThreadId = tabValue('vx_resume_thread')

const remember = () =>
  lastThreadId.set(state.view === 'chat' && state.activeThreadId != null ? `${state.activeThreadId}` : '')

/** Reopens the tab's thread after a reload. Resolves to whether there was one. */
const resume = async () => {
  const thread = await loadThread(Number(lastThreadId.get()))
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
onActiveThreadChange(remember)
addAccountHooks({ name: 'resume', order: 50, restore: resume, shown: resume, end: () => showScreen('grid') })
