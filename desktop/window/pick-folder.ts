import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { startProgram } from '../process'
import type { Dialog } from './dialog'
import { markup } from './markup'

/** The system's own dialogs, as programs that print the folder's path. */
const SYSTEM_DIALOGS: Record<string, (title: string) => [string, ...string[]]> = {
  linux: title => ['zenity', '--file-selection', '--directory', `--title=${title}`],
  darwin: title => ['osascript', '-e', `POSIX path of (choose folder with prompt "${title}")`],
  win32: title => [
    'powershell.exe',
    '-NoProfile',
    '-STA',
    '-Command',
    `[Console]::OutputEncoding = [Text.Encoding]::UTF8; Add-Type -AssemblyName System.Windows.Forms
    $dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ Description = '${title}' }
    if ($dialog.ShowDialog() -ne 'OK') { exit 1 }; $dialog.SelectedPath`,
  ],
}

/** The path from the system's dialog; null if the person cancelled it, undefined if the dialog isn't available. */
const pickWithSystemDialog = async (title: string, signal: AbortSignal) => {
  const [program, ...args] = SYSTEM_DIALOGS[process.platform](title)
  let output = ''
  const { code } = await startProgram(program, args, { until: signal, onOutput: text => (output += text) }).ended
  if (signal.aborted) return null
  if (code === 0) return output.replace(/\r?\n$/, '') || null
  return code === 1 ? null : undefined
}

const foldersIn = async (folder: string) =>
  (await readdir(folder, { withFileTypes: true }).catch(() => []))
    .filter(entry => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name)
    .sort((one, other) => one.localeCompare(other))

/** Lets the person choose a folder in a dialog of the program's own. */
const pickInDialog = async ({ t, show, close }: Dialog) => {
  let folder = homedir()
  for (;;) {
    const parent = dirname(folder)
    const choices = (await foldersIn(folder)).map(name => ({ name, path: join(folder, name) }))
    if (parent !== folder) choices.unshift({ name: t('Pasta acima'), path: parent })
    const answer = await show(markup`<h1>${t('Escolha uma pasta')}</h1><p><b>${folder}</b></p>
      <div class="folders">${choices.map(
        ({ name, path }) => markup`<button class="btn quiet" value="open ${path}">${name}</button>`,
      )}</div>
      <footer><button class="btn" value="">${t('Cancelar')}</button>
      <button class="btn go" value="pick" autofocus>${t('Escolher esta pasta')}</button></footer>`)
    if (!answer?.startsWith('open ')) {
      close()
      return answer && folder
    }
    folder = answer.slice('open '.length)
  }
}

/** Lets the person choose a folder of this computer. The signal closes the dialog. */
export const pickFolder = async (t: Dialog['t'], openDialog: () => Promise<Dialog>, signal: AbortSignal) => {
  const picked = await pickWithSystemDialog(t('Escolha uma pasta'), signal)
  if (picked !== undefined) return picked
  const dialog = await openDialog()
  const picking = pickInDialog(dialog)
  if (signal.aborted) dialog.close()
  signal.addEventListener('abort', dialog.close)
  return picking
}
