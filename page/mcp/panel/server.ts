import type { McpServerSummary } from '../../../common/mcp/summary'
import { edition } from '../../account/settings'
import { askConfirmation, vxPrompt } from '../../kernel/dialog'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { velmoraMcp } from '../servers/bridge'
import { MCP_CATALOGO } from '../servers/catalogue'
import { translateShellError } from '../servers/shell-errors'
import { toolView } from './run'

export const showFailure = (error: unknown) => coopToast(`MCP: ${(error as Error).message}`)

/** Changes a server. After a failure, the redraw puts the switch back to the real state. */
const change = async (work: () => Promise<unknown>, successText?: string) => {
  try {
    await work()
    if (successText) coopToast(successText)
  } catch (error) {
    showFailure(error)
  }
  redraw()
}

const mcpRemover = async (nome: string) => {
  const question = t('Remover o servidor MCP "{nome}"?\n\nAs tools dele deixam de existir nos dois módulos.', { nome })
  if (await askConfirmation(question, t('Remover'), true)) {
    await change(() => velmoraMcp.remove(nome), t('Servidor MCP removido.'))
  }
}

/** Opens the sign-in without awaiting anything first, or browsers would block the window as a pop-up. */
export const mcpConectar = (nome: string) => void change(async () => velmoraMcp.oauth?.(nome))

export const mcpColarToken = async (nome: string) => {
  const token = await vxPrompt(t('Cole o Bearer token do servidor "{nome}":', { nome }))
  if (!token?.trim()) return
  await change(() => velmoraMcp.setToken(nome, token.trim()), t('Token guardado neste aparelho.'))
}

/** Some services only let registered programs sign in. People then have to paste a key of their own. */
const signInButtons = ({ nome, url }: McpServerSummary) => {
  const takesKeysOnly = MCP_CATALOGO.some(entry => entry.auth === 'chave' && entry.url === url)
  return html`
    ${
      takesKeysOnly
        ? html`<p class="muted">O login deste serviço só aceita programas registrados: cole uma chave sua</p>`
        : wordButton(t('Conectar'), () => mcpConectar(nome), 'small go', 'log-in', {
            title: t('Fazer login no provedor (OAuth)'),
          })
    }
    ${wordButton(t('Token'), () => mcpColarToken(nome), `small ${takesKeysOnly ? 'go' : ''}`, 'key-round', { title: t('Colar um Bearer token') })}`
}

const STATUS: Record<string, string> = { conectando: 'conectando…', parado: 'desligado' }

const options = (server: McpServerSummary) => {
  const { nome, org, status, tools, precisaAuth } = server
  const shownTools = status === 'online' ? tools : []
  if (org && !shownTools.length && !precisaAuth) return nothing
  const onToggle = (event: Event) => {
    const { open } = event.currentTarget as HTMLDetailsElement
    if (open) state.mcpPanel.openServers.add(nome)
    else state.mcpPanel.openServers.delete(nome)
    redraw()
  }
  return html`<details ?open=${precisaAuth || state.mcpPanel.openServers.has(nome)} @toggle=${onToggle}>
    <summary class="soft folds">${icon('chevron-right')}<span>opções</span>${shownTools.length ? ` · ${t('{n} tools', { n: shownTools.length })}` : nothing}</summary>
    <div class="row">
      ${precisaAuth ? signInButtons(server) : nothing}
      ${org ? nothing : wordButton(t('Remover'), () => mcpRemover(nome), 'small quiet remove', 'trash-2', { title: t('Remover') })}
    </div>
    ${shownTools.length && state.mcpPanel.openServers.has(nome) ? html`<ul>${shownTools.map(tool => toolView(nome, tool))}</ul>` : nothing}
  </details>`
}

export const serverView = (server: McpServerSummary) => {
  const { nome, org, nuvem, enabled, status, erro, command, args, url } = server
  // On the desktop, people can also switch off the organisation's servers.
  const isFixed = org && !edition.isDesktop
  const switchTitle = isFixed
    ? t('Vem da sua organização: não pode ser desligado aqui')
    : enabled
      ? t('Clique para desligar')
      : t('Clique para ligar')
  return html`<li class="mcp-server ${enabled ? 'active' : ''}" data-id=${nome}>
    <button
      class="switch"
      role="switch"
      aria-checked=${enabled}
      aria-label=${nome}
      title=${switchTitle}
      ?disabled=${isFixed}
      @click=${() => change(() => velmoraMcp.toggle(nome, !enabled))}
    ></button>
    <div class="grow">
      <div class="row">
        <strong class="cut" title=${nome}>${nome}</strong>
        ${org ? html`<span class="chip">org</span>` : nothing}
        ${nuvem ? html`<span class="chip">nuvem</span>` : nothing}
        <span class="status ${status}">${t(STATUS[status] ?? status)}</span>
      </div>
      <code class="cut">${command ? [command, ...args].join(' ') : url}</code>
      ${erro && status !== 'online' ? html`<p class=${status === 'conectando' ? 'muted' : 'says-bad'}>${translateShellError(erro)}</p>` : nothing}
      ${options(server)}
    </div>
  </li>`
}
