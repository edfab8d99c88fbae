import './ai-chip.css'
import { ref } from 'lit-html/directives/ref.js'
import { fbAuthAvailable } from '../account/firebase'
import { choiceBar } from '../kernel/choices'
import { fieldValue, option } from '../kernel/fields'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { modelOfLastStart } from '../models/features'
import { chooseProvider, getProviderById, getProviderModels, isImageMode } from '../models/providers'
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
import { focusModel, modelList, nextAi, offeredProviders } from './model-list'

const MODES = { texto: 'Texto', codigo: 'Código', imagem: 'Imagem' }

const capital = (text: string) => text[0].toUpperCase() + text.slice(1)

/** Settings for the next prompt that features add to the chip's menu. `says` is what the chip itself shows of them. */
export const aiMenuParts = newTable<Piece & { says?: () => string | undefined }>()

/** Whether the model is still unknown, since the account's APIs are loading. A Vault thread doesn't need them. */
const isWaiting = () => fbAuthAvailable() && !state.providersRegistroCarregado && !isVault(activeThread())

/** The model for the next prompt, and its API if another one has a model of the same name. */
const namesOfAi = () => {
  if (isWaiting()) return [isImageMode() ? '' : modelOfLastStart()]
  const { provider, model } = nextAi()
  if (!model) return [provider?.name]
  const isElsewhere = offeredProviders().some(one => one !== provider && getProviderModels(one).includes(model))
  return [model, isElsewhere && provider?.name]
}

/** The model and settings for the next prompt, in a few words. The model comes first: a narrow box has room for little more. */
const summary = () => {
  const [model, api] = namesOfAi()
  const parts = [
    api,
    t(MODES[state.currentMode]),
    capital(effortWebSalvo()),
    ...aiMenuParts.rows.map(choice => choice.says?.()),
  ]
  const settings = parts.filter(Boolean).join(' · ')
  return model ? html`${model}<span class="besides"> · ${settings}</span>` : settings
}

/** Selects a provider. For the local model in a Synced thread, whose answers are uploaded, it offers a private branch instead. */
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

/** Places the menu above its button, or below it if it doesn't fit above and there is more room. */
const place = (popover: HTMLElement) => {
  if (!popover.offsetParent) return
  const { top, bottom } = popover.offsetParent.getBoundingClientRect()
  const [above, below] = [top - 72, innerHeight - bottom - 20]
  const isBelow = below > above && above < popover.scrollHeight
  popover.classList.toggle('below', isBelow)
  popover.style.maxHeight = `${isBelow ? below : above}px`
}

/** The menu can only be measured after the render, when it is in the page. */
const placeSoon = (popover?: Element) => popover && queueMicrotask(() => place(popover as HTMLElement))

/** Closes the menu after a click on a button, but not on a switch, so that people see it change. */
const closeAfterClick = (event: Event) => {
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
    ${pieces(aiMenuParts)}
    <div class="ai-tools" @click=${closeAfterClick}>${tools()}</div>
  </div>`
}

/** The prompt box's chip, which shows the model and opens its settings. A narrow prompt box moves its `tools` into them. */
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

/** The prompt box's switch that has the model reason, and shows its reasoning. */
export const trackerSwitch = () => html`<button
  class="chip tracker-switch ${state.trackerEnabled ? 'accent' : ''}"
  title="Tracker: mostra o raciocínio da IA passo a passo, para você ver como ela chegou à resposta (a resposta fica um pouco mais lenta)."
  aria-pressed=${state.trackerEnabled}
  @click=${() => setTracker(activeThread(), !state.trackerEnabled)}
>${icon('network')}<span>Tracker</span></button>`
