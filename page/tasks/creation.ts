import { createTask } from '../../common/tasks'
import { fetchRoute, refusalText } from '../account/call-service'
import { announce } from '../kernel/announce'
import { askConfirmation, showAlert } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { type ChatMessage, newAnswer, replaceFields, translatableContent } from '../threads/message'
import { putMessage } from '../threads/put-message'
import { saveThread } from '../threads/store'
import { addLog, isVault } from '../threads/thread'
import { taskAppById } from './apps'
import { currentTask, rememberChoices, type TaskFlow } from './flow'
import { cardFields } from './stored-card'

/** Asks the person before a task leaves a Vault thread, and before it might be created twice. */
const confirmCreation = async (flow: TaskFlow) => {
  const { name: app } = taskAppById(flow.app)
  if (isVault(flow.thread)) {
    const question = t(
      'Enviar esta task para o {app}?\n\nEsta thread é privada (Modo Cofre). O título, a descrição, o responsável e o prazo que estão no formulário saem deste aparelho e vão, pelo servidor do Velmora, para o {app}. O resto da conversa fica aqui.',
      { app },
    )
    if (!(await askConfirmation(question, t('Enviar'), true))) return false
  }
  if (!flow.mayExist) return true
  const question = t(
    'Criar a task outra vez?\n\nA primeira tentativa ficou sem resposta e pode ter criado a task. Confira no {app} antes, para não ficar com duas.',
    { app },
  )
  return askConfirmation(question, t('Criar outra vez'))
}

/** Creates the task. `mayExist`: after this failure, nobody knows if the task was created all the same. */
const create = async ({ app, meta, listId, title, desc, memberId, due }: TaskFlow) => {
  const place = { provider: app, source: meta.source, site: meta.site, listId }
  const task = { ...place, title, desc, memberIds: memberId ? [memberId] : [], ...(due && { due }) }
  const answer = await fetchRoute(createTask, task).catch(() => null)
  const body = await answer?.json().catch(() => null)
  if (answer?.ok && body) return { made: body as { title: string; url: string } }
  const { name: label } = taskAppById(app)
  const unconfirmed = t('O {app} não confirmou a criação. Veja lá se a task já existe antes de tentar de novo.', {
    app: label,
  })
  return { failure: refusalText(body) ?? unconfirmed, mayExist: !answer || answer.ok || answer.status >= 500 }
}

const cardOf = ({ thread, mid }: TaskFlow) => thread.messages.find(message => message.mid === mid)

/** Stores in the card that the task may have been created, in case this window closes before the response. */
const storeAttempt = (flow: TaskFlow, asked: boolean) => {
  const { app, title, desc, meta } = flow
  const card = cardOf(flow)
  if (card?.task?.step !== 'review') return
  Object.assign(card, cardFields({ step: 'review', app, title, desc, fromOrg: meta.source === 'org', asked }))
  void saveThread(flow.thread)
}

/** Replaces the card by another message, which goes to the end of the thread if the card is gone. */
const replaceCard = (flow: TaskFlow, fields: Partial<ChatMessage>) => {
  const { thread, mid } = flow
  const card = cardOf(flow)
  const next = newAnswer(fields)
  if (card) {
    // A task that the person kept out of the thread's room stays out of it.
    const room = services.coop?.isUnshared(thread, card) ? null : undefined
    replaceFields(card, { ...next, mid })
    services.coop?.coopTagOutgoing(thread, card, room)
  }
  putMessage(thread, card ?? next)
}

const end = (flow: TaskFlow) => {
  if (currentTask.flow === flow) currentTask.flow = null
}

export const taskCreateNow = async (flow: TaskFlow) => {
  const { thread, app } = flow
  const showStatusText = (text: string) => {
    flow.statusText = text
    announce(text)
    redraw()
  }
  flow.title = flow.title.trim()
  if (!flow.title || !flow.listId) {
    flow.isEditing = true
    return showStatusText(flow.title ? t('Escolha a lista.') : t('Dê um título à task.'))
  }
  if (flow.busy || !(await confirmCreation(flow)) || flow.busy || currentTask.flow !== flow) return
  flow.busy = 'create'
  showStatusText('')
  // The assignee that the card names may still be loading.
  await flow.assigneeSearch
  if (!state.threads.includes(thread)) return
  storeAttempt(flow, true)
  const { made, failure, mayExist } = await create(flow)
  // The thread was deleted, or the person has signed out.
  if (!state.threads.includes(thread)) return
  if (!made) {
    flow.busy = undefined
    flow.mayExist ||= mayExist
    storeAttempt(flow, !!flow.mayExist)
    return showStatusText(failure)
  }
  rememberChoices(flow)
  end(flow)
  const title = made.title || flow.title
  const logText = ['Task criada no {app}: {titulo}', { app: taskAppById(app).name, titulo: title }] as const
  addLog(thread, 'task', ...logText)
  announce(t(...logText))
  replaceCard(flow, cardFields({ step: 'made', app, title, url: made.url }))
}

export const taskCancelCard = (flow: TaskFlow) => {
  end(flow)
  replaceCard(
    flow,
    translatableContent({ text: 'Criação de task cancelada. Quando quiser, é só digitar /task de novo.' }),
  )
}

export const tellExpired = () => showAlert(t('Este formulário expirou. Digite /task de novo para recomeçar.'))
