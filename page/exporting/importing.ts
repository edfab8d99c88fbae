import { formatNumber, REASONS } from '../../common/extract/document'
import { decodeText } from '../../common/extract/encoding'
import { callLocalLLM } from '../chat/client'
import { askWithShorterText, CHAT_HIST_ORCAMENTO } from '../chat/history'
import { mayAsk } from '../chat/kind-chooser'
import { followEnd } from '../chat/message-lists'
import { conversationOf, transcript } from '../chat/transcript'
import { type Turn, takeTurn, tellBusy } from '../chat/turn'
import { writeAtOnce } from '../chat/write-at-once'
import { askConfirmation, showAlert } from '../kernel/dialog'
import { type Translatable, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { type ChatMessage, newAnswer, translatableContent } from '../threads/message'
import { putMessage } from '../threads/put-message'
import { saveThread } from '../threads/store'
import { addLog, isVault, type Thread } from '../threads/thread'
import { readSaved } from './saved-conversation'

/** Adds the tags that a thread lacks, and returns them. Also scrolls to the thread's end, where the import's result will be. */
const addTags = (thread: Thread, tags: string[]) => {
  const added = [...new Set(tags)].filter(tag => !thread.tags.includes(tag))
  thread.tags = [...thread.tags, ...added]
  if (added.length) void saveThread(thread)
  followEnd(thread)
  redraw()
  return added
}

/** Whether something can be imported into a thread now. If not, the person is told why. */
const mayImport = (thread: Thread) => {
  if (state.answering) {
    tellBusy()
    return false
  }
  return mayAsk(thread) && !services.coop?.warnIfTurnTaken(thread)
}

interface ImportSource {
  /** The instruction for the model. */
  ask: string
  /** The name of the source, and its text. */
  of: string
  said: string
  /** What the message says above and below the model's notes. */
  head: Translatable
  foot: Translatable
  failed: (reason: string | Translatable) => Partial<ChatMessage>
  log: [text: string, values: Record<string, string>]
}

/** A number of characters that every model accepts. */
const SAFE_CHARS = 6000

/** The last characters of a conversation, since it will go on from there. */
const endOf = (text: string, maxChars: number) => {
  const omitted = text.length - maxChars
  return omitted > 0 ? `[... ${formatNumber(omitted)} caracteres omitidos]\n${text.slice(omitted)}` : text
}

const notesAbout = ({ ask, of, said }: ImportSource, { request, signal }: Turn) => {
  // Many local servers silently cut what is too long for them, perhaps even the instruction.
  const maxChars = request.channel === 'local' ? SAFE_CHARS : Math.min(said.length, CHAT_HIST_ORCAMENTO)
  return askWithShorterText(maxChars, SAFE_CHARS, limit => {
    const content = `${ask}\n\n${of}:\n${endOf(said, limit)}`
    return callLocalLLM([{ role: 'user', content }], request, signal)
  })
}

/** Has the thread's model note what matters, in a message of the thread. */
const writeNotes = (thread: Thread, source: ImportSource) =>
  takeTurn(thread, async turn => {
    const { head, foot, failed, log } = source
    const work = async () => {
      const notes = await notesAbout(source, turn)
      addLog(thread, 'import', ...log)
      return translatableContent('**', head, `**\n\n${notes}\n\n---\n*`, foot, '*')
    }
    await writeAtOnce(turn, work, failed)
    return null
  })

/** Imports what was said in one thread into another one. */
export const importThreadKnowledge = async (source: Thread, target: Thread) => {
  if (isVault(source) && !isVault(target)) {
    return showAlert(
      t(
        'A thread "{titulo}" é Modo Cofre: o conteúdo dela nunca sai deste aparelho.\n\nPara importar, abra uma thread em Modo Cofre.',
        { titulo: source.title },
      ),
    )
  }
  if (!mayImport(target)) return
  const titulo = source.title || t('Sem título')
  const added = addTags(target, source.tags)
  const conversation = conversationOf(source).filter(({ greeting }) => !greeting)
  if (!conversation.length) {
    const report = translatableContent(
      { text: 'Thread **"{titulo}"** importada.', values: { titulo } },
      '\n',
      { text: 'Não há mensagens para resumir.' },
      ...(added.length ? ['\n', { text: 'Tags adicionadas: {tags}', values: { tags: added.join(', ') } }] : []),
    )
    addLog(target, 'import', 'Importou de "{titulo}" (sem conteúdo)', { titulo })
    return void putMessage(target, newAnswer(report))
  }
  if (services.knowledge?.hasCloudBase(target)) {
    const isLearnt = await services.knowledge.importConversation(source, target, conversation)
    if (isLearnt) addLog(target, 'import', 'Conhecimento importado de "{titulo}"', { titulo })
    return void saveThread(target)
  }
  return writeNotes(target, {
    ask: 'Extraia da conversa abaixo o mais importante, em tópicos: decisões tomadas, conceitos explicados, código produzido e qualquer dado relevante. Seja direto e conciso: no máximo 300 palavras.',
    of: `Conversa da thread "${titulo}"`,
    said: transcript(conversation, 5000),
    head: { text: 'Conhecimento importado: "{titulo}"', values: { titulo } },
    foot: {
      text: 'Este resumo foi adicionado ao contexto da conversa. Você pode referenciar essas informações normalmente.',
    },
    failed: erro => translatableContent({ text: 'Erro ao importar a thread: {erro}', values: { erro } }),
    log: ['Conhecimento importado de "{titulo}"', { titulo }],
  })
}

const MAX_FILE_BYTES = 100_000_000

/** Imports a saved conversation into a thread. */
export const importMemoryFromFile = async (file: File, target: Thread) => {
  if (!mayImport(target)) return
  if (file.size > MAX_FILE_BYTES) return showAlert(t(REASONS.huge))
  let content: string
  try {
    content = decodeText(new Uint8Array(await file.arrayBuffer()))
  } catch (error) {
    return showAlert(t('Erro ao ler o arquivo: {erro}', { erro: (error as Error).message }))
  }
  const { text, tags, wasVault } = readSaved(content, /\.html?$/i.test(file.name))
  // The person may have saved a private thread to bring it to another computer, where new threads are Synced.
  if (wasVault && !isVault(target)) {
    const question = t(
      'Esta conversa era privada (Modo Cofre), e a thread aberta é Sincronizada: o que for importado vai para a nuvem.\n\nImportar mesmo assim?',
    )
    if (!(await askConfirmation(question, t('Importar'), true))) return
  }
  const said = text.trim()
  if (!said) return showAlert(t('Não foi possível extrair conteúdo do arquivo.'))
  if (!mayImport(target)) return
  addTags(target, tags)
  const { name: nome } = file
  return writeNotes(target, {
    ask: 'Analise o conteúdo abaixo, uma conversa exportada, e extraia em tópicos o mais importante para continuar de onde a pessoa parou. Seja conciso: no máximo 300 palavras.',
    of: `Conteúdo de "${nome}"`,
    said,
    head: { text: 'Memória importada do arquivo "{nome}"', values: { nome } },
    foot: { text: 'Conteúdo adicionado ao contexto. Pode continuar a conversa normalmente.' },
    failed: erro =>
      translatableContent(
        { text: 'Erro ao processar arquivo: {erro}', values: { erro } },
        ...(isVault(target)
          ? ['\n\n', { text: 'Verifique se o Ollama está rodando (Configurações → Servidor local → Testar conexão).' }]
          : []),
      ),
    log: ['Memória importada de "{nome}"', { nome }],
  })
}
