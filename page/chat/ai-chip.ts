import './ai-chip.css'
import { ref } from 'lit-html/directives/ref.js'
import { fbAuthAvailable } from '../account/hosted'
import { choiceBar } from '../kernel/choices'
import { fieldValue, option } from '../kernel/fields'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { modelOfLastStart } from '../models/features'
import {
  chooseProvider,
  getCurrentImageModel,
  getCurrentImageProvider,
  getCurrentModel,
  getCurrentProvider,
  getProviderById,
  isImageMode,
} from '../models/providers'
import { oferecerRamoPrivado } from '../threads/branch'
import {
  getImageRatioSize,
  IMAGE_FORMATS,
  imageSizes,
  onModeChange,
  setImageRatio,
  setImageResolution,
  setTracker,
} from '../threads/modes'
import { activeThread, isVault, type Thread } from '../threads/thread'
import { EFFORTS, type Effort, effortWebSalvo, onEffortChange } from './effort'
import { focusModel, modelList } from './model-list'

const MODES = { texto: 'Texto', codigo: 'Código', imagem: 'Imagem' }

const capital = (text: string) => text[0].toUpperCase() + text.slice(1)

/** Choices about the next prompt that features add, and what the chip says of them. */
export const aiChoices = newTable<Piece & { says?: () => string | undefined }>()

/** Until the account's APIs have come, only a Vault thread knows what answers it. */
const isWaiting = () => fbAuthAvailable() && !state.providersRegistroCarregado && !isVault(activeThread())

const chosenModel = () => {
  if (isWaiting()) return isImageMode() ? '' : modelOfLastStart()
  return isImageMode()
    ? getCurrentImageModel() || getCurrentImageProvider()?.name
    : getCurrentModel() || getCurrentProvider()?.name
}

/** What the next prompt goes to, in a few words. The model comes first, since a narrow box has room for little more. */
const summary = () => {
  const model = chosenModel()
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
const pickProvider = (id: string, model: string) => {
  const thread = activeThread()
  const leavesCloud = !isImageMode() && getProviderById(id)?.provider === 'local' && !isVault(thread)
  if (!thread || !leavesCloud) return chooseProvider(id)
  state.localModel = model
  void oferecerRamoPrivado(thread)
}

const menu = newMenu('.ai-config, dialog')

const imageRows = () => {
  const formats: Record<string, string> = {}
  const names: Record<string, string> = {}
  for (const [ratio, { label }] of Object.entries(IMAGE_FORMATS)) {
    formats[ratio] = ratio
    names[ratio] = t(label)
  }
  const sizes = Object.fromEntries(imageSizes().map(size => [size, size.replace('*', '×')]))
  return html`
    <div class="ai-row"><span class="minor">Formato:</span>${choiceBar(formats, state.imageAspectRatio, setImageRatio, names)}</div>
    <div class="ai-row"><span class="minor">Resolução:</span>${choiceBar(sizes, getImageRatioSize(), setImageResolution)}</div>`
}

/** Opens above its button, or below it where a box that stands high leaves more room there. */
const place = (popover: HTMLElement) => {
  if (!popover.offsetParent) return
  const { top, bottom } = popover.offsetParent.getBoundingClientRect()
  const [above, below] = [top - 72, innerHeight - bottom - 20]
  const isBelow = below > above && above < popover.scrollHeight
  popover.classList.toggle('below', isBelow)
  popover.style.maxHeight = `${isBelow ? below : above}px`
}

/** It stands in the page once all is drawn. */
const placeSoon = (popover?: Element) => popover && queueMicrotask(() => place(popover as HTMLElement))

/** What asks for something at once leaves the menu; a switch stays, so that people see it move. */
const leaveAfter = (event: Event) => {
  if ((event.target as Element).closest('button:not([aria-pressed])')) menu.toggle(false)
}

const popover = (tools: () => unknown) => {
  const vault = isVault(activeThread())
  // Pictures are only made in the cloud, and not for guests.
  const canPaint = !vault && !state.currentUser?.guest
  const modes = Object.entries(MODES).filter(([mode]) => mode !== 'imagem' || isImageMode() || canPaint)
  return html`<div class="ai-popover" role="group" aria-label="Configurações da IA: modo, IA, modelo, effort e estrutura" ${ref(element => void placeSoon(element))}>
    ${modelList(pickProvider, () => menu.toggle(false))}
    <label class="ai-row"><span class="minor">Modo</span>
      <select class="field" @change=${(event: Event) => onModeChange(fieldValue(event) as Thread['mode'])}>
        ${modes.map(([mode, name]) => option(state.currentMode, mode, t(name)))}
      </select>
    </label>
    ${isImageMode() ? imageRows() : ''}
    <label class="ai-row"><span class="minor">Effort</span>
      <select
        class="field"
        title="Esforço de raciocínio da IA"
        @change=${(event: Event) => onEffortChange(fieldValue(event) as Effort)}>
        ${EFFORTS.map(one => option(effortWebSalvo(), one, capital(one)))}
      </select>
    </label>
    ${pieces(aiChoices)}
    <div class="ai-tools" @click=${leaveAfter}>${tools()}</div>
  </div>`
}

/** The chip of the prompt box that says what answers, with all choices under it; `tools` are those of a narrow box. */
export const aiChip = (tools: () => unknown) => html`<div class="ai-config">
  <button
    class="chip"
    title="Configurações da IA: modo, IA, modelo, effort e estrutura"
    aria-expanded=${menu.open}
    @click=${() => {
      menu.toggle()
      if (menu.open) redraw(focusModel)
    }}
  >${icon('sliders-horizontal')}<span class="cut">${summary()}</span></button>
  ${menu.open ? popover(tools) : ''}
</div>`

/** The switch of the prompt box that asks the model to reason, and shows how. */
export const trackerSwitch = () => html`<button
  class="chip tracker-switch ${state.trackerEnabled ? 'accent' : ''}"
  title="Tracker: mostra o raciocínio da IA passo a passo, para você ver como ela chegou à resposta (a resposta fica um pouco mais lenta)."
  aria-pressed=${state.trackerEnabled}
  @click=${() => setTracker(activeThread(), !state.trackerEnabled)}
>${icon('network')}<span>Tracker</span></button>`
