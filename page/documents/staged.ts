import { shortened } from '../../common/extract/document'
import { fairShares } from '../../common/fair-shares'
import type { Prompt } from '../chat/prompt'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import { changeDraft, draftOf } from '../threads/drafts'
import type { Thread, ThreadAttachment } from '../threads/thread'
import { untilRead } from './adding'
import { fileOf, idOf, isPicture, isTruncated, lookOf } from './files'
import { storedFile, tellAbsent } from './reading'

/** The files that will be sent with a thread's next prompt, without those that were removed from the thread. */
export const stagedFiles = (thread: Thread): ThreadAttachment[] =>
  (draftOf(thread.id).files ?? []).flatMap(fid => fileOf(thread, fid) ?? [])

export const stage = (thread: Thread, ids: string[]) => {
  changeDraft(thread.id, { files: [...new Set([...(draftOf(thread.id).files ?? []), ...ids])] })
  redraw()
}

export const unstage = (thread: Thread, fid?: string) => {
  changeDraft(thread.id, { files: draftOf(thread.id).files?.filter(one => one !== fid) })
  redraw()
}

/** Adds one of the thread's files to its next prompt. */
export const sendFileCardToChat = async (thread: Thread, file: ThreadAttachment) => {
  if (file.extracting) return coopToast(t('Aguarde: o arquivo ainda está sendo lido.'))
  if (stagedFiles(thread).includes(file)) return coopToast(t('Este arquivo já está anexado ao prompt.'))
  // A document is sent as the text in its record. Only a picture needs its bytes.
  if (isPicture(file) && !(await storedFile(file))) return tellAbsent(file)
  stage(thread, [idOf(thread, file)])
}

/** How many characters of documents are sent with one prompt. */
const MAX_PROMPT_CHARS = 60_000

const textOf = ({ content, contentLength, extractError }: ThreadAttachment, limit: number) => {
  // Without this, the model would take the file for an empty one.
  if (extractError) return `[${extractError}]`
  return content && content.length > limit ? shortened(content, limit, contentLength).text : (content ?? null)
}

/** Adds files to the message of a prompt that is being sent. */
const putInMessage = ({ text, message }: Prompt, files: ThreadAttachment[]) => {
  const shares = fairShares(
    files.map(({ content }) => content?.length ?? 0),
    MAX_PROMPT_CHARS,
  )
  message.attachedFiles = files.map((file, at) => ({
    name: file.name,
    type: lookOf(file).label,
    content: textOf(file, shares[at]),
    ...((isTruncated(file) || (file.content?.length ?? 0) > shares[at]) && { partly: true }),
    ...(isPicture(file) && file.storageId && !file.extractError && { storageId: file.storageId }),
  }))
  const pictures = message.attachedFiles.flatMap(({ storageId }) => storageId ?? [])
  if (pictures.length) message.imageRefs = pictures
  const legend = files.map(({ fid, name }) => `${fid} = arquivo "${name}"`)
  message.promptText =
    `Referências de ID neste prompt:\n${legend.join('\n')}\n\n${message.promptText ?? text}`.trimEnd()
}

/** Moves the files from the prompt box into the prompt. */
export const joinFiles = (prompt: Prompt) => {
  putInMessage(prompt, stagedFiles(prompt.thread))
  changeDraft(prompt.thread.id, { files: [] })
}

/** Adds files of the thread to a prompt by their `fid`s, once they are read. */
export const attach = async (prompt: Prompt, ids: string[]) => {
  await Promise.all(ids.map(untilRead))
  putInMessage(
    prompt,
    ids.flatMap(fid => fileOf(prompt.thread, fid) ?? []),
  )
}
