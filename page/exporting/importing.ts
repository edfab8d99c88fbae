import { amount, REASONS } from '../../common/extract/document'
import { decodeText } from '../../common/extract/encoding'
import { callLocalLLM } from '../chat/client'
import { askOfLess, CHAT_HIST_ORCAMENTO } from '../chat/history'
import { mayAsk } from '../chat/kind-chooser'
import { followEnd } from '../chat/shown'
import { saidIn, transcript } from '../chat/transcript'
import { type Turn, takeTurn, tellTaken } from '../chat/turn'
import { writeWhole } from '../chat/whole'
import { tell } from '../kernel/dialog'
import { type Said, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { type ChatMessage, newAnswer, saying } from '../threads/message'
import { sayIn } from '../threads/say'
import { saveThread } from '../threads/store'
import { addLog, isVault, type Thread } from '../threads/thread'
import { readSaved } from './saved'

/** Adds the tags that a thread lacks, and returns them. Also scrolls to the thread's end, where the import's result will be. */
const takeTags = (thread: Thread, tags: string[]) => {
  const added = [...new Set(tags)].filter(tag => !thread.tags.includes(tag))
  thread.tags = [...thread.tags, ...added]
  if (added.length) void saveThread(thread)
  followEnd(thread)
  redraw()
  return added
}

/** Whether something can be imported into a thread now. If not, the person is told why. */
const isOpen = (thread: Thread) => {
  if (state.answering) {
    tellTaken()
    return false
  }
  return mayAsk(thread) && !services.coop?.coopHoldsUp(thread)
}

interface Knowledge {
  /** The instruction for the model. */
  ask: string
  /** The name of the source, and its text. */
  of: string
  said: string
  /** What the message says above and below the model's notes. */
  head: Said
  foot: Said
  failed: (reason: string | Said) => Partial<ChatMessage>
  log: [text: string, values: Record<string, string>]
}

/** A number of characters that every model accepts. */
const SHORT = 6000

/** The last characters of a conversation, since it will go on from there. */
const endOf = (said: string, most: number) => {
  const left = said.length - most
  return left > 0 ? `[... ${amount(left)} caracteres omitidos]\n${said.slice(left)}` : said
}

const notesAbout = ({ ask, of, said }: Knowledge, { request, signal }: Turn) => {
  // Many local servers silently cut what is too long for them, perhaps even the instruction.
  const most = request.channel === 'local' ? SHORT : Math.min(said.length, CHAT_HIST_ORCAMENTO)
  return askOfLess(most, SHORT, most => {
    const content = `${ask}\n\n${of}:\n${endOf(said, most)}`
    return callLocalLLM([{ role: 'user', content }], request, signal)
  })
}

/** Has the thread's model note what matters, in a message of the thread. */
const note = (thread: Thread, knowledge: Knowledge) =>
  takeTurn(thread, async turn => {
    const { head, foot, failed, log } = knowledge
    const work = async () => {
      const notes = await notesAbout(knowledge, turn)
      addLog(thread, 'import', ...log)
      return saying('**', head, `**\n\n${notes}\n\n---\n*`, foot, '*')
    }
    await writeWhole(turn, work, failed)
    return null
  })

/** Imports what was said in one thread into another one. */
export const importThreadKnowledge = async (source: Thread, target: Thread) => {
  if (isVault(source) && !isVault(target)) {
    return tell(
      t(
        'A thread "{titulo}" é Modo Cofre: o conteúdo dela nunca sai deste aparelho.\n\nPara importar, abra uma thread em Modo Cofre.',
        { titulo: source.title },
      ),
    )
  }
  if (!isOpen(target)) return
  const titulo = source.title || t('Sem título')
  const added = takeTags(target, source.tags)
  const said = saidIn(source).filter(({ greeting }) => !greeting)
  if (!said.length) {
    const told = saying(
      { text: 'Thread **"{titulo}"** importada.', values: { titulo } },
      '\n',
      { text: 'Não há mensagens para resumir.' },
      ...(added.length ? ['\n', { text: 'Tags adicionadas: {tags}', values: { tags: added.join(', ') } }] : []),
    )
    addLog(target, 'import', 'Importou de "{titulo}" (sem conteúdo)', { titulo })
    return void sayIn(target, newAnswer(told))
  }
  if (services.knowledge?.hasCloudBase(target)) {
    const isLearnt = await services.knowledge.learnThread(source, target, said)
    if (isLearnt) addLog(target, 'import', 'Conhecimento importado de "{titulo}"', { titulo })
    return void saveThread(target)
  }
  return note(target, {
    ask: 'Extraia da conversa abaixo o mais importante, em tópicos: decisões tomadas, conceitos explicados, código produzido e qualquer dado relevante. Seja direto e conciso: no máximo 300 palavras.',
    of: `Conversa da thread "${titulo}"`,
    said: transcript(said, 5000),
    head: { text: 'Conhecimento importado: "{titulo}"', values: { titulo } },
    foot: {
      text: 'Este resumo foi adicionado ao contexto da conversa. Você pode referenciar essas informações normalmente.',
    },
    failed: erro => saying({ text: 'Erro ao importar a thread: {erro}', values: { erro } }),
    log: ['Conhecimento importado de "{titulo}"', { titulo }],
  })
}

const MAX_FILE = 100_000_000

/** Imports a saved conversation into a thread. */
export const importMemoryFromFile = async (file: File, target: Thread) => {
  if (!isOpen(target)) return
  if (file.size > MAX_FILE) return tell(t(REASONS.huge))
  let content: string
  try {
    content = decodeText(new Uint8Array(await file.arrayBuffer()))
  } catch (error) {
    return tell(t('Erro ao ler o arquivo: {erro}', { erro: (error as Error).message }))
  }
  const { text, tags } = readSaved(content)
  const said = text.trim()
  if (!said) return tell(t('Não foi possível extrair conteúdo do arquivo.'))
  if (!isOpen(target)) return
  takeTags(target, tags)
  const { name: nome } = file
  return note(target, {
    ask: 'Analise o conteúdo abaixo, uma conversa exportada, e extraia em tópicos o mais importante para continuar de onde a pessoa parou. Seja conciso: no máximo 300 palavras.',
    of: `Conteúdo de "${nome}"`,
    said,
    head: { text: 'Memória importada do arquivo "{nome}"', values: { nome } },
    foot: { text: 'Conteúdo adicionado ao contexto. Pode continuar a conversa normalmente.' },
    failed: erro =>
      saying(
        { text: 'Erro ao processar arquivo: {erro}', values: { erro } },
        ...(isVault(target)
          ? ['\n\n', { text: 'Verifique se o Ollama está rodando (Configurações → Servidor local → Testar conexão).' }]
          : []),
      ),
    log: ['Memória importada de "{nome}"', { nome }],
  })
}
