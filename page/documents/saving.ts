import { shortened } from '../../common/extract/document'
import { vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'
import { saveThread } from '../threads/store'
import { addLog, type Thread, type ThreadAttachment } from '../threads/thread'
import { addRecord, MAX_STORED_CHARS } from './files'
import { NO_SPACE, storeBytes } from './store'

const ENDINGS: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'text/html': 'html',
}

/**
 * Saves what a model has made as a file of the thread, under a name that the person gives. Resolves to null if it isn't saved. If
 * `made` is a page that only shows a plain text, any name but that of a page saves the text itself, such as the rows of a CSV.
 */
export const saveToFiles = async (thread: Thread, made: Blob, plainText?: string): Promise<ThreadAttachment | null> => {
  const madeType = made.type.split(';')[0]
  const isText = madeType === 'text/html' || madeType === 'image/svg+xml'
  const ending = ENDINGS[madeType] ?? 'png'
  const day = new Date().toISOString().slice(0, 10)
  const typedName = isText
    ? await vxPrompt(t('Nome do arquivo:'), `gerado-${day}.${ending}`)
    : await vxPrompt(t('Nome da imagem:'), `imagem-gerada-${day}.${ending}`)
  if (!typedName?.trim()) return null
  const name = typedName.includes('.') ? typedName.trim() : `${typedName.trim()}.${ending}`
  const isPlain = plainText !== undefined && madeType === 'text/html' && !/\.html?$/i.test(name)
  const blob = isPlain ? new Blob([plainText], { type: 'text/plain' }) : made
  const text = isText ? await blob.text() : null
  const storageId = await storeBytes(blob, name, 'gen')
  if (!storageId && !text) {
    coopToast(t(NO_SPACE))
    return null
  }
  const file = addRecord(
    thread,
    { name, type: isPlain ? blob.type : madeType },
    {
      content: text && shortened(text, MAX_STORED_CHARS).text,
      contentLength: text?.length ?? blob.size,
      storageId,
      generated: true,
    },
  )
  addLog(thread, 'file', isText ? 'Arquivo gerado salvo: {nome}' : 'Imagem salva nos arquivos: {nome}', { nome: name })
  await saveThread(thread)
  coopToast(t('"{nome}" salvo em Arquivos da Thread.', { nome: name }))
  return file
}
