import { choiceBar } from '../../kernel/choices'
import { openDialog } from '../../kernel/dialog'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { hsPluginAlternar, hsPluginConfig, hsPluginsEstado } from './settings'

/** Opens the panel of this computer's MCP servers, whose tools the agents use too. */
const codeAbrirPlugins = async () => (await import('../../mcp/panel/panel')).mcpAbrirModal()

export const pluginsButton = () =>
  html`<button class="icon" id="codePluginsBtn" title="Plugins" aria-label="Plugins" @click=${codeAbrirPlugins}>
    ${icon('plug')}
  </button>`

/** The tab of the plugins dialog that was last selected. */
const moduleState = ownState('hsPlugins', () => ({ hsPluginsAba: 'config' as 'config' | 'list' }))

const LIMITS = [
  {
    name: 'shellTimeout',
    nome: 'Shell',
    desc: 'Limita todo comando que o agente roda.',
    label: 'Timeout (s)',
    min: 5,
    max: 600,
  },
  {
    name: 'maxIter',
    nome: 'Agent loop',
    desc: 'Como o agente despacha tool calls.',
    label: 'Teto de iterações',
    min: 1,
    max: 80,
  },
  {
    name: 'maxResults',
    nome: 'Web search',
    desc: 'Busca na web pelos provedores da plataforma.',
    label: 'Máx. resultados',
    min: 1,
    max: 15,
  },
] as const

/** The engine's own plugins: groups of tools, and the loop that lets the model go on after it has called some. */
const OWN_PLUGINS = {
  'file-tools': 'Arquivos: ler, escrever, editar, listar, buscar.',
  shell: 'Comandos de shell com timeout.',
  'agent-loop': 'Loop de tool calls do agente.',
  'web-search': 'Busca na web.',
  'user-questions': 'Perguntas à pessoa.',
}

const limitCard = ({ name, nome, desc, label, min, max }: (typeof LIMITS)[number]) => html`<li class="agent-card">
  <strong>${nome}</strong>
  <span class="muted">${t(desc)}</span>
  <label class="row">
    <span class="grow">${t(label)}</span>
    <input
      class="field"
      type="number"
      min=${min}
      max=${max}
      .value=${`${hsPluginsEstado().config[name]}`}
      @change=${({ target }: Event) => {
        const field = target as HTMLInputElement
        void hsPluginConfig(name, field.value)
        // Shows the stored value again, since an invalid one isn't accepted.
        field.value = `${hsPluginsEstado().config[name]}`
      }}
    />
  </label>
</li>`

const pluginCard = ([id, desc]: [string, string]) => {
  const isOn = !hsPluginsEstado().desligados.includes(id)
  return html`<li class="agent-card ${isOn ? '' : 'off'}">
    <span class="row"><strong>${id}</strong><span class="chip ${isOn ? 'accent' : ''}">${isOn ? t('Enabled') : t('Disabled')}</span></span>
    <span class="muted">${t(desc)}</span>
    <button class="btn small" aria-label="${isOn ? t('Desligar') : t('Ligar')}: ${id}" @click=${() => hsPluginAlternar(id)}>
      ${icon(isOn ? 'toggle-right' : 'toggle-left')}<span>${isOn ? t('Desligar') : t('Ligar')}</span>
    </button>
  </li>`
}

export const hsAbrirPlugins = () => {
  const openServers = () => {
    close()
    void codeAbrirPlugins()
  }
  const hsPluginsTrocarAba = (aba: typeof moduleState.hsPluginsAba) => {
    moduleState.hsPluginsAba = aba
    redraw()
  }
  const close = openDialog({
    get title() {
      return t('Plugins')
    },
    look: 'agent-dialog',
    body: () => html`
      <p class="muted">Configure e inspecione os plugins desta implantação.</p>
      ${choiceBar({ config: t('Plugin configuration'), list: t('Plugin list') }, moduleState.hsPluginsAba, hsPluginsTrocarAba)}
      ${
        moduleState.hsPluginsAba === 'config'
          ? html`<ul>${LIMITS.map(limitCard)}</ul>`
          : html`<h3 class="fine">PLUGIN LIST</h3>
              <ul>${Object.entries(OWN_PLUGINS).map(pluginCard)}</ul>
              <h3 class="fine">MCP (plugins conectados)</h3>
              <p class="muted">Os servidores MCP instalados no Velmora entram no harness automaticamente. Gerencie no painel MCP.</p>
              ${wordButton(t('Abrir painel MCP'), openServers, 'small', 'plug')}`
      }`,
  })
}
