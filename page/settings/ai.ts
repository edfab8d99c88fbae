import { BACKEND_URL } from '../account/settings'
import { html, redraw } from '../kernel/markup'
import { apiDirectory } from '../models/directory'
import { loadUserFeatures } from '../models/features'
import { ownApis } from './apis'
import { settingsTabs } from './dialog'
import { modeRows } from './modes'
import { settingsApisListRefresh } from './own-apis'

/** The account's features were asked for and didn't come. */
let unreachable = false

settingsTabs.add({
  name: 'ia',
  label: 'IA',
  order: 10,
  icon: 'sparkles',
  // Without a backend there is only the local server.
  when: () => !!BACKEND_URL,
  async onShow() {
    void settingsApisListRefresh()
    unreachable = false
    unreachable = !(await loadUserFeatures())
    redraw()
  },
  view: () => html`
    <h3>IA por modo</h3>
    <p class="muted settings-note">
      Escolha qual IA roda cada tipo de tarefa. Se ficar no padrão, vale o que a sua equipe definiu (ou a primeira API ativa).
    </p>
    ${modeRows(unreachable)}
    <h3>Minhas APIs</h3>
    <p class="muted settings-note">
      Cadastre as suas próprias chaves de IA (OpenAI, DeepSeek, OpenRouter, Gemini...). A chave fica guardada cifrada no servidor — nunca no navegador — e cada API ativa entra no seletor de IA do chat.
    </p>
    ${ownApis()}
    <details class="settings-fold">
      <summary>Ainda sem chave? Veja onde contratar APIs alternativas</summary>
      ${apiDirectory()}
    </details>`,
})
