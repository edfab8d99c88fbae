import './instructions.css'
import { guard } from 'lit-html/directives/guard.js'
import { live } from 'lit-html/directives/live.js'
import { type OrganisationProfile, TEAM_SIZES } from '../../../common/console/organisations'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { organisations } from '../company/lists'
import { seesPlatform } from '../company/role'
import { consoleError } from '../company/source'
import {
  enterInstructions,
  type InstructionsForm,
  instructions,
  salvarAdminPrompt,
  salvarPerfilEmpresa,
  sugerirInstrucoes,
  touch,
} from './instructions-form'

/** Who uses the platform; no rights come with a team. */
const TIMES_SUGERIDOS = [
  'Design',
  'Marketing',
  'Programação',
  'TI',
  'RH',
  'Comercial',
  'Financeiro',
  'Jurídico',
  'Operações',
  'Diretoria',
]

const LONGEST = 4000

const said = (place: 'profile' | 'text', unsaved?: boolean) => {
  const { [place]: now, busy } = state.instructionsSaid
  const isWorking = busy && now
  return html`<span role="status" class=${now?.look ?? ''}>
    ${isWorking ? icon('loader-circle', 'ic-spin') : ''}
    ${now?.text || (unsaved && !isWorking ? html`<span class="muted">Ainda não salvo.</span>` : '')}
  </span>`
}

const profile = (form: InstructionsForm, nome: string, perfil: OrganisationProfile) => {
  const set = (field: 'site' | 'setor' | 'tamanho') => (event: Event) => {
    Object.assign(perfil, { [field]: (event.currentTarget as HTMLInputElement).value })
    touch(form, 'profile')
  }
  const text = (field: 'site' | 'setor', label: unknown, placeholder: string, longest: number) => html`<label>
    ${label}
    <input class="field" maxlength=${longest} .value=${live(perfil[field])} placeholder=${placeholder} @input=${set(field)} />
  </label>`
  const { busy } = state.instructionsSaid
  return html`<form
    class="console-card system-form"
    @submit=${() => salvarPerfilEmpresa(form, perfil)}
  >
    <h3>Perfil da empresa</h3>
    <p class="muted">Serve para o assistente entender o contexto de vocês — e para você não escrever as instruções do zero.</p>
    <div class="system-fields">
      <label><span>Nome</span><input class="field" readonly .value=${nome} /></label>
      ${text('site', html`<span>Site</span>`, 'www.suaempresa.com.br', 300)}
      ${text('setor', html`<span>Setor (em poucas palavras)</span>`, t('engenharia civil, agência de publicidade, clínica...'), 200)}
      <label>
        <span>Tamanho</span>
        <select class="field" @change=${set('tamanho')}>
          ${TEAM_SIZES.map(
            size =>
              html`<option value=${size} .selected=${live(size === perfil.tamanho)}>${size || t('— escolha —')}</option>`,
          )}
        </select>
      </label>
    </div>
    <fieldset class="teams">
      <legend>Times que vão usar</legend>
      ${TIMES_SUGERIDOS.map(
        team => html`<label class="check">
          <input
            type="checkbox"
            .checked=${live(perfil.times.includes(team))}
            @change=${(event: Event) => {
              const { checked } = event.currentTarget as HTMLInputElement
              perfil.times = TIMES_SUGERIDOS.filter(one => (one === team ? checked : perfil.times.includes(one)))
              touch(form, 'profile')
            }}
          />
          <span>${t(team)}</span>
        </label>`,
      )}
    </fieldset>
    <div class="row">
      <button class="btn" ?disabled=${busy}>Salvar perfil</button>
      <button class="btn" type="button" ?disabled=${busy} @click=${() => sugerirInstrucoes(form, nome, perfil)}>
        ${icon('wand-sparkles')}<span>Gerar rascunho das instruções</span>
      </button>
      <small class="faint">por conta da plataforma · até 5 por dia</small>
      ${said('profile', form.unsaved.profile)}
    </div>
  </form>`
}

/** While a draft is on its way nothing is typed, since it takes the text's place. */
const text = (form: InstructionsForm) => html`<form
  class="console-card system-form"
  @submit=${() => salvarAdminPrompt(form)}
>
  <p class="muted">
    ${
      form.isPlatform
        ? html`Instruções que valem para todas as empresas que não tiverem as suas próprias.`
        : html`Instruções que valem para todo mundo da sua empresa — jargão do setor, o que evitar, normas a citar, ferramentas aprovadas.`
    }
    <span>Elas complementam o comportamento padrão do assistente; não o substituem.</span>
  </p>
  ${
    form.herdado
      ? html`<details class="inherited">
          <summary class="folds">${icon('chevron-right')}<span>Ver o que sua empresa herda da plataforma</span></summary>
          <blockquote>${form.herdado}</blockquote>
          <p class="faint">Escrever algo abaixo substitui este texto herdado.</p>
        </details>`
      : nothing
  }
  <textarea
    class="field"
    id="instructionsText"
    rows="7"
    maxlength=${LONGEST}
    aria-label="Instruções"
    placeholder="Ex.: Somos uma empresa de engenharia civil. Cite a norma ABNT quando fizer sentido. Não sugira ferramentas fora da lista aprovada pelo TI."
    ?readonly=${!!state.instructionsSaid.busy && !!state.instructionsSaid.profile}
    .value=${live(form.texto)}
    @input=${(event: Event) => {
      form.texto = (event.currentTarget as HTMLTextAreaElement).value
      touch(form, 'text')
    }}
  ></textarea>
  <p class="faint row"><small class="grow">Máximo de 4000 caracteres.</small><small>${form.texto.length} / ${LONGEST}</small></p>
  <label class="check">
    <input
      type="checkbox"
      .checked=${live(form.ativo)}
      @change=${(event: Event) => {
        form.ativo = (event.currentTarget as HTMLInputElement).checked
        touch(form, 'text')
      }}
    />
    <span>Enviar estas instruções em todas as mensagens</span>
  </label>
  <p class="muted explains">
    Vem desligado: este texto é sempre o mesmo, e o que mais ajuda numa conversa é o contexto do projeto. Enviá-lo em cada mensagem gasta tokens sem melhorar a maioria das respostas. Ligue quando houver uma regra que o assistente sempre deve respeitar: uma norma a citar, uma ferramenta proibida, um vocabulário obrigatório.
  </p>
  <div class="row">
    <button class="btn go" ?disabled=${state.instructionsSaid.busy}>Salvar instruções</button>
    ${said('text', form.unsaved.text)}
  </div>
</form>`

const scopeOptions = () => html`
  <option value="" .selected=${!state.instructionsOf}>Padrão da plataforma (vale para quem não tiver o próprio)</option>
  ${(organisations.value ?? []).map(
    ({ orgId, name }) => html`<option value=${orgId} .selected=${orgId === state.instructionsOf}>
      ${t('Empresa: {nome}', { nome: name || orgId })}
    </option>`,
  )}`

/** There may be thousands of organisations, and a key typed below draws the page again. */
const scopeChoice = () => html`<label class="scope-choice">
  <span>O que você está editando</span>
  <select
    class="field"
    @change=${(event: Event) => {
      state.instructionsOf = (event.currentTarget as HTMLSelectElement).value
      state.instructionsSaid = {}
      void enterInstructions()
      redraw()
    }}
  >
    ${guard([organisations.value, state.instructionsOf, state.i18nLang], scopeOptions)}
  </select>
</label>`

export const instructionsView = () => html`
  <header class="console-part">
    ${seesPlatform() ? html`<h2>Instruções</h2>` : html`<h2>Instruções da sua empresa</h2>`}
    ${seesPlatform() ? scopeChoice() : nothing}
  </header>
  ${instructions().view(form => {
    const { company } = form
    return html`
      ${typeof company === 'string' ? consoleError(company) : company && profile(form, company.nome, company.perfil)}
      ${text(form)}`
  })}`
