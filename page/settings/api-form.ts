import { live } from 'lit-html/directives/live.js'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { LLM_PRESETS } from '../models/presets'
import { type ApiDraft, type ApiOwner, applyPreset, listedModels, silent, standardModel } from './api-draft'

interface Acts {
  test: () => unknown
  save: () => unknown
  close: () => void
}

/** The form for one API, as its owner's needs are. */
export const apiForm = (form: ApiDraft, { apis, every, shares }: ApiOwner, { test, save, close }: Acts) => {
  const set =
    <Field extends keyof ApiDraft>(field: Field) =>
    (event: Event) => {
      const input = event.currentTarget as HTMLInputElement
      form[field] = (input.type === 'checkbox' ? input.checked : input.value) as ApiDraft[Field]
      if (['apiKey', 'baseUrl', 'kind', 'protocol'].includes(field)) form.said = silent
      redraw()
    }
  const text = (field: 'id' | 'label' | 'baseUrl' | 'models' | 'visionModel', placeholder: string) =>
    html`<input class="field" .value=${live(form[field])} placeholder=${placeholder} spellcheck="false" autocomplete="off" @input=${set(field)} />`
  const check = (field: 'active' | 'shared' | 'nativeSearch' | 'vision', label: unknown) =>
    html`<label class="row check"><input type="checkbox" .checked=${live(form[field])} @change=${set(field)} />${label}</label>`
  const option = (chosen: string, value: string, label: unknown) =>
    html`<option value=${value} .selected=${live(chosen === value)}>${label}</option>`
  const models = listedModels(form)
  const title = every ? (form.edits ? t('Editar API') : t('Nova API')) : form.edits && (form.label || form.edits)
  return html`<form
    class="api-editor"
    role="listitem"
    @submit=${() => form.busy || save()}
  >
    ${title ? html`<h4 class="cut">${title}</h4>` : ''}
    ${
      form.edits
        ? ''
        : html`<label>
            <span>Fornecedor</span>
            <select
              class="field"
              @change=${(event: Event) => {
                applyPreset(form, (event.currentTarget as HTMLSelectElement).value, apis())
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
      ${
        form.hasKey && every
          ? html`<span>Chave da API (deixe em branco para manter a atual)</span>`
          : html`<span>Chave da API</span>`
      }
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
      <button class="btn" type="button" ?disabled=${!!form.busy} @click=${test}>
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
    ${
      every
        ? html`<div class="api-checks">
            ${check('active', html`<span>Ativa</span>`)}
            ${shares?.() ? check('shared', html`<span>Compartilhar com todas as empresas</span>`) : ''}
          </div>`
        : ''
    }
    <details
      .open=${live(form.advanced)}
      @toggle=${(event: Event) => {
        form.advanced = (event.currentTarget as HTMLDetailsElement).open
      }}
    >
      <summary class="folds">${icon('chevron-right')}<span>Opções avançadas</span></summary>
      <div class="api-fields">
        <label>
          ${every ? html`<span>ID (curto, sem espaços — ex.: openai, gemini)</span>` : html`<span>ID</span>`}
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
            ${every || form.kind === 'code' ? option(form.kind, 'code', html`Código (módulo CODE)`) : ''}
          </select>
        </label>
        ${
          form.kind === 'code'
            ? html`<p class="whole faint">O módulo de código precisa de uma API com chamada de ferramentas (tool calling). Endpoints compatíveis com OpenAI que não implementam essa parte falham só na hora de editar arquivos.</p>`
            : ''
        }
        ${
          form.kind === 'image'
            ? html`<label>
                <span>Protocolo da API de imagem</span>
                <select class="field" @change=${set('protocol')}>
                  ${option(form.protocol, 'openai-image', every ? html`Compatível com OpenAI (/images/generations)` : 'OpenAI (/images/generations)')}
                  ${option(form.protocol, 'wan-dashscope', every ? html`DashScope / Wan (envia e consulta)` : 'DashScope / Wan')}
                </select>
              </label>`
            : every
              ? html`<label>
                  <span>Raciocínio (modo Tracker)</span>
                  <select class="field" @change=${set('thinking')}>
                    ${option(form.thinking ?? 'none', 'none', html`Nenhum (OpenAI genérica)`)}
                    ${option(form.thinking ?? 'none', 'deepseek', 'DeepSeek (thinking)')}
                    ${option(form.thinking ?? 'none', 'qwen', 'Qwen (enable_thinking)')}
                  </select>
                </label>`
              : ''
        }
        <label class="whole">
          <span>Endpoint (URL completa)</span>${text('baseUrl', 'https://api.openai.com/v1/chat/completions')}
        </label>
        <label class="whole"><span>Modelos (separados por vírgula)</span>${text('models', 'gpt-6.1-terra, gpt-6-luna')}</label>
        ${
          form.kind === 'image'
            ? ''
            : html`<div class="whole api-checks">
                  ${every ? check('nativeSearch', html`<span>Tem busca web própria (não injetar resultados)</span>`) : ''}
                  ${check(
                    'vision',
                    every
                      ? html`<span>Tem vision (aceita imagem como entrada na conversa)</span>`
                      : html`<span>Tem vision (aceita imagem como entrada)</span>`,
                  )}
                </div>
                ${
                  form.vision
                    ? html`<label class="whole">
                        <span>Modelo de vision (opcional — vazio usa o modelo principal)</span>
                        ${text('visionModel', 'qwen3.7-plus, deepseek-flash')}
                      </label>`
                    : ''
                }`
        }
      </div>
    </details>
    <div class="row">
      <button class="btn go" ?disabled=${!!form.busy}>
        ${form.busy === 'save' ? icon('loader-circle', 'ic-spin') : ''}${every ? html`<span>Salvar LLM</span>` : html`<span>Salvar API</span>`}
      </button>
      <button class="btn quiet" type="button" @click=${close}>Cancelar</button>
    </div>
  </form>`
}
