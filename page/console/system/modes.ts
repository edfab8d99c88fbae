import { live } from 'lit-html/directives/live.js'
import { readPlatformChoices, savePlatformChoices } from '../../../common/console/platform'
import { newLine } from '../../../common/line'
import type { AiMode, AiModeChoice, ModelProvider } from '../../../common/models'
import { ask } from '../../account/ask'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import { invalidateUserFeatures } from '../../models/features'
import { aiModes } from '../../models/modes'
import { modeloCatalogoValido } from '../../models/providers'
import { catalogoModelIds } from '../../models/registry'
import { viewedScope } from '../company/role'
import { attempt, change, newSource } from '../company/source'

const modes = (): { name: AiMode; label: string }[] => [
  { name: 'texto', label: 'Modo Texto' },
  { name: 'codigo', label: 'Modo Código' },
  ...aiModes.rows,
]

/** The AI for each kind of work, for everybody who chose none. */
export const choicesByMode = newSource('choices-by-mode', () => ask(readPlatformChoices, viewedScope()))

/** One after the other, so that the service ends with what was chosen last. */
const inOrder = newLine()

const save = (mode: AiMode, choice: AiModeChoice) => {
  const { featuresEpoch: epoch } = state
  choicesByMode.value = { ...choicesByMode.value!, [mode]: choice }
  redraw()
  void inOrder(async () => {
    if (epoch !== state.featuresEpoch) return
    if (!(await attempt(() => change(savePlatformChoices, { [mode]: choice })))) return choicesByMode.load()
    coopToast(t('Salvo.'))
    void invalidateUserFeatures()
  })
}

/** A choice that reads like the text around it. */
const choice = (
  id: string,
  label: string,
  value: string,
  options: [string, unknown][],
  choose: (value: string) => void,
) =>
  html`<span class="choice ${value ? '' : 'muted'}">
    <select id=${id} aria-label=${label} @change=${(event: Event) => choose((event.currentTarget as HTMLSelectElement).value)}>
      ${options.map(([one, name]) => html`<option value=${one} .selected=${live(one === value)}>${name}</option>`)}
    </select>
    ${icon('chevron-down')}
  </span>`

const row = ({ name: id, label }: ReturnType<typeof modes>[number], { p, m }: AiModeChoice, apis: ModelProvider[]) => {
  const api = apis.find(one => one.id === p)
  const models = catalogoModelIds(api?.models)
  // A model that the list no longer names may still be there.
  const kept = m && !models.includes(m) && modeloCatalogoValido(api, m) === m ? [m] : []
  return html`<tr>
    <td>${t(label)}</td>
    <td>
      ${choice(
        `aaiModoProv-${id}`,
        `${t('IA')}: ${t(label)}`,
        api ? p : '',
        [['', t('Padrão (primeira API ativa)')], ...apis.map((one): [string, string] => [one.id, one.label || one.id])],
        chosen => save(id, { p: chosen, m: '' }),
      )}
    </td>
    <td>${
      api &&
      choice(
        `aaiModoModel-${id}`,
        `${t('Modelo')}: ${t(label)}`,
        m,
        [['', t('Modelo padrão da API')], ...[...models, ...kept].map((one): [string, string] => [one, one])],
        chosen => save(id, { p, m: chosen }),
      )
    }</td>
  </tr>`
}

export const modeTable = (isPlatform: boolean, offered: ModelProvider[]) => {
  const active = offered.filter(one => (one.kind || 'chat') === 'chat' && one.active !== false)
  const apis = active.filter(({ id }, at) => active.findIndex(one => one.id === id) === at)
  return html`
    <header class="console-part">
      ${isPlatform ? html`<h2>IA por modo — padrão da plataforma</h2>` : html`<h2>IA por modo — padrão da equipe</h2>`}
      <p>Vale para quem não escolheu a própria IA nas Configurações. Em Texto e Código, define só o padrão inicial da barra do chat.</p>
    </header>
    <div class="console-card">
      ${choicesByMode.view(
        chosen => html`<table class="console-table mode-table">
          <thead><tr><th>Modo</th><th>IA</th><th>Modelo</th></tr></thead>
          <tbody>
            ${modes().map(mode => row(mode, chosen[mode.name], apis))}
            <tr>
              <td>Imagem (fixa)</td>
              <td><span class="choice muted">
                <select disabled aria-label="Imagem (fixa)"><option>Padrão (primeira API ativa)</option></select>
              </span></td>
              <td class="faint">A geração de imagem usa a primeira API de imagem ativa.</td>
            </tr>
          </tbody>
        </table>`,
      )}
    </div>`
}
