import { MAX_ENTRIES, type WorkspaceEntry } from '../../common/desktop'
import { showAlert, vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { onActiveThreadChange } from '../threads/open'
import { putMessage } from '../threads/put-message'
import { saveThread } from '../threads/store'
import { activeThread, addLog, type Thread } from '../threads/thread'
import { isLinkedHere, linkHere, NOT_CHOSEN } from './links'
import { notice } from './notice'
import { nameOf } from './paths'

/** The contents of a linked folder, as far as they were read. */
export interface Listing {
  entries?: WorkspaceEntry[]
  /** Whether the folder has more than is listed. */
  isCut?: boolean
  /** Why nothing is listed: a Portuguese text. */
  problem?: string
}

declare module '../kernel/state' {
  interface State {
    /** The linked folders that were read, by their paths. */
    workspaceFiles: Record<string, Listing>
    /** In the tree, by path: false for a folded folder. All others are unfolded. */
    workspaceExpandedPaths: Record<string, boolean>
  }
}
accountState(() => ({ workspaceFiles: {}, workspaceExpandedPaths: {} }))

/** What was read of the thread's folder, or why it can't be; undefined until then. */
export const listingOf = (thread: Thread): Listing | undefined =>
  isLinkedHere(thread) ? state.workspaceFiles[thread.folderPath!] : { problem: NOT_CHOSEN }

/** Reads a thread's folder again, if it has one. */
export const loadChatFolderFiles = async (thread = activeThread()) => {
  const { folderPath } = thread ?? {}
  if (!folderPath || !window.workspace || !isLinkedHere(thread!)) return
  const files = state.workspaceFiles
  try {
    const entries = await window.workspace.readTree(folderPath)
    files[folderPath] = { entries: entries.slice(0, MAX_ENTRIES), isCut: entries.length > MAX_ENTRIES }
  } catch (error) {
    files[folderPath] = { problem: (error as Error).message }
  }
  redraw()
}

/** Lets the person link a folder of this computer to a thread. Its model may then read the files, and propose changes to them. */
export const selectChatFolder = async (thread: Thread) => {
  if (!window.workspace) return showAlert(t('Escolher uma pasta só é possível no programa de desktop do Velmora.'))
  const folder = await window.workspace.selectFolder()
  if (!folder || !state.threads.includes(thread)) return
  thread.folderPath = folder
  linkHere(thread, folder)
  state.workspaceExpandedPaths = {}
  await loadChatFolderFiles(thread)
  addLog(thread, 'file', 'Pasta vinculada: {pasta}', { pasta: folder })
  const { entries = [], isCut } = listingOf(thread) ?? {}
  const foundText = t('{n} arquivos/pastas encontrados. Pergunte o que deseja — posso ler e editar arquivos!', {
    n: `${entries.length}${isCut ? '+' : ''}`,
  })
  const title = t('Pasta vinculada: {pasta}', { pasta: nameOf(folder) })
  putMessage(thread, notice(`**${title}**\n\n${foundText}`))
}

export const clearThreadFolder = (thread: Thread) => {
  thread.folderPath = null
  linkHere(thread, '')
  addLog(thread, 'file', 'Pasta desvinculada')
  void saveThread(thread)
}

/** Asks for a name, and creates a folder in the linked one. */
export const createProjectFolder = async (thread: Thread) => {
  const { folderPath } = thread
  if (!folderPath || (window.workspace && !isLinkedHere(thread))) return selectChatFolder(thread)
  if (!window.workspace) return showAlert(t('Criar uma pasta só é possível no programa de desktop do Velmora.'))
  const typed = await vxPrompt(t('Nome da nova pasta:'))
  if (!typed) return
  const name = typed.trim().replace(/^[/\\]+|[/\\]+$/g, '')
  if (!name || name.includes('..')) return showAlert(t('Use um nome de pasta válido.'))
  const { success, error } = await window.workspace.createFolder(
    `${folderPath}/${name.replaceAll('\\', '/')}`,
    folderPath,
  )
  if (!success) return showAlert(t('Erro ao criar pasta: ') + t(error))
  addLog(thread, 'file', 'Pasta criada: {nome}', { nome: name })
  void saveThread(thread)
  await loadChatFolderFiles(thread)
}

onActiveThreadChange(() => {
  state.workspaceExpandedPaths = {}
  void loadChatFolderFiles()
})

// Other programs may have changed the files meanwhile.
addEventListener('focus', () => void loadChatFolderFiles())
