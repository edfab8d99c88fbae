import './agent.css'
import type { AccessMode, Effort } from '../../../common/coding'
import { type IconName, icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { newMenu } from '../../kernel/menu'
import { state } from '../../kernel/state'
import { codeAcessoRotulo, codeAcessoSalvo } from '../engine-choices'
import { modelChoices } from '../pickers'
import { activeProject, type CodeProjectState } from '../project'
import { codeTrocarAcesso, codeTrocarModelo, codeVoltarAPerguntar } from '../switches'
import { isUnchangedTool } from '../trust'
import { hsAbrirPlugins } from './plugins-dialog'
import { hsPresetObj } from './presets'
import { hsAbrirPresets } from './presets-dialog'
import { EFFORT_LABELS, hsEffortSalvo, hsTrocarEffort, isHarness } from './settings'

interface Choice {
  rotulo: string
  icone?: IconName
  /** Whether this is the current choice. */
  ativo?: boolean
  acao?: () => unknown
  /** Further choices, which the menu shows next instead of running an `acao`. */
  itens?: () => Choice[]
}

/** A button below the prompt box, with a menu of choices above it. */
const newChooser = (id: string, picture: IconName, choices: () => Choice[]) => {
  const menu = newMenu(`#${id}`)
  let current = choices
  const choose = ({ acao, itens }: Choice) => {
    if (itens) {
      current = itens
      return redraw()
    }
    menu.toggle(false)
    void acao?.()
  }
  const open = () => {
    current = choices
    menu.toggle()
  }
  return (title: string, label: unknown) => html`<div class="chooser" id=${id}>
    <button class="row soft minor pick" title=${title} aria-expanded=${menu.open} @click=${open}>${icon(picture)}<span class="cut">${label}</span></button>
    ${
      menu.open
        ? html`<div class="menu">
            ${current().map(
              choice => html`<button aria-pressed=${choice.itens ? nothing : !!choice.ativo} @click=${() => choose(choice)}>
                ${choice.icone ? icon(choice.icone) : nothing}<span class="grow">${choice.rotulo}</span>
                ${choice.itens ? icon('chevron-right') : choice.ativo ? icon('check') : nothing}
              </button>`,
            )}
          </div>`
        : nothing
    }
  </div>`
}

const ACCESS_ICONS: Record<AccessMode, IconName> = { readonly: 'eye', workspace: 'pen-line', full: 'shield-alert' }

const accessChooser = newChooser('hsAcessoChip', 'shield', () =>
  (Object.keys(ACCESS_ICONS) as AccessMode[]).map(mode => ({
    rotulo: codeAcessoRotulo(mode),
    icone: ACCESS_ICONS[mode],
    ativo: mode === codeAcessoSalvo(),
    acao: () => codeTrocarAcesso(mode),
  })),
)

const modelName = () => activeProject()?.modeloId || '—'

const efforts = () =>
  (Object.keys(EFFORT_LABELS) as Effort[]).map(effort => ({
    rotulo: EFFORT_LABELS[effort],
    ativo: effort === hsEffortSalvo(),
    acao: () => hsTrocarEffort(effort),
  }))

/** The models of the current channel. Only the top bar offers those of the other one. */
const models = () =>
  modelChoices()
    .filter(({ id, isLocal }) => id && isLocal === state.codeUsandoLocal)
    .map(({ id, isLocal }) => ({
      rotulo: id,
      ativo: id === activeProject()?.modeloId,
      acao: () => codeTrocarModelo(id, isLocal),
    }))

const modelChooser = newChooser('hsModelEffortChip', 'gauge', () => [
  { rotulo: `${t('Model')}  ·  ${modelName()}`, icone: 'cpu', itens: models },
  { rotulo: `${t('Effort')}  ·  ${EFFORT_LABELS[hsEffortSalvo()]}`, icone: 'gauge', itens: efforts },
])

/** What the agent may do because the person answered "always". With full access it never asks, so there is nothing to show. */
const alwaysAllowedChip = ({ sempre, sessionId }: CodeProjectState) => {
  const valid = sempre.filter(({ pattern }) => !pattern || isUnchangedTool(pattern))
  if (!valid.length || codeAcessoSalvo() === 'full') return nothing
  const fazer = valid.map(({ text, values }) => t(text, values)).join(', ')
  return html`<button
    class="row soft minor pick unasked"
    title=${t('O agente pode {fazer}, sem perguntar. Clique para que ele volte a perguntar.', { fazer })}
    @click=${() => codeVoltarAPerguntar(sessionId!)}
  >${icon('shield-off')}<span class="cut">${t('Pode {fazer}', { fazer })}</span>${icon('x')}</button>`
}

/** The settings that only our own engine has. */
const harnessSettings = () => html`
  <button class="row soft minor pick short" title="Agent presets" @click=${hsAbrirPresets}>${icon('bot')}<span>Presets</span></button>
  <button class="row soft minor pick short" title="Plugins do agente" @click=${hsAbrirPlugins}>${icon('plug')}<span>Plugins</span></button>
  ${modelChooser(t('Modelo e esforço'), `${modelName()} · ${EFFORT_LABELS[hsEffortSalvo()]}`)}`

/** The agent's settings, below the prompt box. */
export const agentChips = (project: CodeProjectState) =>
  project.sessionId
    ? html`${accessChooser(t('Modo de acesso do agente'), codeAcessoRotulo(codeAcessoSalvo()))} ${alwaysAllowedChip(project)} ${isHarness() ? harnessSettings() : nothing}`
    : nothing

export const presetChip = () =>
  isHarness()
    ? html`<button class="row soft minor pick" id="hsPresetChip" title="Agent presets" @click=${hsAbrirPresets}>
        ${icon('bot')}<span class="cut">${hsPresetObj().nome}</span>
      </button>`
    : nothing
