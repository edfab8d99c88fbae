import { icon } from '../kernel/icon'
import { html } from '../kernel/markup'
import { codePlaces } from './places'

/** The tool servers of this computer, which the agents use too. */
export const codeAbrirPlugins = async () => (await import('../mcp/panel/panel')).mcpAbrirModal()

codePlaces.tools.add({
  name: 'plugins',
  order: 20,
  view: () => html`<button class="icon" id="codePluginsBtn" title="Plugins" aria-label="Plugins" @click=${codeAbrirPlugins}>
    ${icon('plug')}
  </button>`,
})
