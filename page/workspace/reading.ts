import { beginning } from '../../common/text'
import { CHAT_HIST_ORCAMENTO, construirApiMessagesChat } from '../chat/history'
import type { Turn } from '../chat/turn'
import { fmtNumber, t } from '../kernel/language'
import { type ChatMessage, isPrompt, newMessage } from '../threads/message'
import { putMessage } from '../threads/put-message'
import type { Thread } from '../threads/thread'
import { mayRead } from './context'
import type { KnownText } from './known-text'
import { isLinkedHere, NOT_CHOSEN } from './links'
import { notice } from './notice'
import { fullPath, isInside } from './paths'

/** Brackets in a path, as in `app/[[...slug]]/page.tsx`. */
const PAIR = /\[(?:[^[\]\n]|\[[^[\]\n]*\])*\]/

/** How a model asks for a file. Of several in one reply only the first one counts. */
const MARKER = new RegExp(`\\[READ:((?:${PAIR.source}|[^\\]\\n])+)\\]`)

/** How many characters a question may have with all of its files. More would push it out of what the model gets. */
const MAX_TOTAL_CHARS = CHAT_HIST_ORCAMENTO - 10_000

/** How many files a model can read for one question. */
const MAX_READS = 4
/** How many characters of each are read: at least the beginning, since a model that gets no file doesn't go on to answer. */
const [MIN_FILE_CHARS, MAX_FILE_CHARS] = [1000, 35_000]

/** A code block for any text: its fence is longer than those inside. */
const fenced = (path: string, text: string) => {
  const fence = '`'.repeat(Math.max(3, ...(text.match(/`+/g) ?? []).map(({ length }) => length + 1)))
  return `${fence}${path.slice(path.lastIndexOf('.') + 1).replace(/^.*[/\\]/, '')}\n${text}\n${fence}`
}

const ONLY_BEGINNING =
  ' O arquivo continua depois disto, e você não leu o resto: proponha só os trechos que mudam, e diga onde ficam.'

const createWorkspaceReadContextMessage = (path: string, content: string, knownText: KnownText) =>
  newMessage({
    role: 'user',
    isWorkspaceContext: true,
    knownText,
    content: `Arquivo lido pelo sistema: ${path}\n\n[Conteúdo de ${path}]\n\n${content}\n\nResponda agora ao pedido anterior da pessoa com base neste conteúdo. Não repita o arquivo inteiro; use-o apenas como contexto.${knownText.isPart ? ONLY_BEGINNING : ''}`,
  })

/** The person's latest prompt, and all messages since. */
const messagesSincePrompt = ({ messages }: Thread) => messages.slice(messages.findLastIndex(isPrompt))

/**
 * Adds the file that a reply asks for to the thread. Resolves to whether the model has something new to read, and so goes on. If
 * the file can't be read, the person is told.
 */
export const processChatAICmd = async ({ thread, signal }: Turn, reply: ChatMessage) => {
  const { folderPath } = thread
  const path = reply.content?.match(MARKER)?.[1].trim()
  if (!path || !folderPath || !window.workspace) return false
  const recent = messagesSincePrompt(thread)
  if (recent.filter(one => one.isWorkspaceContext).length >= MAX_READS) return false
  const sent = construirApiMessagesChat(thread, recent)
  const charsLeft = MAX_TOTAL_CHARS - sent.reduce((sum, { content }) => sum + content.length, 0)
  const place = fullPath(folderPath, path)
  const refusal = !isLinkedHere(thread)
    ? NOT_CHOSEN
    : !isInside(folderPath, place)
      ? 'isto fica fora da pasta vinculada.'
      : !mayRead(thread, place) && 'numa sala, a IA só lê os arquivos que a pergunta indica.'
  const file = refusal ? { type: 'error' as const, error: refusal } : await window.workspace.readFile(place, folderPath)
  if (signal.aborted) return false
  if (file.type === 'text') {
    const { content, version } = file
    const text = beginning(content, Math.min(MAX_FILE_CHARS, Math.max(MIN_FILE_CHARS, charsLeft)))
    const isPart = file.isPart || text.length < content.length
    if (isPart) {
      const n = fmtNumber(text.length)
      putMessage(thread, notice(t('A IA só leu o começo de **{arquivo}**: {n} caracteres.', { arquivo: path, n })))
    }
    const block = fenced(path, isPart ? `${text}\n[resultado truncado]` : text)
    putMessage(thread, createWorkspaceReadContextMessage(path, block, { place, version, isPart }))
    return true
  }
  const content =
    file.type === 'error'
      ? t('Erro ao ler **{arquivo}**: {erro}', { arquivo: path, erro: t(file.error) })
      : t('Arquivo **{arquivo}** é binário e não pode ser lido como texto.', { arquivo: path })
  putMessage(thread, notice(content))
  return false
}
