import './local-server.css'
import { fieldValue } from '../kernel/fields'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { newTaskRunner, spinnerIf, type TaskRunner } from '../kernel/work'
import { blockedServerError, refreshLocalLlmCatalog, saveLocalLlmUrl } from '../models/local-server'
import { localChannel } from '../models/settings'
import { settingsTabs } from './dialog'

const form = ownState('localServer', () => ({
  /** The unsaved text in the address field; null while that shows the saved address. */
  typed: null as string | null,
  work: newTaskRunner(),
}))

const address = () => form.typed ?? state.LOCAL_LLM_URL

/** Begins anew after an edit, so that the result of a test that is still running doesn't show. */
const resetWork = () => {
  form.work = newTaskRunner()
  redraw()
  return form.work
}

const save = () =>
  resetWork().run(async () => {
    saveLocalLlmUrl(address())
    form.typed = null
    return { look: 'says-good', text: state.LOCAL_LLM_URL ? t('Salvo.') : t('Endereço limpo.') }
  })

const testLocalLlmConnection = () =>
  form.work.run(async () => {
    const testedAddress = address()
    if (!testedAddress.trim()) throw new Error(t('Informe o endereço primeiro.'))
    const models = await refreshLocalLlmCatalog(testedAddress, () => address() === testedAddress).catch(() => {
      const reason = t('Falhou. Confira o IP, se está na mesma rede e se o Ollama aceita conexões externas.')
      throw blockedServerError(testedAddress) ?? new Error(reason)
    })
    if (!models) return undefined
    form.typed = null
    const text = t('Conectado! Modelos: {models}', { models: models.join(', ') || t('nenhum modelo listado') })
    return { look: 'says-good', text }
  }, t('Testando...'))

const ICONS = { 'says-good': 'check', 'says-bad': 'x', 'says-warn': 'circle-alert' } as const

const testResult = ({
  busy,
  status,
}: TaskRunner) => html`<p id="localLlmTestResult" role="status" class="row ${status?.look}">
  ${spinnerIf(busy)} ${status?.look && icon(ICONS[status.look])}${status?.text}
</p>`

settingsTabs.add({
  name: 'local',
  label: 'Servidor local',
  order: 20,
  icon: 'server',
  onShow: () => form.work.forget(),
  view: () => html`
    <h3>Canal privado (Qwen Local)</h3>
    <p>
      Conecte a um servidor <strong>Ollama</strong> rodando o Qwen na rede da sua empresa. Quando você escolher
      <strong>${localChannel().name}</strong> no seletor de IA, as mensagens vão <strong>direto</strong> para esse servidor — nunca
      passam pela nuvem. Só funciona quando você está na mesma rede que o servidor.
    </p>
    <h3><label for="localLlmUrlInput">Endereço do servidor local</label></h3>
    <p>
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
          form.typed = fieldValue(event)
          resetWork()
        }}
      />
      ${wordButton(t('Testar conexão'), testLocalLlmConnection, '', '', { disabled: form.work.busy })}
      <button class="btn go">Salvar</button>
    </form>
    ${testResult(form.work)}`,
})
