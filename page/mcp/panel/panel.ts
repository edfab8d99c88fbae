import './panel.css'
import './state'
import { repeat } from 'lit-html/directives/repeat.js'
import type { McpServerSummary } from '../../../common/mcp/summary'
import { openDialog } from '../../kernel/dialog'
import { icon, spinner, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { omittedToolsText } from '../agent/tools'
import { velmoraMcp } from '../servers/bridge'
import { type CatalogueEntry, catalogueView } from '../servers/catalogue'
import { addButtons, addForm, mcpMostrarAddForm } from './add'
import { mcpColarToken, mcpConectar, serverView, showFailure } from './server'

/** The person's server for an entry of the catalogue, even if it was installed in another way. */
const serverFor = ({ url, nome }: CatalogueEntry) =>
  state.mcpServers.find(server => server.url === url || server.nome === nome)

/** Tells the person what to do after installing a server. */
const nextStepText = ({ auth }: CatalogueEntry, { status, precisaAuth }: McpServerSummary) => {
  if (status === 'online') return t('Pronto para usar.')
  if (auth === 'chave') return t('Use "opções → Token" para colar a sua chave.')
  return auth === 'oauth' || precisaAuth ? t('Use "opções → Conectar" para fazer o login no provedor.') : ''
}

const mcpAddCatalogo = async (entry: CatalogueEntry) => {
  const { installing } = state.mcpPanel
  if (installing.has(entry.nome)) return
  installing.add(entry.nome)
  redraw()
  try {
    const server = await velmoraMcp.add(entry.nome, { url: entry.url, descricao: entry.desc })
    coopToast(`${t('"{nome}" instalado.', { nome: entry.nome })} ${nextStepText(entry, server)}`)
  } catch (error) {
    showFailure(error)
  }
  installing.delete(entry.nome)
  redraw()
}

/** The next step for an entry of the catalogue: install it, and then sign in. */
const foot = (entry: CatalogueEntry) => {
  const server = serverFor(entry)
  const busy = state.mcpPanel.installing.has(entry.nome)
  if (!server || busy) {
    return html`<button
      class="btn small quiet"
      aria-label=${`${t('Adicionar')}: ${entry.nome}`}
      ?disabled=${busy}
      @click=${() => mcpAddCatalogo(entry)}
    >${busy ? spinner() : icon('plus')}Adicionar</button>`
  }
  if (!server.precisaAuth) {
    return html`<span class="row has">${icon('check')}na lista</span>`
  }
  return entry.auth === 'chave'
    ? wordButton(t('Colar chave'), () => mcpColarToken(server.nome), 'small')
    : wordButton(t('Conectar'), () => mcpConectar(server.nome), 'small')
}

const servers = () => {
  if (state.mcpServers.length) {
    return html`<ul class="mcp-servers">${repeat(state.mcpServers, ({ nome }) => nome, serverView)}</ul>`
  }
  if (state.mcpPanel.isLoading) {
    return html`<p class="muted">${spinner()} Verificando conexão...</p>`
  }
  return html`<p class="muted">
    Nenhum servidor MCP ainda. Adicione o primeiro: um leitor de arquivos, uma busca na web… Na web valem servidores na nuvem (https://…); os de comando (stdio) são do desktop.
  </p>`
}

const list = () => html`
  <p class="muted">
    Servidores MCP expõem ferramentas que você chama direto do seu dispositivo — os de nuvem (endereço https://…) funcionam na web e no desktop; os de comando (stdio) só no desktop, instalados na sua máquina. Nada passa pelo servidor do Velmora. No chat, você executa uma ferramenta e anexa o resultado à próxima mensagem; no módulo de código (desktop), os servidores ligados vão direto para o agente embutido.
  </p>
  ${catalogueView({ foot, isFolded: state.mcpPanel.isFolded })}
  <h3>Seus servidores</h3>
  ${omittedToolsText() ? html`<p class="muted">${omittedToolsText()}</p>` : nothing}
  ${servers()}`

/** A second click may come while this module is still loading for the first one. */
let isOpen = false

export const mcpAbrirModal = async () => {
  if (isOpen) return
  isOpen = true
  const panel = state.mcpPanel
  panel.isFolded = state.mcpServers.length > 0
  panel.isLoading = true
  state.mcpPanel.adding = null
  openDialog({
    get title() {
      return t('MCP — ferramentas conectadas')
    },
    look: 'wide mcp-panel',
    body: () => (state.mcpPanel.adding ? addForm() : list()),
    footer: () =>
      state.mcpPanel.adding ? addButtons() : wordButton(t('Adicionar servidor'), mcpMostrarAddForm, '', 'plus'),
    onClose: () => {
      isOpen = false
    },
  })
  try {
    await velmoraMcp.list(true)
  } catch (error) {
    showFailure(error)
  }
  panel.isLoading = false
  redraw()
}
