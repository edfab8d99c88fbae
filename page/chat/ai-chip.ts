import { newMenu } from '../kernel/menu'
import './ai-chip.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import {
  getCurrentImageModel,
  getCurrentImageProvider,
  getCurrentModel,
  getCurrentProvider,
  getProviderById,
} from '../models/providers'
import { chooseProvider, isImageMode } from '../models/selectors'
import { oferecerRamoPrivado } from '../threads/branch'
import { needsKind, setThreadKind } from '../threads/kind'
import {
  getImageRatioSize,
  IMAGE_FORMATS,
  imageSizes,
  onModeChange,
  setImageRatio,
  setImageResolution,
  toggleTracker,
} from '../threads/modes'
import { activeThread, getThreadKind, type Thread } from '../threads/thread'
import { EFFORTS, type Effort, effortWebSalvo, onEffortChange } from './effort'
import { focusModel, modelList } from './model-list'

const MODES = { texto: 'Texto', codigo: 'Código', imagem: 'Imagem' }

const capital = (text: string) => text[0].toUpperCase() + text.slice(1)

/** Choices about the next prompt that features add, and what the chip says of them. */
export const aiChoices = newTable<Piece & { says?: () => string | undefined }>()

/** What the next prompt goes to, in a few words. The model comes first, since a narrow box has room for little more. */
const summary = () => {
  const provider = isImageMode() ? getCurrentImageProvider() : getCurrentProvider()
  const model = (isImageMode() ? getCurrentImageModel() : getCurrentModel()) || provider?.name
  const besides = [
    t(MODES[state.currentMode]),
    capital(effortWebSalvo()),
    ...aiChoices.rows.map(choice => choice.says?.()),
  ]
  const rest = besides.filter(Boolean).join(' · ')
  return model ? html`${model}<span class="besides"> · ${rest}</span>` : rest
}

/**
 * Takes over a picked provider. A Synced thread's answers go to the cloud with the rest of it, so the local model gets
 * a place of its own instead.
 */
const pickProvider = (id: string) => {
  const thread = activeThread()
  const leavesCloud = !isImageMode() && getProviderById(id)?.provider === 'local' && getThreadKind(thread) !== 'cofre'
  if (!thread || !leavesCloud) return chooseProvider(id)
  // Nothing was said yet: the thread itself can be the private one.
  if (needsKind(thread)) return setThreadKind('cofre')
  void oferecerRamoPrivado(thread)
}

const menu = newMenu('.ai-config, dialog')

const value = (event: Event) => (event.currentTarget as HTMLSelectElement).value

const imageRows = () => html`
  <div class="ai-row"><span>Formato:</span>
    <div class="seg">
      ${Object.entries(IMAGE_FORMATS).map(
        ([ratio, { label }]) => html`<button
          class=${ratio === state.imageAspectRatio ? 'active' : ''}
          title=${t(label)}
          aria-pressed=${ratio === state.imageAspectRatio}
          @click=${() => setImageRatio(ratio)}
        >${ratio}</button>`,
      )}
    </div>
  </div>
  <div class="ai-row"><span>Resolução:</span>
    <div class="seg">
      ${imageSizes().map(size => {
        const text = size.replace('*', '×')
        return html`<button
          class=${size === getImageRatioSize() ? 'active' : ''}
          title=${`${text} pixels`}
          aria-pressed=${size === getImageRatioSize()}
          @click=${() => setImageResolution(size)}
        >${text}</button>`
      })}
    </div>
  </div>`

const popover = () => {
  const vault = getThreadKind(activeThread()) === 'cofre'
  // Pictures are only made in the cloud.
  const modes = Object.entries(MODES).filter(
    ([mode]) => mode !== 'imagem' || isImageMode() || (!vault && state.localSettings.imageProviders.length > 0),
  )
  return html`<div class="ai-popover" role="group" aria-label="Modo, IA e ferramentas">
    ${modelList(pickProvider, () => menu.toggle(false))}
    <label class="ai-row"><span>Modo</span>
      <select class="field" @change=${(event: Event) => onModeChange(value(event) as Thread['mode'])}>
        ${modes.map(([mode, name]) => html`<option value=${mode} .selected=${mode === state.currentMode}>${t(name)}</option>`)}
      </select>
    </label>
    ${isImageMode() ? imageRows() : ''}
    <label class="ai-row"><span>Effort</span>
      <select class="field" @change=${(event: Event) => onEffortChange(value(event) as Effort)}>
        ${EFFORTS.map(one => html`<option value=${one} .selected=${one === effortWebSalvo()}>${capital(one)}</option>`)}
      </select>
    </label>
    ${pieces(aiChoices)}
  </div>`
}

/** The chip of the prompt box that says what answers, with all choices under it. */
export const aiChip = () => html`<div class="ai-config">
  <button
    class="chip"
    title="Modo, IA e ferramentas"
    aria-expanded=${menu.open}
    @click=${() => {
      menu.toggle()
      if (menu.open) redraw(focusModel)
    }}
  >${icon('sliders-horizontal')}<span class="cut">${summary()}</span></button>
  ${menu.open ? popover() : ''}
</div>`

/** The switch of the prompt box that asks the model to reason, and shows how. */
export const trackerSwitch = () => html`<button
  class="chip tracker-switch ${state.trackerEnabled ? 'accent' : ''}"
  title="Tracker: mostra o raciocínio da IA (mais lento e detalhado)"
  aria-pressed=${state.trackerEnabled}
  @click=${toggleTracker}
>${icon('network')}<span>Tracker</span></button>`
