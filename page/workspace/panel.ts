import './panel.css'
import { repeat } from 'lit-html/directives/repeat.js'
import { promptField } from '../chat/prompt'
import { conversationHead } from '../chat/screen'
import { closeDrawers } from '../kernel/frame'
import { icon, iconButton, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { activeThread, type Thread } from '../threads/thread'
import { clearThreadFolder, createProjectFolder, listingOf, selectChatFolder } from './folder'
import { nameOf } from './paths'
import { addPathRefs } from './references'
import { buildWorkspaceTree, flattenWorkspaceTree, type TreeRow } from './tree'

const toggleWorkspaceFolder = (path: string) => {
  state.workspaceExpandedPaths[path] = state.workspaceExpandedPaths[path] === false
  redraw()
}

const row = ({ name, path, isDirectory, children, depth }: TreeRow) => {
  const hasChildren = isDirectory && children.length > 0
  const isFolded = state.workspaceExpandedPaths[path] === false
  const label = isFolded ? t('Expandir') : t('Recolher')
  return html`<li class=${isDirectory ? 'soft folder' : 'soft'} style="--depth: ${depth}">
    <input
      class="workspace-cb"
      type="checkbox"
      title="Selecionar para o prompt"
      aria-label=${`${t('Selecionar para o prompt')}: ${name}`}
      data-path=${path}
      data-dir=${isDirectory ? '1' : '0'}
    />
    ${
      hasChildren
        ? iconButton(
            isFolded ? 'chevron-right' : 'chevron-down',
            `${label}: ${name}`,
            () => toggleWorkspaceFolder(path),
            {
              title: label,
              expanded: !isFolded,
            },
          )
        : html`<span class="no-icon"></span>`
    }
    <span class="grow row entry" title=${path} @click=${hasChildren ? () => toggleWorkspaceFolder(path) : nothing}>
      ${icon(isDirectory ? 'folder' : 'file-text')}<span class="cut">${name}</span>
    </span>
  </li>`
}

/** Adds the paths of the ticked files and folders to the next prompt. */
const sendWorkspaceSelectionToPrompt = (thread: Thread) => {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('#workspacePanelContent .workspace-cb:checked')]
  if (!ticked.length) return coopToast(t('Selecione uma pasta ou arquivo primeiro.'))
  const added = addPathRefs(
    thread,
    ticked.map(({ dataset }) => ({ path: dataset.path!, isDir: dataset.dir === '1' })),
  )
  for (const box of ticked) box.checked = false
  closeDrawers()
  promptField()?.focus()
  if (added) coopToast(t('{n} referência(s) adicionada(s) ao prompt.', { n: added }))
}

const tree = (thread: Thread) => {
  const listing = listingOf(thread)
  if (!window.workspace) return html`<p class="faint">Os arquivos aparecem no programa de desktop do Velmora.</p>`
  if (!listing) return nothing
  const { entries = [], isCut, problem } = listing
  if (problem) return html`<p class="faint says-warn">${t(problem)}</p>`
  const rows = flattenWorkspaceTree(buildWorkspaceTree(thread.folderPath!, entries), state.workspaceExpandedPaths)
  return html`
    ${rows.length ? html`<ul>${repeat(rows, ({ path }) => path, row)}</ul>` : html`<p class="faint">Nenhum arquivo encontrado.</p>`}
    ${isCut ? html`<p class="faint">A pasta tem mais do que esta lista.</p>` : nothing}
    ${wordButton(t('Enviar ao prompt'), () => sendWorkspaceSelectionToPrompt(thread), 'small', 'upload', {
      title: t('Adicionar selecionados ao prompt como referência'),
    })}`
}

/** The panel with the open thread's folder. In a browser, it only shows if the thread has one. */
export const workspacePanel = () => {
  const thread = activeThread()
  if (!thread || !(window.workspace || thread.folderPath)) return nothing
  const { folderPath } = thread
  return html`<section class="panel workspace" id="workspacePanelContent">
    <h2>${icon('folder-tree')}<span>Pasta vinculada</span></h2>
    ${
      folderPath
        ? html`<div class="row workspace-folder">
            ${icon('folder-open')}
            <div class="grow" title=${folderPath}><b class="cut">${nameOf(folderPath)}</b><small class="cut">${folderPath}</small></div>
            ${
              window.workspace
                ? html`${iconButton('refresh-cw', t('Trocar pasta'), () => selectChatFolder(thread))}
                  ${iconButton('folder-plus', t('Criar pasta'), () => createProjectFolder(thread))}`
                : nothing
            }
            ${iconButton('x', t('Remover pasta'), () => clearThreadFolder(thread), { look: 'danger' })}
          </div>
          ${tree(thread)}`
        : html`<p class="faint">Nenhuma pasta vinculada.</p>
          ${wordButton(t('Adicionar pasta'), () => selectChatFolder(thread), 'small', 'folder-plus')}`
    }
  </section>`
}

/** Says above the conversation which folder its model can read, since the side panel may be closed. */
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
