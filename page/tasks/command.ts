import { type TaskProvider, taskMeta, taskStatus } from '../../common/tasks'
import { callService } from '../account/call-service'
import { reasonOf, stoppedText } from '../chat/errors'
import { progressLine } from '../chat/progress'
import type { Prompt } from '../chat/prompt'
import { addCommand } from '../chat/send'
import { showStatus } from '../chat/status'
import { announceOutcome, type Outcome } from '../chat/turn'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { readLocal } from '../kernel/local-storage'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { type ChatMessage, newAnswer, translatableContent } from '../threads/message'
import { putMessage } from '../threads/put-message'
import type { Thread } from '../threads/thread'
import { taskAppById } from './apps'
import { taskGenerateDraft } from './draft'
import { beginFlow, LAST_APP_KEY } from './flow'
import { cardFields } from './stored-card'

const disabled = () =>
  translatableContent({ text: 'O comando **/task** está desativado para a sua conta. Fale com o administrador.' })

/** Prepares a task. Resolves to the fields of the message about it, with `beginReview` if there is a task to review. */
const prepare = async (
  thread: Thread,
  intent: string,
): Promise<{ fields: Partial<ChatMessage>; beginReview?: (mid: string) => void }> => {
  if (state.userFeatures.task === false) return { fields: disabled() }
  const { feature, connected: isConnected, firstConnected, apps } = await callService(taskStatus, {})
  if (!feature) return { fields: disabled() }
  if (!isConnected) return { fields: cardFields({ step: 'unconnected' }) }
  const connected = (Object.keys(apps) as TaskProvider[]).filter(id => apps[id]!.connected)
  const app = connected.find(id => id === readLocal(LAST_APP_KEY)) ?? firstConnected!
  const [meta, draft] = await Promise.all([callService(taskMeta, { provider: app }), taskGenerateDraft(thread, intent)])
  if (!meta.boards.length) {
    const text = 'A conta {app} conectada não tem nenhum quadro/projeto aberto. Crie um no {app} e tente de novo.'
    return { fields: translatableContent({ text, values: { app: taskAppById(app).name } }) }
  }
  const { title, desc } = draft
  return {
    fields: cardFields({ step: 'review', app, title, desc, fromOrg: meta.source === 'org' }),
    beginReview: mid => void beginFlow({ thread, mid, app, connected, meta, ...draft }),
  }
}

/** Drafts a task from a thread, and shows it there for review, whichever thread is open by then. */
export const handleTaskCommand = async (prompt: Prompt, intent: string): Promise<Outcome> => {
  const { thread } = prompt
  addCommand(prompt)
  const began = Date.now()
  const room = services.coop?.roomOf(thread)
  const hide = showStatus({
    thread,
    view: () => progressLine({ icon: 'loader-circle', text: t('Preparando a task...'), began }),
  })
  const { fields, beginReview } = await prepare(thread, intent).catch(error => ({
    fields: translatableContent({ text: 'Não consegui preparar a task: {erro}', values: { erro: reasonOf(error) } }),
    beginReview: undefined,
  }))
  hide()
  // The thread was deleted, or the person has signed out.
  if (!state.threads.includes(thread)) return { reason: stoppedText() }
  const answer = newAnswer(fields)
  beginReview?.(answer.mid)
  const reply = putMessage(thread, answer, room)
  if (beginReview) announce(t('A task está pronta, e espera pela sua revisão.'))
  else announceOutcome(thread, { reply })
  return { reply }
}
