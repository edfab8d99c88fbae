import { downloadFile } from '../chat/code-actions'
import { threadActions } from '../chat/header'
import { services } from '../kernel/services'
import type { Thread } from '../threads/thread'
import { vxExportNomeArquivo } from './file-name'

declare module '../kernel/services' {
  interface Services {
    /** Downloads a thread as an HTML page. Resolves to true, and rejects if that fails. */
    exporting?: { vxExportarThread(thread: Thread): Promise<boolean> }
  }
}

services.exporting = {
  async vxExportarThread(thread) {
    const { buildThreadExportHtml } = await import('./page')
    downloadFile(vxExportNomeArquivo(thread.title), 'text/html', await buildThreadExportHtml(thread))
    return true
  },
}

threadActions.add({
  name: 'import',
  order: 55,
  icon: 'file-up',
  label: 'Importar conhecimento',
  act: async thread => (await import('./import-dialog')).openImportModal(thread),
})
