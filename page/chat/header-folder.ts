import { openDialog } from '../kernel/dialog'
import { isMobileLayout } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { assignThreadToFolder } from '../threads/actions'
import { type Folder, folderById, projectName } from '../threads/folder'
import { activeThread } from '../threads/thread'
import { threadActions, threadHeader } from './header'

/** Moves the open thread to another project folder, or out of all. */
const assignThreadFolderFromChat = (folder?: Folder) => {
  const thread = activeThread()
  if (!thread) return
  void assignThreadToFolder(thread.id, folder?.id)
  coopToast(t('Thread movida para: {nome}', { nome: projectName(folder) }))
}

const menu = newMenu('.thread-folder')

const project = (folder?: Folder) =>
  html`<i style=${folder ? `color: ${folder.color}` : ''}>${icon(folder?.icon ?? 'folder')}</i><span class="cut">${projectName(folder)}</span>`

/** The list of projects, and "none", to pick from. */
const choices = (close: () => void) => {
  const entry = (folder?: Folder) => html`<button
    aria-current=${folder === folderById(activeThread()?.folder)}
    @click=${() => {
      assignThreadFolderFromChat(folder)
      close()
    }}
  >${project(folder)}</button>`
  return html`<div class="menu">${entry()} ${state.folders.map(entry)}</div>`
}

const folderMenu = () => {
  const current = folderById(activeThread()?.folder)
  return html`<div class="thread-folder wide">
    <button
      class="btn quiet small"
      title="Projeto desta thread"
      aria-expanded=${menu.open}
      @click=${() => menu.toggle()}
    >${project(current)}</button>
    ${menu.open ? choices(() => menu.toggle(false)) : ''}
  </div>`
}
threadHeader.add({ name: 'folder', order: 60, view: folderMenu })

/** In the narrow layout, the thread's menu opens this dialog, since the top bar has no room for the button. */
const chooseFolder = () => {
  const close = openDialog({
    title: t('Projeto desta thread'),
    look: 'folder-choice',
    body: () => choices(() => close()),
  })
}
threadActions.add({
  name: 'folder',
  order: 45,
  icon: 'folder',
  label: 'Projeto desta thread',
  act: chooseFolder,
  when: isMobileLayout,
})
