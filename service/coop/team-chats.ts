import { chatShareStatus, saveWebhook, sendToChat, TEAM_CHATS, type TeamChat } from '../../common/coop'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend } from '../api/route'
import { report } from '../log'
import { openKeyBox } from '../models/keys'
import { type OutsideFetch, readText } from '../models/outside-fetch'

interface Chat {
  name: string
  /** The hosts of its webhooks. Texts are sent nowhere else. */
  hosts: RegExp
  body(title: string, text: string): object
}

const SIGNS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }

const CHATS: Record<TeamChat, Chat> = {
  slack: {
    name: 'Slack',
    hosts: /^hooks\.slack(-gov)?\.com$/,
    body: (_, text) => ({ text: text.replace(/[&<>]/g, sign => SIGNS[sign]) }),
  },
  teams: {
    name: 'Microsoft Teams',
    hosts: /\.(environment\.api\.powerplatform\.com|logic\.azure\.com)$/,
    // Teams accepts plain text too, but doesn't show it.
    body: (title, text) => ({
      type: 'message',
      attachments: [
        {
          contentType: 'application/vnd.microsoft.card.adaptive',
          content: {
            $schema: 'http://adaptivecards.io/schemas/adaptive-card.json',
            type: 'AdaptiveCard',
            version: '1.4',
            body: [
              { type: 'TextBlock', text: title, weight: 'Bolder', wrap: true },
              ...text.split('\n').map(line => ({ type: 'TextBlock', text: line, wrap: true })),
            ],
          },
        },
      ],
    }),
  },
  googlechat: { name: 'Google Chat', hosts: /^chat\.googleapis\.com$/, body: (_, text) => ({ text }) },
}

/** The address of a webhook, as it is stored. Throws if it doesn't belong to this chat. */
const checkWebhook = (webhook: string, { name: app, hosts }: Chat) => {
  const url = URL.canParse(webhook) ? new URL(webhook) : null
  if (url?.protocol === 'https:' && hosts.test(url.hostname) && !url.port && !url.username && !url.password) {
    return url.href
  }
  throw new Refusal(400, 'Este endereço não é um webhook do {app}. Copie o endereço inteiro do canal.', { app })
}

/** Sends invitations to channels of team chats. Webhooks are stored encrypted: whoever knows one can post to its channel. */
export const addTeamChats = async (backend: Backend, outside: OutsideFetch) => {
  const { store, settings } = backend
  const keys = openKeyBox(settings.data, 'webhook-keys')
  await store.makeTables({ webhooks: 'uid text, chat text, sealed text not null, primary key (uid, chat)' })

  addRoute(backend, chatShareStatus, {}, async (_, { uid }) => {
    const { rows } = await store.execute('select chat from webhooks where uid = ?', [uid])
    const connected = new Set(rows.map(({ chat }) => chat))
    return { apps: Object.fromEntries(TEAM_CHATS.map(id => [id, connected.has(id)])) as Record<TeamChat, boolean> }
  })

  addRoute(backend, saveWebhook, {}, async ({ plataforma, webhook }, { uid }) => {
    const sealed = webhook && keys.seal(checkWebhook(webhook, CHATS[plataforma]), `${uid}/${plataforma}`)
    if (sealed) await store.execute('insert or replace into webhooks values (?, ?, ?)', [uid, plataforma, sealed])
    else await store.execute('delete from webhooks where uid = ? and chat = ?', [uid, plataforma])
  })

  addRoute(backend, sendToChat, { once: true }, async ({ plataforma, titulo, texto }, { uid }) => {
    const { name, body } = CHATS[plataforma]
    const sql = 'select sealed from webhooks where uid = ? and chat = ?'
    const [row] = (await store.execute(sql, [uid, plataforma])).rows
    const webhook = row && keys.open(row.sealed, `${uid}/${plataforma}`)
    if (!webhook)
      throw new Refusal(
        409,
        'Nenhum webhook do {app} ainda. Configure o webhook em Configurações → Integrações antes de enviar.',
        { app: name },
      )
    const request = {
      method: 'POST',
      body: JSON.stringify(body(titulo, texto)),
      silenceTimeoutMs: 20_000,
      timeoutMs: 30_000,
    } as const
    const { status, said } = await outside(webhook, request)
      .then(async answer => ({ status: answer.statusCode!, said: await readText(answer, 64 * 1024) }))
      .catch(error => {
        if (!(error instanceof Refusal)) throw error
        return { status: 504, said: error.message }
      })
    if (status >= 200 && status < 300) return
    if (status === 429) {
      throw new Refusal(429, 'O {app} recebeu pedidos demais. Espere um pouco e tente de novo.', { app: name })
    }
    report(`[service] ${name}`, `${status} ${said.slice(0, 100)}`)
    if (status >= 500) {
      throw new Refusal(
        504,
        'Não foi possível falar com o {app} agora. Antes de enviar de novo, veja no canal se o convite chegou.',
        { app: name },
      )
    }
    throw new Refusal(424, 'O {app} recusou o convite. Confira se o webhook do canal ainda existe e salve-o de novo.', {
      app: name,
    })
  })
}
