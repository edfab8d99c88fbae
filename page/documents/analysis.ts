import { shortened } from '../../common/extract/document'
import { mayAsk } from '../chat/kind-chooser'
import { followEnd } from '../chat/message-lists'
import { writeReply } from '../chat/reply'
import { showStatus } from '../chat/status'
import { type Turn, takeTurn, tellBusy } from '../chat/turn'
import { noVisionError, resolverAlvoVision } from '../chat/vision'
import { now } from '../kernel/clock'
import { spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { type ChatMessage, failureFields, newAnswer, newMessage, translatableContent } from '../threads/message'
import { putMessage } from '../threads/put-message'
import { saveThread } from '../threads/store'
import { addLog, type Thread, type ThreadAttachment } from '../threads/thread'
import { untilRead } from './adding'
import { readFileContent } from './extract'
import { changeFile, fileOf, isPicture, isTruncated, lookOf } from './files'
import { storedFile, tellAbsent } from './reading'

/** How many characters of a document one analysis reads. */
const ANALYSIS_READ_MAX = 150_000
/** How many characters of a document are copied into the chat. */
const MAX_COPIED_CHARS = 12_000

/** A document's text for the analysis. If the whole can't be read, the beginning has to do. */
const textFor = async ({ signal }: Turn, file: ThreadAttachment) => {
  const { content = null } = file
  if (!content || !isTruncated(file)) return content
  const whole = await storedFile(file)
  const read = whole && (await readFileContent(whole, { most: ANALYSIS_READ_MAX, signal }).catch(() => null))
  return read?.text || content
}

/** The message that shows a file in the conversation, where models find it in all later prompts. */
const fileMessage = (file: ThreadAttachment) => {
  const { name, content = null, storageId } = file
  const picture = isPicture(file) && storageId ? { storageId } : {}
  return newMessage({
    role: 'user',
    content: '',
    ts: now(),
    promptText: `[Documento anexado para análise: "${name}"]`,
    attachedFiles: [
      { name, type: lookOf(file).label, content, ...picture, ...(isTruncated(file) && { partly: true }) },
    ],
    ...(picture.storageId && { imageRefs: [picture.storageId] }),
  })
}

/** The message for a file without a text. */
const noTextMessage = ({ name, extractError }: ThreadAttachment) =>
  translatableContent(
    { text: 'Não foi possível extrair texto de **"{name}"**.', values: { name } },
    ...(extractError ? [' ', { text: extractError }] : []),
  )

/** Has the model analyse one file. Resolves to the message with the analysis, or to null if there is no complete one. */
const analyseOne = async (turn: Turn, file: ThreadAttachment, text: string | null): Promise<ChatMessage | null> => {
  const { thread, request } = turn
  const { name } = file
  const isImage = isPicture(file)
  if (isImage && !file.extractError && !(await storedFile(file))) {
    tellAbsent(file)
    return null
  }
  if (isImage ? file.extractError : !text) {
    putMessage(
      thread,
      newAnswer(
        isImage
          ? translatableContent({ text: 'Não foi possível ler a imagem "{name}".', values: { name } })
          : noTextMessage(file),
      ),
    )
    return null
  }
  putMessage(thread, fileMessage(file))
  if (isImage && !resolverAlvoVision(request)) {
    putMessage(thread, newAnswer(failureFields(noVisionError(request))))
    return null
  }
  const message = newAnswer(translatableContent({ text: '**Análise: {name}**', values: { name } }, '\n\n'))
  const question = isImage
    ? `Analise esta imagem ("${name}") e descreva: o que aparece, texto visível, cores, estilo e qualquer detalhe relevante.`
    : `Analise e memorize as informações principais do arquivo "${name}":\n\n${text}`
  const prompt = {
    role: 'user' as const,
    content: question,
    ...(isImage && { imageRefs: [file.storageId!], isOfPictures: true }),
  }
  return (await writeReply(turn, () => [prompt], message)) ? message : null
}

const untilStopped = ({ signal }: Turn) => new Promise(done => signal.addEventListener('abort', done, { once: true }))

/** Shows which file is being read, and returns a function that removes that line. */
const showReading = (thread: Thread, name = '') => {
  const view = () => html`<p class="row file-status">${spinner()}<span>${t('lendo...')}</span> ${name}</p>`
  return showStatus({ thread, view })
}

const logAction = (thread: Thread, action: 'analisar' | 'copiar', names: string[]) => {
  if (names.length) addLog(thread, 'file', 'Ação "{acao}" em {nomes}', { acao: action, nomes: names.join(', ') })
}

/** Has the model analyse files of a thread one after the other, and write its findings into the thread. */
export const analyseFiles = async (thread: Thread, ids: string[]) => {
  // If the analysis can't begin now, the list of files offers it for later.
  for (const fid of ids) changeFile(thread, fid, { analysisStatus: 'stored' })
  if (!mayAsk(thread)) return
  if (state.answering) return tellBusy()
  followEnd(thread)
  await takeTurn(thread, async turn => {
    let last: ChatMessage | null = null
    const names: string[] = []
    for (const fid of ids) {
      if (turn.signal.aborted || !turn.isCurrent()) break
      const hideStatus = showReading(thread, fileOf(thread, fid)?.name)
      await Promise.race([untilRead(fid), untilStopped(turn)])
      const file = fileOf(thread, fid)
      const text = file && (await textFor(turn, file))
      hideStatus()
      if (!file || turn.signal.aborted || !turn.isCurrent()) continue
      const message = await analyseOne(turn, file, text ?? null)
      if (!message) continue
      changeFile(thread, fid, { analysisStatus: 'analyzed' })
      names.push(file.name)
      last = message
    }
    logAction(thread, 'analisar', names)
    return last
  })
}

/** Copies the texts of files into the conversation. */
export const copyFilesToChat = async (thread: Thread, ids: string[]) => {
  const room = services.coop?.roomOf(thread)
  const names: string[] = []
  for (const fid of ids) {
    await untilRead(fid)
    const file = fileOf(thread, fid)
    if (!file) continue
    const { name, content } = file
    if (!content) {
      putMessage(
        thread,
        newAnswer(translatableContent({ text: 'Sem conteúdo extraído de "{name}".', values: { name } })),
        room,
      )
      continue
    }
    const text = shortened(content, MAX_COPIED_CHARS, Math.max(file.contentLength ?? 0, content.length)).text
    putMessage(
      thread,
      newAnswer(translatableContent({ text: '**Conteúdo extraído: {name}**', values: { name } }, `\n\n${text}`)),
      room,
    )
    changeFile(thread, fid, { analysisStatus: 'analyzed' })
    names.push(name)
  }
  followEnd(thread)
  logAction(thread, 'copiar', names)
  void saveThread(thread)
}

/** Marks files as stored, but not analysed. */
export const keepFiles = (thread: Thread, ids: string[]) => {
  const names = ids.flatMap(fid => {
    changeFile(thread, fid, { analysisStatus: 'stored' })
    return fileOf(thread, fid)?.name ?? []
  })
  addLog(thread, 'file', 'Guardado: {nomes}', { nomes: names.join(', ') })
  void saveThread(thread)
  coopToast(t('Arquivos guardados na thread.'))
}
