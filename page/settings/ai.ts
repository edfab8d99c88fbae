import { edition } from '../account/settings'
import { html } from '../kernel/markup'
import { services } from '../kernel/services'
import { apiDirectory } from '../models/directory'
import { ownApis, settingsApiEdit } from './apis'
import { openSettingsModal, settingsTabs } from './dialog'
import { features, modeRows } from './modes'
import { ownApiSource } from './own-apis'

declare module '../kernel/services' {
  interface Services {
    /** Only with a backend, which stores the person's own APIs. */
    settings?: {
      /** Opens the form that adds an API. */
      addApi(): void
    }
  }
}
if (edition.backend) {
  services.settings = {
    addApi() {
      openSettingsModal('ia')
      settingsApiEdit()
    },
  }
}

settingsTabs.add({
  name: 'ia',
  label: 'IA',
  order: 10,
  icon: 'sparkles',
  // Without a backend there is only the local server.
  when: () => !!edition.backend,
  onShow() {
    void ownApiSource.load()
    void features.load()
  },
  view: () => html`
    <h3>Minhas APIs</h3>
    <p>
      Cadastre as suas próprias chaves de IA (OpenAI, DeepSeek, OpenRouter, Gemini...). A chave fica guardada cifrada no servidor — nunca no navegador — e cada API ativa entra no seletor de IA do chat.
    </p>
    ${ownApis()}
    ${apiDirectory('settings-fold')}
    <h3>IA por modo</h3>
    <p>
      Escolha qual IA roda cada tipo de tarefa. Se ficar no padrão, vale o que a sua equipe definiu (ou a primeira API ativa).
    </p>
    ${modeRows()}`,
})
