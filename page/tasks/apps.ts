import './connections.css'
import type { TaskProvider } from '../../common/tasks'
import { formValues } from '../kernel/fields'
import { type IconName, icon } from '../kernel/icon'
import { t, translatedError } from '../kernel/language'
import { html } from '../kernel/markup'

/** A field of the form that connects an account. */
interface Field {
  /** Its name in `TASK_CREDENTIALS`. */
  k: string
  label: string
  type: 'text' | 'password'
  /** Shown in the empty field. */
  ph: string
}

/** A project tool as people see it. */
export interface TaskApp {
  id: TaskProvider
  name: string
  icon: IconName
  color: string
  fields: Field[]
  /** Explains where to find the credentials. */
  help: () => unknown
}

const secret = (label: string, ph: string): Field => ({ k: 'token', label, type: 'password', ph })
const siteLink = (address: string, words = address) =>
  html`<a href=${`https://${address}`} target="_blank" rel="noopener noreferrer">${words}</a>`

export const TASK_APPS: TaskApp[] = [
  {
    id: 'trello',
    name: 'Trello',
    icon: 'square-kanban',
    color: '#0079bf',
    fields: [
      { k: 'apiKey', label: 'API key do Trello', type: 'text', ph: 'Cole aqui a sua API key' },
      secret('Token', 'Cole aqui o token gerado'),
    ],
    help: () => html`${siteLink('trello.com/power-ups/admin')}
      Crie um Power-Up com qualquer nome, abra a aba da API key e copie a chave. Depois siga o link Token ao lado dela e autorize: o código longo no fim é o token. O campo Secret não é o token.`,
  },
  {
    id: 'clickup',
    name: 'ClickUp',
    icon: 'list-checks',
    color: '#7b68ee',
    fields: [secret('Token pessoal (pk_...)', 'pk_...')],
    help: () => html`${siteLink('app.clickup.com/settings/apps')}
      Clique no seu avatar, depois em Settings → Apps → API Token → Generate. O token começa com pk_.`,
  },
  {
    id: 'asana',
    name: 'Asana',
    icon: 'loader-circle',
    color: '#f06a6a',
    fields: [secret('Personal Access Token', 'Cole o token do Asana')],
    help: () => html`${siteLink('app.asana.com/0/my-apps')}
      Clique em Create new token, dê um nome e copie o código.`,
  },
  {
    id: 'jira',
    name: 'Jira',
    icon: 'square-kanban',
    color: '#2684ff',
    fields: [
      { k: 'domain', label: 'Domínio do Jira', type: 'text', ph: 'acme.atlassian.net' },
      { k: 'email', label: 'E-mail da conta Atlassian', type: 'text', ph: 'voce@empresa.com' },
      secret('API token', 'Cole o API token'),
    ],
    help: () => html`${siteLink('id.atlassian.com/manage-profile/security/api-tokens', 'id.atlassian.com')}
      Clique em Create API token (sem escopos) e copie o código. Use o mesmo e-mail com que você entra no Jira.`,
  },
  {
    id: 'monday',
    name: 'Monday',
    icon: 'columns-2',
    color: '#ff3d57',
    fields: [secret('Token de acesso pessoal', 'Cole o token do Monday')],
    help: () =>
      html`Clique no seu avatar, depois em Developers → My access tokens → Show ou Generate. O responsável e o prazo vão para as colunas Pessoas e Data, quando o quadro tem essas colunas. A descrição vira o primeiro comentário do item.`,
  },
  {
    id: 'notion',
    name: 'Notion',
    icon: 'book',
    color: '#787774',
    fields: [secret('Internal Integration Secret', 'secret_... / ntn_...')],
    help: () => html`${siteLink('app.notion.com/developers/connections')}
      Crie uma integração e copie o Secret dela. Depois, em cada base de dados que quiser usar, abra o menu de três pontos → Connections e adicione a integração. Só essas bases aparecem como quadros.`,
  },
  {
    id: 'todoist',
    name: 'Todoist',
    icon: 'circle-check',
    color: '#e44332',
    fields: [secret('API token', 'Cole o token do Todoist')],
    help: () =>
      html`${siteLink('app.todoist.com/app/settings/integrations/developer', 'app.todoist.com/app/settings')}
      Em Configurações → Integrações → Desenvolvedor, copie o API token. Só projetos compartilhados têm responsáveis, então as tasks são criadas sem responsável.`,
  },
  {
    id: 'linear',
    name: 'Linear',
    icon: 'zap',
    color: '#5e6ad2',
    fields: [secret('Personal API key', 'lin_api_...')],
    help: () => html`${siteLink('linear.app/settings/account/security')}
      Em Personal API keys, clique em Create key. Os quadros são os times do Linear, e as listas são os estados (Backlog, Todo e outros).`,
  },
  {
    id: 'wrike',
    name: 'Wrike',
    icon: 'folder-tree',
    color: '#08cf65',
    fields: [secret('Permanent access token', 'Cole o token do Wrike')],
    help: () => html`${siteLink('www.wrike.com/appconsole.htm?#/api', 'www.wrike.com/appconsole.htm')}
      Em Apps & Integrations → API, crie um app e gere um Permanent access token.`,
  },
]

/** How a tool looks. One that this version doesn't know comes from a newer version, and gets a neutral look. */
export const taskAppById = (id: string): Pick<TaskApp, 'name' | 'icon' | 'color'> =>
  TASK_APPS.find(app => app.id === id) ?? { name: 'app', icon: 'network', color: '#7c6ff7' }

/** Adds an @ to a user name. E-mail addresses and full names stay as they are. */
export const accountName = (name: string) => (/^\S+$/.test(name) && !name.includes('@') ? `@${name}` : name)

export const appIcon = ({ icon: name, color }: Pick<TaskApp, 'icon' | 'color'>) =>
  html`<i class="task-app-icon" style="color: ${color}">${icon(name)}</i>`

/** One button for each tool. */
export const taskAppButtons = (activeId: string, pick: (app: TaskApp) => void) =>
  html`<div class="wraps task-apps-row" role="group" aria-label=${t('Apps de projetos')}>
    ${TASK_APPS.map(
      app => html`<button
        class="btn small ${app.id === activeId ? 'active' : ''}"
        aria-pressed=${app.id === activeId}
        @click=${() => pick(app)}
      >${appIcon(app)}${app.name}</button>`,
    )}
  </div>`

export const credentialFields = ({ fields }: TaskApp) =>
  fields.map(
    ({ k, label, type, ph }) => html`<label><span>${t(label)}</span>
      <input
        class="field"
        id="appfield_${k}"
        name=${k}
        type=${type}
        placeholder=${t(ph)}
        autocomplete=${type === 'password' ? 'new-password' : 'off'}
        spellcheck="false"
      />
    </label>`,
  )

/** Reads the credentials from the form. Throws if a field is empty. */
export const typedCredentials = (event: Event, { id: provider }: TaskApp) => {
  const typed = formValues(event)
  if (!Object.values(typed).every(Boolean)) throw translatedError('Preencha todos os campos.')
  return { provider, ...typed }
}
