import { live } from 'lit-html/directives/live.js'
import { type ModelProvider, probeApi, saveApi } from '../../common/models'
import { ask, refusalText } from '../account/ask'
import { tell } from '../kernel/dialog'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { invalidateUserFeatures } from '../models/features'
import { LLM_PRESETS } from '../models/presets'
import { onCatalogo } from '../models/providers'
import { catalogoModelIds } from '../models/registry'
import { own, settingsApisListRefresh } from './own-apis'

/** What stands in the open editor. Only the person changes it: news of the registry don't touch it. */
interface Draft {
  /** The id of the API that is being edited; empty for a new one. */
  edits: string
  hasKey: boolean
  /** Key of the chosen preset, or "outro". */
  preset: string
  id: string
  label: string
  kind: 'chat' | 'image'
  protocol: 'openai-image' | 'wan-dashscope'
  baseUrl: string
  /** Separated by commas, as typed. */
  models: string
  defaultModel: string
  vision: boolean
  visionModel: string
  /** Typed now, and never read back from the service. */
  apiKey: string
  /** No fields of the form; they come with a preset or the edited record. */
  thinking?: ModelProvider['thinking']
  nativeSearch?: boolean
  active: boolean
  advanced: boolean
  /** What the last test of the key said. */
  said: { text: string; look: '' | 'says-good' | 'says-bad' | 'says-warn' }
  busy: '' | 'test' | 'save'
}

const silent: Draft['said'] = { text: '', look: '' }

let draft: Draft | null = null

/** The id of the API whose editor is open, empty for a new one; absent when none is. */
export const editedApi = () => draft?.edits

export const settingsApiClose = () => {
  draft = null
  redraw()
}
onCatalogo(registry => {
  if (!registry) draft = null
})

const show = () =>
  redraw(() => {
    const form = document.querySelector('.api-editor')
    form?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
    form?.querySelector<HTMLElement>('select, input')?.focus({ preventScroll: true })
  })

export const settingsApiEdit = (record?: ModelProvider) => {
  draft = {
    edits: record?.id ?? '',
    hasKey: !!record?.hasKey,
    preset: '',
    id: record?.id ?? '',
    label: record?.label ?? '',
    kind: record?.kind === 'image' ? 'image' : 'chat',
    protocol: record?.protocol === 'wan-dashscope' ? 'wan-dashscope' : 'openai-image',
    baseUrl: record?.baseUrl ?? '',
    models: catalogoModelIds(record?.models).join(', '),
    defaultModel: record?.defaultModel ?? '',
    vision: !!record?.vision,
    visionModel: record?.visionModel ?? '',
    apiKey: '',
    thinking: record?.thinking,
    nativeSearch: record?.nativeSearch,
    active: record?.active !== false,
    advanced: !!record,
    said: silent,
    busy: '',
  }
  show()
}

/** Two APIs of one vendor need two ids. The service lengthens one that somebody else has. */
const freeId = (wanted: string) => {
  const ids = [...(state.llmProviders ?? []), ...(own.apis ?? [])].map(one => one.id)
  const taken = (id: string) => ids.some(one => one === id || one.startsWith(`${id}-`))
  let id = wanted
  for (let next = 2; taken(id); next++) id = `${wanted}-${next}`
  return id
}

const applyPreset = (form: Draft, key: string) => {
  const preset = LLM_PRESETS.find(one => one.id === key)
  form.preset = key
  form.advanced = !preset
  if (!preset) return
  Object.assign(form, {
    id: freeId(preset.id),
    label: t(preset.name),
    baseUrl: preset.baseUrl,
    kind: preset.kind ?? 'chat',
    protocol: preset.protocol ?? 'openai-image',
    vision: !!preset.vision,
    visionModel: preset.visionModel ?? '',
    thinking: preset.thinking,
    nativeSearch: preset.nativeSearch,
  })
}

const listed = (form: Draft) => catalogoModelIds(form.models.split(',').map(one => one.trim()))

const standardModel = (form: Draft) => {
  const models = listed(form)
  return models.includes(form.defaultModel) ? form.defaultModel : models[0]
}

/** What says who is asked: the test and the save must mean the same API. */
const address = (form: Draft) => ({
  id: form.id.trim().toLowerCase(),
  kind: form.kind,
  baseUrl: form.baseUrl.trim(),
  apiKey: form.apiKey.trim(),
})

const test = async (form: Draft) => {
  if (!form.baseUrl.trim()) {
    form.said = {
      text: t('Escolha um fornecedor primeiro (ou preencha o endpoint em Opções avançadas).'),
      look: 'says-bad',
    }
    return redraw()
  }
  const asked = address(form)
  form.said = silent
  form.busy = 'test'
  redraw()
  let said: Draft['said']
  let found: string[] = []
  try {
    const answer = await ask(probeApi, {
      ...asked,
      protocol: form.kind === 'image' ? form.protocol : 'openai-chat',
    })
    found = (answer.ok && answer.models) || []
    if (!answer.ok) said = { text: refusalText(answer) ?? t('Falhou.'), look: 'says-bad' }
    else if (found.length) {
      said = { text: t('Chave válida — {n} modelo(s) encontrado(s).', { n: found.length }), look: 'says-good' }
    } else said = { text: t(answer.aviso || 'Chave válida.'), look: 'says-warn' }
  } catch (error) {
    said = { text: (error as Error).message, look: 'says-bad' }
  }
  form.busy = ''
  // An answer about another key or address than the ones that stand there now would mislead.
  if (JSON.stringify(asked) === JSON.stringify(address(form))) {
    form.said = said
    if (found.length) form.models = found.join(', ')
    else if (said.look === 'says-warn') form.advanced = true
  }
  redraw()
}

const save = async (form: Draft) => {
  const { featuresEpoch: epoch } = state
  const { apiKey, ...record } = address(form)
  form.busy = 'save'
  redraw()
  try {
    await ask(saveApi, {
      ...record,
      label: form.label.trim(),
      models: listed(form),
      defaultModel: standardModel(form),
      protocol: form.kind === 'image' ? form.protocol : undefined,
      thinking: form.thinking,
      nativeSearch: form.nativeSearch,
      vision: form.vision,
      visionModel: form.visionModel.trim(),
      active: form.active,
      apiKey: apiKey || undefined,
    })
    if (epoch !== state.featuresEpoch) return
    if (draft === form) settingsApiClose()
    await invalidateUserFeatures()
    await settingsApisListRefresh()
    coopToast(t('API salva — ela já está disponível no seletor de IA.'))
  } catch (error) {
    form.busy = ''
    redraw()
    if (epoch === state.featuresEpoch) await tell((error as Error).message)
  }
}

export const apiEditor = () => {
  const form = draft!
  const set =
    <Field extends keyof Draft>(field: Field) =>
    (event: Event) => {
      const input = event.currentTarget as HTMLInputElement
      form[field] = (input.type === 'checkbox' ? input.checked : input.value) as Draft[Field]
      if (['apiKey', 'baseUrl', 'kind', 'protocol'].includes(field)) form.said = silent
      redraw()
    }
  const text = (field: 'id' | 'label' | 'baseUrl' | 'models' | 'visionModel', placeholder: string) =>
    html`<input class="field" .value=${live(form[field])} placeholder=${placeholder} spellcheck="false" autocomplete="off" @input=${set(field)} />`
  const option = (chosen: string, value: string, label: unknown) =>
    html`<option value=${value} .selected=${live(chosen === value)}>${label}</option>`
  const models = listed(form)
  return html`<form
    class="api-editor"
    role="listitem"
    @submit=${(event: Event) => {
      event.preventDefault()
      if (!form.busy) void save(form)
    }}
  >
    ${
      form.edits
        ? html`<h4 class="cut">${form.label || form.edits}</h4>`
        : html`<label>
            <span>Fornecedor</span>
            <select
              class="field"
              @change=${(event: Event) => {
                applyPreset(form, (event.currentTarget as HTMLSelectElement).value)
                form.said = silent
                redraw()
              }}
            >
              ${option(form.preset, '', html`— escolha um fornecedor —`)}
              ${LLM_PRESETS.map(one => option(form.preset, one.id, t(one.name)))}
              ${option(form.preset, 'outro', html`Outro (endpoint próprio)`)}
            </select>
          </label>`
    }
    <label>
      <span>Chave da API</span>
      <input
        class="field"
        type="password"
        autocomplete="new-password"
        spellcheck="false"
        .value=${live(form.apiKey)}
        placeholder=${form.hasKey ? t('•••••• (mantida)') : t('cole a chave aqui')}
        @input=${set('apiKey')}
      />
    </label>
    <div class="row api-test">
      <button class="btn" type="button" ?disabled=${!!form.busy} @click=${() => test(form)}>
        ${form.busy === 'test' ? icon('loader-circle', 'ic-spin') : icon('plug')}<span>Testar chave e buscar modelos</span>
      </button>
      <span role="status" class=${form.said.look}>${form.busy === 'test' ? html`Testando...` : form.said.text}</span>
    </div>
    ${
      models.length
        ? html`<label>
            <span>Modelo padrão</span>
            <select class="field" @change=${set('defaultModel')}>
              ${models.map(one => option(standardModel(form), one, one))}
            </select>
          </label>`
        : ''
    }
    <details
      .open=${live(form.advanced)}
      @toggle=${(event: Event) => {
        form.advanced = (event.currentTarget as HTMLDetailsElement).open
      }}
    >
      <summary>Opções avançadas</summary>
      <div class="api-fields">
        <label>
          <span>ID</span>
          <input
            class="field"
            .value=${live(form.id)}
            ?readonly=${!!form.edits}
            placeholder=${'openai'}
            spellcheck="false"
            autocomplete="off"
            @input=${set('id')}
          />
        </label>
        <label><span>Nome exibido</span>${text('label', 'OpenAI GPT')}</label>
        <label>
          <span>Tipo</span>
          <select class="field" @change=${set('kind')}>
            ${option(form.kind, 'chat', html`Chat (texto)`)} ${option(form.kind, 'image', html`Geração de imagem`)}
          </select>
        </label>
        ${
          form.kind === 'image'
            ? html`<label>
                <span>Protocolo da API de imagem</span>
                <select class="field" @change=${set('protocol')}>
                  ${option(form.protocol, 'openai-image', 'OpenAI (/images/generations)')}
                  ${option(form.protocol, 'wan-dashscope', 'DashScope / Wan')}
                </select>
              </label>`
            : ''
        }
        <label class="whole">
          <span>Endpoint (URL completa)</span>${text('baseUrl', 'https://api.openai.com/v1/chat/completions')}
        </label>
        <label class="whole"><span>Modelos (separados por vírgula)</span>${text('models', 'gpt-6.1-terra, gpt-6-luna')}</label>
        <label class="whole check">
          <input type="checkbox" .checked=${live(form.vision)} @change=${set('vision')} />
          <span>Tem vision (aceita imagem como entrada)</span>
        </label>
        ${
          form.vision
            ? html`<label class="whole">
                <span>Modelo de vision (opcional — vazio usa o modelo principal)</span>
                ${text('visionModel', 'qwen3.7-plus, deepseek-flash')}
              </label>`
            : ''
        }
      </div>
    </details>
    <div class="row">
      <button class="btn go" ?disabled=${!!form.busy}>
        ${form.busy === 'save' ? icon('loader-circle', 'ic-spin') : ''}<span>Salvar API</span>
      </button>
      <button class="btn quiet" type="button" @click=${settingsApiClose}>Cancelar</button>
    </div>
  </form>`
}
