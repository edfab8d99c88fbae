import { t } from '../kernel/language'
import './bar.css'
import { conversationHead } from '../chat/screen'
import { icon, iconButton } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { activeThread } from '../threads/thread'
import { clearThreadFolder } from './folder'

/** Above the conversation, since the panel beside it may be closed: its model reads that folder. */
const folderBar = () => {
  const thread = activeThread()
  if (!thread?.folderPath) return nothing
  return html`<div class="row folder-bar" id="chatFolderBar">
    ${icon('folder-open')}
    <span class="says">Pasta vinculada</span>
    <bdi class="grow" id="chatFolderPath">${thread.folderPath}</bdi>
    ${iconButton('x', t('Remover pasta'), () => clearThreadFolder(thread))}
  </div>`
}
conversationHead.add({ name: 'folder', view: folderBar })
