import { readPlatformChoices, savePlatformChoices } from '../../../common/console/platform'
import type { AiMode, AiModeChoice, ModelProvider } from '../../../common/models'
import { callService } from '../../account/call-service'
import { newAttemptQueue, newSource } from '../../account/source'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import { invalidateUserFeatures } from '../../models/features'
import { aiModes } from '../../models/modes'
import { modePicks } from '../../settings/mode-picks'
import { sendChange } from '../company/change'
import { viewedScope } from '../company/role'

const modes = (): { name: AiMode; label: string }[] => [
  { name: 'texto', label: 'Modo Texto' },
  { name: 'codigo', label: 'Modo Código' },
  ...aiModes.rows,
]

/** The default AI for each mode, for people who haven't chosen one. */
export const choicesByMode = newSource('choices-by-mode', () => callService(readPlatformChoices, viewedScope()))

const attemptInOrder = newAttemptQueue()

const save = async (mode: AiMode, choice: AiModeChoice) => {
  choicesByMode.value = { ...choicesByMode.value!, [mode]: choice }
  redraw()
  if (!(await attemptInOrder(() => sendChange(savePlatformChoices, { [mode]: choice })))) return choicesByMode.load()
  coopToast(t('Salvo.'))
  void invalidateUserFeatures()
}

/** Makes a `select` look like the text around it. */
const inText = (list: unknown, isChosen: boolean) =>
  html`<span class="choice ${isChosen ? '' : 'muted'}">${list}${icon('chevron-down')}</span>`

export const modeTable = (isPlatform: boolean, offered: ModelProvider[]) => html`
  <header class="console-part">
    <h2>${isPlatform ? t('IA por modo — padrão da plataforma') : t('IA por modo — padrão da equipe')}</h2>
    <p>Vale para quem não escolheu a própria IA nas Configurações. Em Texto e Código, define só o padrão inicial da barra do chat.</p>
  </header>
  <div class="console-card">
    ${choicesByMode.view(
      choices => html`<table class="console-table mode-table">
        <thead><tr><th>Modo</th><th>IA</th><th>Modelo</th></tr></thead>
        <tbody>
          ${modes().map(mode => {
            const chosen = choices[mode.name]
            const defaultLabel = t('Padrão (primeira API ativa)')
            const { api, model } = modePicks({
              idPrefix: 'aai',
              mode,
              chosen,
              offered,
              defaultLabel,
              save: choice => save(mode.name, choice),
            })
            return html`<tr>
              <td>${t(mode.label)}</td>
              <td>${inText(api, !!model)}</td>
              <td>${model && inText(model, !!chosen.m)}</td>
            </tr>`
          })}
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
