import './instructions.css'
import { guard } from 'lit-html/directives/guard.js'
import { type OrganisationProfile, TEAM_SIZES } from '../../../common/console/organisations'
import { failureBox } from '../../account/source'
import { bound, checkbox, option } from '../../kernel/fields'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { organisations } from '../company/lists'
import { savingLine } from '../company/record-edit'
import { seesPlatform } from '../company/role'
import {
  editedOrganisation,
  enterInstructions,
  instructions,
  profileForm,
  salvarAdminPrompt,
  salvarPerfilEmpresa,
  sugerirInstrucoes,
  textForm,
} from './instructions-form'

/** The teams that an organisation can tick. They only describe it, and give nobody any rights. */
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

const MAX_CHARS = 4000

/** Whether one of the forms is busy, which disables the buttons of both: a draft changes the text of the other. */
const isBusy = () => profileForm().work.busy || textForm().work.busy

const profile = ({ nome, perfil: stored }: { nome: string; perfil: OrganisationProfile }) => {
  const form = profileForm()
  const perfil = form.fieldsFor(stored)
  const text = (field: 'site' | 'setor', label: string, placeholder: string, maxChars: number) => html`<label>
    <span>${label}</span>
    <input class="field" maxlength=${maxChars} placeholder=${placeholder} ${bound(perfil, field, form.work.forget)} />
  </label>`
  return html`<form class="console-card system-form" @submit=${salvarPerfilEmpresa}>
    <h3>Perfil da empresa</h3>
    <p class="muted">Serve para o assistente entender o contexto de vocês — e para você não escrever as instruções do zero.</p>
    <div class="system-fields">
      <label><span>Nome</span><input class="field" readonly .value=${nome} /></label>
      ${text('site', t('Site'), 'www.example.com', 300)}
      ${text('setor', t('Setor (em poucas palavras)'), t('engenharia civil, agência de publicidade, clínica...'), 200)}
      <label>
        <span>Tamanho</span>
        <select class="field" ${bound(perfil, 'tamanho', form.work.forget)}>
          ${TEAM_SIZES.map(size => option(perfil.tamanho, size, size || t('— escolha —')))}
        </select>
      </label>
    </div>
    <fieldset class="teams">
      <legend>Times que vão usar</legend>
      ${TIMES_SUGERIDOS.map(team => {
        const tick = { uses: perfil.times.includes(team) }
        const choose = () => {
          perfil.times = TIMES_SUGERIDOS.filter(one => (one === team ? tick.uses : perfil.times.includes(one)))
          form.work.forget()
        }
        return checkbox(bound(tick, 'uses', choose), t(team))
      })}
    </fieldset>
    <div class="row">
      <button class="btn" ?disabled=${isBusy()}>Salvar perfil</button>
      ${wordButton(t('Gerar rascunho das instruções'), () => sugerirInstrucoes(nome), '', 'wand-sparkles', { disabled: isBusy() })}
      <small class="faint">por conta da plataforma · até 5 por dia</small>
      ${savingLine(form)}
    </div>
  </form>`
}

const text = ({ text: stored, herdado, company }: NonNullable<ReturnType<typeof instructions>['value']>) => {
  const form = textForm()
  const fields = form.fieldsFor(stored)
  return html`<form class="console-card system-form" @submit=${salvarAdminPrompt}>
    <p class="muted">
      ${
        company
          ? html`Instruções que valem para todo mundo da sua empresa — jargão do setor, o que evitar, normas a citar, ferramentas aprovadas.`
          : html`Instruções que valem para todas as empresas que não tiverem as suas próprias.`
      }
      Elas complementam o comportamento padrão do assistente; não o substituem.
    </p>
    ${
      herdado
        ? html`<details class="inherited">
            <summary class="folds">${icon('chevron-right')}Ver o que sua empresa herda da plataforma</summary>
            <blockquote>${herdado}</blockquote>
            <p class="faint">Escrever algo abaixo substitui este texto herdado.</p>
          </details>`
        : nothing
    }
    <textarea
      class="field"
      id="instructionsText"
      rows="7"
      maxlength=${MAX_CHARS}
      aria-label="Instruções"
      placeholder="Ex.: Somos uma empresa de engenharia civil. Cite a norma ABNT quando fizer sentido. Não sugira ferramentas fora da lista aprovada pelo TI."
      ?readonly=${profileForm().work.busy}
      ${bound(fields, 'texto', form.work.forget)}
    ></textarea>
    <p class="faint row"><small class="grow">Máximo de 4000 caracteres.</small><small>${fields.texto.length} / ${MAX_CHARS}</small></p>
    ${checkbox(bound(fields, 'ativo', form.work.forget), t('Enviar estas instruções em todas as mensagens'))}
    <p class="muted explains">
      Vem desligado: este texto é sempre o mesmo, e o que mais ajuda numa conversa é o contexto do projeto. Enviá-lo em cada mensagem gasta tokens sem melhorar a maioria das respostas. Ligue quando houver uma regra que o assistente sempre deve respeitar: uma norma a citar, uma ferramenta proibida, um vocabulário obrigatório.
    </p>
    <div class="row">
      <button class="btn go" ?disabled=${isBusy()}>Salvar instruções</button>
      ${savingLine(form)}
    </div>
  </form>`
}

/** The list of scopes, cached by `guard`: there may be thousands of organisations, and each keystroke redraws the page. */
const scopeChoice = () => {
  const { orgId: selected } = editedOrganisation
  const choices = () => [
    option(selected, '', t('Padrão da plataforma (vale para quem não tiver o próprio)')),
    organisations.value?.map(({ orgId, name }) => option(selected, orgId, t('Empresa: {nome}', { nome: name }))),
  ]
  return html`<label class="scope-choice">
    <span>O que você está editando</span>
    <select class="field" ${bound(editedOrganisation, 'orgId', enterInstructions)}>
      ${guard([organisations.value, selected, state.i18nLang], choices)}
    </select>
  </label>`
}

export const instructionsView = () => html`
  <header class="console-part">
    <h2>${seesPlatform() ? t('Instruções') : t('Instruções da sua empresa')}</h2>
    ${seesPlatform() ? scopeChoice() : nothing}
  </header>
  ${instructions().view(all => {
    const { company } = all
    return html`${typeof company === 'string' ? failureBox(company) : company && profile(company)} ${text(all)}`
  })}`
