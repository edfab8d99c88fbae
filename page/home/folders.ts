import './folders.css'
import { askConfirmation } from '../kernel/dialog'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { changeFolders, type Folder, folderById, folderDisplayName } from '../threads/folder'
import { loadAllThreads } from '../threads/load'
import { openNewThread } from '../threads/open'
import { saveThread } from '../threads/store'
import { openFolderModal } from './folders-dialog'
import { filterByFolder } from './grid-filter'
import { side, toggleSide } from './side-state'
import { threadStats } from './thread-stats'

/** Removes a folder and keeps its threads. */
export const removeFolder = async (folder: Folder) => {
  await loadAllThreads()
  if (!folderById(folder.id)) return
  void services.sync?.removeFolderFromSync(folder.id)
  void changeFolders(folders => folders.filter(({ id }) => id !== folder.id))
  for (const thread of state.threads) {
    if (thread.folder !== folder.id) continue
    thread.folder = null
    void saveThread(thread)
  }
  redraw()
}

const deleteFolder = async (folder: Folder) => {
  const text = t('Remover o projeto "{nome}"? As threads não serão apagadas, apenas desvinculadas.', {
    nome: folderDisplayName(folder),
  })
  if (await askConfirmation(text, t('Remover'), true)) await removeFolder(folder)
}

const folderRow = (folder: Folder) => {
  const on = state.view === 'grid' && state.currentFolder === folder.id
  return html`<div class="folder-item">
    <button class="nav ${on ? 'on' : ''}" aria-current=${on} @click=${() => filterByFolder(folder.id)}>
      <span class="folder-icon" style="--folder: ${folder.color}">${icon(folder.icon)}</span>
      <span class="cut">${folderDisplayName(folder)}</span>
      <small>${threadStats().inFolder.get(folder.id) ?? 0}</small>
    </button>
    ${iconButton('plus', t('Nova thread neste projeto'), () => openNewThread(folder.id))}
    ${iconButton('trash-2', t('Remover projeto'), () => deleteFolder(folder))}
  </div>`
}

/** "Projetos" of the sidebar: the person's folders. */
export const foldersSection = () => {
  const label = side.foldersSectionOpen ? t('Ocultar projetos') : t('Mostrar projetos')
  return html`
    <button
      class="row soft fine cap"
      title=${label}
      aria-expanded=${side.foldersSectionOpen}
      @click=${() => toggleSide('foldersSectionOpen')}
    >
      Projetos<i class=${side.foldersSectionOpen ? 'open' : ''} id="foldersToggleIcon">${icon('plus')}</i>
    </button>
    ${
      side.foldersSectionOpen
        ? html`<div id="foldersSection">
            ${state.folders.length ? state.folders.map(folderRow) : html`<p class="faint">Nenhum projeto</p>`}
            <button class="nav new-folder" @click=${openFolderModal}>${icon('folder-plus')}<span class="cut">Novo projeto</span></button>
          </div>`
        : ''
    }`
}
