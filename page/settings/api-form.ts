import { live } from 'lit-html/directives/live.js'
import { bound, checkbox, option } from '../kernel/fields'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { newTaskRunner, spinnerIf } from '../kernel/work'
import { LLM_PRESETS } from '../models/presets'
import { type ApiDraft, type ApiOwner, applyPreset, defaultModelOf, listedModels } from './api-draft'
import { closeApi, editorState, saveApi, testApi } from './api-editor'

/** The form that adds or edits an API. */
export const apiForm = (form: ApiDraft, owner: ApiOwner) => {
  const { hasAllFields, canShare, apis } = owner
  const { fields } = form
  const { kind, thinking = 'none' } = fields
  const isBusy = form.test.busy || form.save.busy
  type Name = keyof typeof fields
  const text = (field: Name, placeholder: string, onChange?: () => unknown) =>
    html`<input class="field" placeholder=${placeholder} spellcheck="false" autocomplete="off" ${bound(fields, field, onChange)} />`
  const check = (field: Name, label: string) => checkbox(bound(fields, field), html`<span>${label}</span>`)
  const resetTest = () => {
    form.test = newTaskRunner()
    redraw()
  }
  const models = listedModels(form)
  const title = hasAllFields
    ? form.editedId
      ? t('Editar API')
      : t('Nova API')
    : form.editedId && (fields.label || form.editedId)
  return html`<form class="api-editor" role="listitem" @submit=${() => isBusy || saveApi(form, owner)}>
    ${title ? html`<h4 class="cut">${title}</h4>` : ''}
    ${
      form.editedId
        ? ''
        : html`<label>
            <span>Fornecedor</span>
            <select class="field" ${bound(form, 'preset', () => applyPreset(form, apis()))}>
              ${option(form.preset, '', t('— escolha um fornecedor —'))}
              ${LLM_PRESETS.map(({ id, name }) => option(form.preset, id, t(name)))}
              ${option(form.preset, 'outro', t('Outro (endpoint próprio)'))}
            </select>
          </label>`
    }
    <label>
      <span>${form.hasKey && hasAllFields ? t('Chave da API (deixe em branco para manter a atual)') : t('Chave da API')}</span>
      <input
        class="field"
        type="password"
        autocomplete="new-password"
        spellcheck="false"
        placeholder=${form.hasKey ? t('•••••• (mantida)') : t('cole a chave aqui')}
        ${bound(fields, 'apiKey', resetTest)}
      />
    </label>
    <div class="row api-test">
      <button class="btn" type="button" ?disabled=${isBusy} @click=${() => testApi(form, owner)}>
        ${form.test.busy ? spinnerIf(true) : icon('plug')}Testar chave e buscar modelos
      </button>
      <span role="status" class=${form.test.status?.look}>${form.test.status?.text}</span>
    </div>
    ${
      models.length
        ? html`<label>
            <span>Modelo padrão</span>
            <select class="field" ${bound(fields, 'defaultModel')}>${models.map(one => option(defaultModelOf(form), one))}</select>
          </label>`
        : ''
    }
    ${
      hasAllFields
        ? html`<div class="api-checks">
            ${check('active', t('Ativa'))}
            ${canShare?.() ? check('shared', t('Compartilhar com todas as empresas')) : ''}
          </div>`
        : ''
    }
    <details
      .open=${live(form.advanced)}
      @toggle=${(event: Event) => {
        form.advanced = (event.currentTarget as HTMLDetailsElement).open
      }}
    >
      <summary class="folds">${icon('chevron-right')}Opções avançadas</summary>
      <div class="api-fields">
        <label>
          <span>${hasAllFields ? t('ID (curto, sem espaços — ex.: openai, gemini)') : t('ID')}</span>
          <input
            class="field"
            ?readonly=${!!form.editedId}
            placeholder=${'openai'}
            spellcheck="false"
            autocomplete="off"
            ${bound(fields, 'id')}
          />
        </label>
        <label><span>Nome exibido</span>${text('label', 'OpenAI GPT')}</label>
        <label>
          <span>Tipo</span>
          <select class="field" ${bound(fields, 'kind', resetTest)}>
            ${option(kind, 'chat', t('Chat (texto)'))} ${option(kind, 'image', t('Geração de imagem'))}
            ${hasAllFields || kind === 'code' ? option(kind, 'code', t('Código (módulo CODE)')) : ''}
          </select>
        </label>
        ${
          kind === 'code'
            ? html`<p class="whole faint">O módulo de código precisa de uma API com chamada de ferramentas (tool calling). Endpoints compatíveis com OpenAI que não implementam essa parte falham só na hora de editar arquivos.</p>`
            : ''
        }
        ${
          kind === 'image'
            ? html`<label>
                <span>Protocolo da API de imagem</span>
                <select class="field" ${bound(fields, 'protocol', resetTest)}>
                  ${option(fields.protocol, 'openai-image', hasAllFields ? t('Compatível com OpenAI (/images/generations)') : 'OpenAI (/images/generations)')}
                  ${option(fields.protocol, 'wan-dashscope', hasAllFields ? t('DashScope / Wan (envia e consulta)') : 'DashScope / Wan')}
                </select>
              </label>`
            : hasAllFields
              ? html`<label>
                  <span>Raciocínio (modo Tracker)</span>
                  <select class="field" ${bound(fields, 'thinking')}>
                    ${option(thinking, 'none', t('Nenhum (OpenAI genérica)'))} ${option(thinking, 'deepseek', 'DeepSeek (thinking)')}
                    ${option(thinking, 'qwen', 'Qwen (enable_thinking)')}
                  </select>
                </label>`
              : ''
        }
        <label class="whole">
          <span>Endpoint (URL completa)</span>${text('baseUrl', 'https://api.openai.com/v1/chat/completions', resetTest)}
        </label>
        <label class="whole"><span>Modelos (separados por vírgula)</span>${text('models', 'gpt-6.1-terra, gpt-6-luna')}</label>
        ${
          kind === 'image'
            ? ''
            : html`<div class="whole api-checks">
                  ${hasAllFields ? check('nativeSearch', t('Tem busca web própria (não injetar resultados)')) : ''}
                  ${check(
                    'vision',
                    hasAllFields
                      ? t('Tem vision (aceita imagem como entrada na conversa)')
                      : t('Tem vision (aceita imagem como entrada)'),
                  )}
                </div>
                ${
                  fields.vision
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
      <button class="btn go" ?disabled=${isBusy}>
        ${spinnerIf(form.save.busy)}${hasAllFields ? t('Salvar LLM') : t('Salvar API')}
      </button>
      ${wordButton(t('Cancelar'), () => closeApi(editorState(owner)), 'quiet')}
    </div>
  </form>`
}
