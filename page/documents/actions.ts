import { copyText } from '../chat/actions'
import { downloadFile } from '../chat/code-actions'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import { saveThread } from '../threads/store'
import type { Thread, ThreadAttachment } from '../threads/thread'
import { storedFile, tellAbsent } from './reading'

export const downloadSavedFile = async (file: ThreadAttachment) => {
  const stored = await storedFile(file)
  if (!stored) return tellAbsent(file)
  downloadFile(file.name, stored.type || 'application/octet-stream', stored)
}

export const copyAttachmentContent = async ({ name, content }: ThreadAttachment) => {
  if (!content || !(await copyText(content))) return
  coopToast(t('Texto de "{nome}" copiado ({n} caracteres)', { nome: name, n: content.length }))
}

/** Copies the text of a file that was only stored, which marks it as analysed. */
export const copyStoredFile = async (thread: Thread, file: ThreadAttachment) => {
  if (!file.content) return coopToast(t('Sem conteúdo para copiar.'))
  if (!(await copyText(file.content))) return
  coopToast(t('Conteúdo copiado!'))
  file.analysisStatus = 'analyzed'
  void saveThread(thread)
}

export const copyFileId = async ({ fid = '' }: ThreadAttachment, { currentTarget }: Event) => {
  const button = currentTarget as Element
  if (!(await copyText(fid))) return
  button.classList.add('copied')
  setTimeout(() => button.classList.remove('copied'), 1200)
}
