import { META_FORM, type Meta, readMeta } from '../../common/names'
import { undoers } from '../chat/bubble'
import { callLocalLLM } from '../chat/client'
import type { Prompt } from '../chat/prompt'
import { aiLangSuffix } from '../chat/reply-language'
import { sayCommand } from '../chat/send'
import { heardIn, transcript } from '../chat/transcript'
import { takeTurn } from '../chat/turn'
import { writeWhole } from '../chat/whole'
import { failure } from '../kernel/language'
import { services } from '../kernel/services'
import { giveTitle } from '../threads/actions'
import { same } from '../threads/changes'
import { type ChatMessage, saying } from '../threads/message'
import { saveThread } from '../threads/store'
import { addLog, type Thread } from '../threads/thread'

const question = (thread: Thread, request: string) =>
  `A pessoa pediu: "${request}"\n\nLeia a conversa INTEIRA, não só o começo, e crie novos metadados para o assunto dela como um todo. Se a pessoa disse um nome, use exatamente esse.\n${META_FORM(
    'título curto e específico, de no máximo 6 palavras',
    '3 a 6 tags curtas em minúsculas, sem #',
  )}\n\n=== Conversa ===\n${transcript(heardIn(thread).slice(0, -1), 1200).slice(-9000)}\n=== Fim ===${aiLangSuffix()}`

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

/** Gives a thread a new title, description and tags. What differs from `was` stays: the person has changed it since asking. */
const rename = (thread: Thread, { title, desc, tags }: Meta, was: Thread) => {
  addLog(thread, 'meta', 'Nome/tags atualizados pela IA (antes: "{titulo}")', { titulo: thread.title })
  if (title && thread.title === was.title) giveTitle(thread, title)
  if (desc && thread.desc === was.desc) thread.desc = desc
  if (tags.length && same(thread.tags, was.tags)) thread.tags = tags
  // Everybody in a room reads this message, so it must not show the names of this member's own copy.
  const told = services.coop?.roomOf(thread) ? { title, desc, tags } : thread
  return saying(
    { text: 'Thread atualizada com base na conversa inteira!' },
    '\n\n**',
    { text: 'Nome:' },
    `** ${told.title || '—'}\n**`,
    { text: 'Tags:' },
    `** ${told.tags.join(', ') || '—'}\n**`,
    { text: 'Descrição:' },
    `** ${told.desc || '—'}\n\n`,
    { text: 'Se quiser diferente, é só pedir de novo com mais detalhes (ex.: "renomeia a thread focando em X").' },
  )
}

/** Answers a request to rename the thread: a model makes new names, and a message tells them. */
export const handleThreadMetaUpdate = (prompt: Prompt) => {
  const { thread, text } = prompt
  sayCommand(prompt)
  const was = { ...thread }
  return takeTurn(thread, async turn => {
    const work = async (message: ChatMessage) => {
      const prompt = { role: 'user' as const, content: question(thread, text) }
      const meta = readMeta(await callLocalLLM([prompt], turn.request, turn.signal))
      if (!meta) throw failure('não consegui interpretar a resposta da IA')
      message.renamed = namesOf(thread)
      return rename(thread, meta, was)
    }
    await writeWhole(turn, work, erro => saying({ text: 'Não consegui atualizar a thread: {erro}', values: { erro } }))
    return null
  })
}
