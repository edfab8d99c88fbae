import './local-server.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { keptFrom, refreshLocalLlmCatalog, saveLocalLlmUrl } from '../models/local-server'
import { onCatalogo } from '../models/providers'
import { localChannel } from '../models/settings'
import { settingsTabs } from './dialog'

declare module '../kernel/state' {
  interface State {
    localServerForm: {
      /** What was typed into the address field and isn't saved; null when the device's address stands there. */
      typed: string | null
      result: { look: '' | 'says-good' | 'says-bad'; icon: string; text: string } | null
    }
  }
}
accountState(() => ({ localServerForm: { typed: null, result: null } }))

const address = () => state.localServerForm.typed ?? state.LOCAL_LLM_URL

const say = (next: typeof state.localServerForm.result) => {
  state.localServerForm.result = next
  redraw()
}

const save = () => {
  saveLocalLlmUrl(address())
  state.localServerForm.typed = null
  say({ look: 'says-good', icon: 'check', text: state.LOCAL_LLM_URL ? t('Salvo.') : t('Endereço limpo.') })
}

const testLocalLlmConnection = async () => {
  const asked = address()
  if (!asked.trim()) return say({ look: 'says-bad', icon: 'x', text: t('Informe o endereço primeiro.') })
  say({ look: '', icon: 'loader-circle', text: t('Testando...') })
  try {
    const models = await refreshLocalLlmCatalog(asked, () => address() === asked)
    if (!models) return
    state.localServerForm.typed = null
    const text = t('Conectado! Modelos: {models}', { models: models.join(', ') || t('nenhum modelo listado') })
    say({ look: 'says-good', icon: 'check', text })
  } catch {
    const text =
      keptFrom(asked)?.message ??
      t('Falhou. Confira o IP, se está na mesma rede e se o Ollama aceita conexões externas.')
    say({ look: 'says-bad', icon: 'x', text })
  }
}

onCatalogo(registry => {
  if (!registry) state.localServerForm.typed = null
})

const testResult = (result: typeof state.localServerForm.result) => html`<p
  id="localLlmTestResult"
  role="status"
  class="row ${result?.look}"
>${result && html`${icon(result.icon, result.icon === 'loader-circle' ? 'ic-spin' : '')}<span>${result.text}</span>`}</p>`

settingsTabs.add({
  name: 'local',
  label: 'Servidor local',
  order: 20,
  icon: 'server',
  onShow() {
    state.localServerForm.result = null
  },
  view: () => html`
    <h3>Canal privado (Qwen Local)</h3>
    <p class="muted settings-note">
      Conecte a um servidor <strong>Ollama</strong> rodando o Qwen na rede da sua empresa. Quando você escolher
      <strong>${localChannel().name}</strong> no seletor de IA, as mensagens vão <strong>direto</strong> para esse servidor — nunca
      passam pela nuvem. Só funciona quando você está na mesma rede que o servidor.
    </p>
    <h3><label for="localLlmUrlInput">Endereço do servidor local</label></h3>
    <p class="muted settings-note">
      <code>http://192.168.1.10:11434</code>
      — o IP do Mac na rede e a porta do Ollama (padrão 11434). Este endereço fica só neste dispositivo.
    </p>
    <form
      class="row local-address"
      @submit=${save}
    >
      <input
        class="field"
        id="localLlmUrlInput"
        inputmode="url"
        spellcheck="false"
        autocomplete="off"
        placeholder="http://localhost:11434"
        .value=${address()}
        @input=${(event: Event) => {
          state.localServerForm.typed = (event.currentTarget as HTMLInputElement).value
          say(null)
        }}
      />
      <button class="btn" type="button" ?disabled=${state.localServerForm.result?.icon === 'loader-circle'} @click=${testLocalLlmConnection}>
        Testar conexão
      </button>
      <button class="btn go">Salvar</button>
    </form>
    ${testResult(state.localServerForm.result)}`,
})
