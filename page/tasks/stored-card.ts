import '../chat/card.css'
import './card.css'
import type { TaskProvider } from '../../common/tasks'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, markupOf, nothing } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'
import { appIcon, TASK_APPS, taskAppById } from './apps'

/** What a message stores of a task: it is under review, it was created, or no tool is connected yet. */
type TaskCard =
  | {
      step: 'review'
      app: TaskProvider
      title: string
      desc: string
      fromOrg: boolean
      /** Set while it isn't known if the task was created. */
      asked?: boolean
    }
  | { step: 'made'; app: TaskProvider; title: string; url: string }
  | { step: 'unconnected' }

declare module '../threads/message' {
  interface ChatMessage {
    task?: TaskCard
  }
}

const MAX_SHOWN_CHARS = 280

export const reviewHead = ({ app, fromOrg }: { app: TaskProvider; fromOrg: boolean }) => {
  const tool = taskAppById(app)
  return html`<header>
    ${appIcon(tool)}
    <span>
      <strong>${t('Analisei a conversa — task pronta para o {app}', { app: tool.name })}</strong>
      ${fromOrg ? html`via conta da empresa` : html`via sua conta`}
    </span>
  </header>`
}

/** The beginning of a description, without the Markdown for headings and bold text. */
const beginningOf = (desc: string) => {
  const text = desc
    .slice(0, 2 * MAX_SHOWN_CHARS)
    .replace(/^#+ |\*\*/gm, '')
    .replace(/\n\s*\n/g, '\n')
  return text.length > MAX_SHOWN_CHARS ? `${text.slice(0, MAX_SHOWN_CHARS)}…` : text
}

export const taskSummary = ({ title, desc }: { title: string; desc: string }) => html`
  <div class="row chat-card-part task-title">
    ${icon('target')}<span>${title.trim() || t('(sem título — clique em Editar)')}</span>
  </div>
  ${desc ? html`<p class="task-text">${beginningOf(desc)}</p>` : nothing}`

const createdCard = ({ app, title, url }: Extract<TaskCard, { step: 'made' }>) => {
  const tool = taskAppById(app)
  return html`<section class="chat-card task-card">
    <header>${icon('circle-check', 'says-good')}<strong>${t('Task criada no {app}!', { app: tool.name })}</strong></header>
    <div class="chat-card-body"><p>${title}</p></div>
    ${
      /^https?:\/\//i.test(url)
        ? html`<footer>
            <a class="btn small" href=${url} target="_blank" rel="noopener noreferrer">
              ${appIcon(tool)}<span>${t('Abrir no {app}', { app: tool.name })}</span>
            </a>
          </footer>`
        : nothing
    }
  </section>`
}

const unconnectedCard = (act: unknown) => html`<section class="chat-card task-card">
  <header>${icon('plug')}<strong>Nenhum app de projetos conectado ainda.</strong></header>
  <div class="chat-card-body">
    <p>
      Para criar tasks daqui, conecte um dos apps disponíveis (Trello, ClickUp, Asana, Jira, Monday, Notion, Todoist, Linear ou Wrike) em Configurações → Integrações — ou peça ao admin da empresa para conectar a conta da equipe.
    </p>
  </div>
  ${act}
</section>`

/** Reads a card from another person's device. Undefined if it isn't valid. */
export const readCard = (data: unknown): TaskCard | undefined => {
  const { step, app, title, desc, url, fromOrg } = (data ?? {}) as Record<string, unknown>
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
  if (step === 'unconnected') return { step }
  const tool = TASK_APPS.find(({ id }) => id === app)
  if (!tool) return undefined
  const shared = { app: tool.id, title: textOf(title) }
  if (step === 'made') return { step, ...shared, url: textOf(url) }
  return step === 'review' ? { step, ...shared, desc: textOf(desc), fromOrg: fromOrg === true } : undefined
}

/** A card as it is stored, and as it shows if its task isn't under review here. `act` are its buttons, which aren't stored. */
export const storedCard = (card: TaskCard, act: unknown = nothing) => {
  if (card.step === 'made') return createdCard(card)
  if (card.step === 'unconnected') return unconnectedCard(act)
  return html`<section class="chat-card task-card">
    ${reviewHead(card)}
    <div class="chat-card-body">${taskSummary(card)}</div>
    ${act}
  </section>`
}

/** The fields of a card's message. Exports and other versions of the program read its markup. */
export const cardFields = (task: TaskCard): Partial<ChatMessage> => ({
  isHtml: true,
  content: markupOf(storedCard(task)),
  task,
  ...(task.step === 'review' && { taskCard: true }),
})
