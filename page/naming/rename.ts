import { metaFormat, readMeta, type ThreadMeta } from '../../common/thread-meta'
import { undoers } from '../chat/bubble'
import { callLocalLLM } from '../chat/client'
import type { Prompt } from '../chat/prompt'
import { aiLangSuffix } from '../chat/reply-language'
import { addCommand } from '../chat/send'
import { conversationForModel, transcript } from '../chat/transcript'
import { takeTurn } from '../chat/turn'
import { writeAtOnce } from '../chat/write-at-once'
import { translatedError } from '../kernel/language'
import { services } from '../kernel/services'
import { giveTitle } from '../threads/actions'
import { isEqual } from '../threads/changes'
import { type ChatMessage, translatableContent } from '../threads/message'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'

const question = (thread: Thread, request: string) =>
  `A pessoa pediu: "${request}"\n\nLeia a conversa INTEIRA, não só o começo, e crie novos metadados para o assunto dela como um todo. Se a pessoa disse um nome, use exatamente esse.\n${metaFormat(
    'título curto e específico, de no máximo 6 palavras',
    '3 a 6 tags curtas em minúsculas, sem #',
  )}\n\n=== Conversa ===\n${transcript(conversationForModel(thread).slice(0, -1), 1200).slice(-9000)}\n=== Fim ===${aiLangSuffix()}`

declare module '../threads/message' {
  interface ChatMessage {
    /** The thread's title, description and tags before this message. After an undo, those that were undone. */
    renamed?: Pick<Thread, 'title' | 'desc' | 'tags'>
  }
}

const namesOf = ({ title, desc, tags }: Thread) => ({ title, desc, tags })

undoers.add({
  name: 'rename',
  undoes: ({ renamed }) => !!renamed,
  undo(thread, message) {
    const now = namesOf(thread)
    Object.assign(thread, message.renamed)
    giveTitle(thread, thread.title)
    message.renamed = now
    void saveThread(thread)
  },
})

/** Gives a thread a new title, description and tags. What differs from `before` stays: the person has changed it since asking. */
const rename = (thread: Thread, { title, desc, tags }: ThreadMeta, before: Thread) => {
  addLog(thread, 'meta', 'Nome/tags atualizados pela IA (antes: "{titulo}")', { titulo: thread.title })
  if (title && thread.title === before.title) giveTitle(thread, title)
  if (desc && thread.desc === before.desc) thread.desc = desc
  if (tags.length && isEqual(thread.tags, before.tags)) thread.tags = tags
  // Everybody in a room reads this message, so it must not show the names of this member's own copy.
  const shown = services.coop?.roomOf(thread) ? { title, desc, tags } : thread
  return translatableContent(
    { text: 'Thread atualizada com base na conversa inteira!' },
    '\n\n**',
    { text: 'Nome:' },
    `** ${shown.title || '—'}\n**`,
    { text: 'Tags:' },
    `** ${shown.tags.join(', ') || '—'}\n**`,
    { text: 'Descrição:' },
    `** ${shown.desc || '—'}\n\n`,
    { text: 'Se quiser diferente, é só pedir de novo com mais detalhes (ex.: "renomeia a thread focando em X").' },
  )
}

/** Answers a request to rename the thread: a model makes new names, and a message tells them. */
export const handleThreadMetaUpdate = (prompt: Prompt) => {
  const { thread, text } = prompt
  addCommand(prompt)
  const before = { ...thread }
  return takeTurn(thread, async turn => {
    const work = async (message: ChatMessage) => {
      const prompt = { role: 'user' as const, content: question(thread, text) }
      const meta = readMeta(await callLocalLLM([prompt], turn.request, turn.signal))
      if (!meta) throw translatedError('não consegui interpretar a resposta da IA')
      message.renamed = namesOf(thread)
      return rename(thread, meta, before)
    }
    await writeAtOnce(turn, work, erro =>
      translatableContent({ text: 'Não consegui atualizar a thread: {erro}', values: { erro } }),
    )
    return null
  })
}
