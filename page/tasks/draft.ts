import { jsonIn } from '../../common/json'
import { callLocalLLM } from '../chat/client'
import { askWithShorterText } from '../chat/history'
import { requestFor } from '../chat/request'
import { conversationForModel, transcript } from '../chat/transcript'
import type { Thread } from '../threads/thread'

/** The text after "/task", which may be empty. Null if a prompt isn't this command. */
export const intentIn = (text: string): string | null => (/^\/task(\s|$)/i.test(text) ? text.slice(5).trim() : null)

/** A task as a model has drafted it from a conversation. */
export interface TaskDraft {
  title: string
  /** Markdown. */
  desc: string
  /** A day as YYYY-MM-DD, or empty. */
  due: string
  /** The assignee's name as the conversation has it, or empty. */
  wantedName: string
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** Reads the task from a model's answer. Null if there is none. */
export const draftIn = (answer: string): TaskDraft | null => {
  const { titulo, descricao, prazo, responsavel } = jsonIn(answer) ?? {}
  if (!textOf(titulo) && !textOf(descricao)) return null
  const day = textOf(prazo)
  // Browsers read February 30 as a day in March.
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(day) && !!new Date(day).toJSON()?.startsWith(day)
  const person = textOf(responsavel)
  return {
    title: textOf(titulo).slice(0, 120),
    desc: textOf(descricao),
    due: isDay ? day : '',
    wantedName: person.toLowerCase() === 'null' ? '' : person,
  }
}

/** How many messages a task is drafted from, or fewer if they don't fit into the model. */
const MAX_MESSAGES = 24

const question = (thread: Thread, intent: string, messageCount: number) =>
  `Transforme uma conversa em uma task pronta para uma ferramenta de gestão, como o Trello.
${
  intent
    ? `A pessoa pediu a criação desta task: "${intent}"`
    : 'A pessoa quer uma task com os próximos passos desta conversa.'
}

=== Conversa ===
${transcript(conversationForModel(thread).slice(-messageCount), 1500, 'Wendric')}
=== Fim da conversa ===

Responda SOMENTE com JSON válido, sem Markdown em volta, exatamente nesta forma:
{"titulo": "título curto e acionável, de no máximo 80 caracteres", "descricao": "Markdown com as seções ## Contexto (resumo da conversa), ## O que fazer (passos concretos) e ## Decisões e recomendações (o que a conversa já resolveu), terminando com a linha: — Gerado pelo Velmora a partir da thread.", "prazo": "AAAA-MM-DD", "responsavel": "nome"}
- prazo: o prazo citado no pedido ou na conversa, também os relativos ("até sexta", "semana que vem"), calculado a partir da data atual; sem prazo, null.
- responsavel: se a pessoa disse QUEM deve fazer a task (um nome ou um @usuário), o nome exatamente como foi citado; se for a própria pessoa ("eu", "me") ou ninguém, null.`

/**
 * Has the thread's model draft the task. For a Vault thread, that model is on the person's own server. Never rejects: if the
 * model fails, the person writes the task.
 */
export const taskGenerateDraft = async (thread: Thread, intent: string): Promise<TaskDraft> => {
  const blankDraft = { title: intent.slice(0, 120), desc: '', due: '', wantedName: '' }
  const promptCount = thread.messages.filter(({ role }) => role === 'user').length
  if (promptCount < 2 && !intent) return blankDraft
  try {
    const request = requestFor(thread)
    const answer = await askWithShorterText(MAX_MESSAGES, 1, messageCount =>
      callLocalLLM([{ role: 'user', content: question(thread, intent, messageCount) }], request),
    )
    return draftIn(answer) ?? blankDraft
  } catch (error) {
    console.warn('[Velmora] Task sem rascunho:', error)
    return blankDraft
  }
}
