import { shortened } from '../../common/extract/document'
import { vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'
import { addRecord, KEPT_TEXT } from './files'
import { keepBytes, NO_ROOM } from './store'

const ENDINGS: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'text/html': 'html',
}

/** Saves what a model has made as a file of the thread, under a name that the person gives. Resolves to false if they cancel. */
export const saveToFiles = async (thread: Thread, made: Blob): Promise<boolean> => {
  const type = made.type.split(';')[0]
  const isText = type === 'text/html' || type === 'image/svg+xml'
  const ending = ENDINGS[type] ?? 'png'
  const day = new Date().toISOString().slice(0, 10)
  const asked = isText
    ? await vxPrompt(t('Nome do arquivo:'), `gerado-${day}.${ending}`)
    : await vxPrompt(t('Nome da imagem:'), `imagem-gerada-${day}.${ending}`)
  if (!asked?.trim()) return false
  const name = asked.includes('.') ? asked.trim() : `${asked.trim()}.${ending}`
  const text = isText ? await made.text() : null
  const storageId = await keepBytes(made, name, 'gen')
  if (!storageId && !text) {
    coopToast(t(NO_ROOM))
    return false
  }
  addRecord(
    thread,
    { name, type },
    {
      content: text && shortened(text, KEPT_TEXT).text,
      contentLength: text?.length ?? made.size,
      storageId,
      generated: true,
    },
  )
  addLog(thread, 'file', isText ? 'Arquivo gerado salvo: {nome}' : 'Imagem salva nos arquivos: {nome}', { nome: name })
  await saveThread(thread)
  coopToast(t('"{nome}" salvo em Arquivos da Thread.', { nome: name }))
  return true
}
