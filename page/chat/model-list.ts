import './model-list.css'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import {
  chooseModel,
  getCurrentImageModel,
  getCurrentImageProvider,
  getCurrentModel,
  getCurrentProvider,
  getProviderModels,
  isImageMode,
} from '../models/providers'
import { isLocal, type Provider } from '../models/settings'
import { activeThread, isVault } from '../threads/thread'
import { requestFor } from './request'
import { withVisionIfNeeded } from './vision'

/** The API and the model that answer the next prompt. For code and for threads with pictures, they may not be the selected ones. */
export const nextAi = (): { provider: Provider | null; model: string } => {
  if (isImageMode()) return { provider: getCurrentImageProvider(), model: getCurrentImageModel() }
  const selected = getCurrentProvider()
  // The start screen begins a private thread for the person's own server.
  if (isLocal(selected)) return { provider: selected, model: getCurrentModel() }
  const { provider, model } = withVisionIfNeeded(requestFor(activeThread() ?? null))
  return { provider: state.localSettings.providers.find(one => one.provider === provider) ?? null, model }
}

const selectedProvider = () => (isImageMode() ? getCurrentImageProvider() : getCurrentProvider())

/** The APIs for the current mode. A Vault thread has only the person's own model server. */
export const offeredProviders = (): Provider[] => {
  if (isImageMode()) return state.localSettings.imageProviders
  const current = getCurrentProvider()
  return isVault(activeThread()) && current ? [current] : state.localSettings.providers
}

/** What was typed in the list without a pause, and when its last letter came. */
const typed = { text: '', at: 0 }

/** Finds an entry by the typed letters: at the beginning of its name, or else anywhere, since some begin with a vendor's name. */
const entryFor = ({ key, timeStamp }: KeyboardEvent, entries: HTMLButtonElement[], at: number) => {
  typed.text = (timeStamp - typed.at < 1000 ? typed.text : '') + key.toLowerCase()
  typed.at = timeStamp
  // The same letter again moves on to the next match.
  const isOne = [...typed.text].every(letter => letter === typed.text[0])
  const wanted = isOne ? typed.text[0] : typed.text
  const from = isOne ? at + 1 : Math.max(0, at)
  const ordered = [...entries.slice(from), ...entries.slice(0, from)]
  const nameOf = (entry: Element) => entry.textContent!.trim().toLowerCase()
  return (
    ordered.find(entry => nameOf(entry).startsWith(wanted)) ??
    (isOne ? undefined : ordered.find(entry => nameOf(entry).includes(wanted)))
  )
}

/** Arrow keys move through the list, and letters jump to a matching entry. */
const handleKey = (event: KeyboardEvent) => {
  const entries = [...(event.currentTarget as Element).querySelectorAll('button')]
  const at = entries.indexOf(document.activeElement as HTMLButtonElement)
  const { key } = event
  const steps: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: entries.length - 1 }
  const next =
    key in steps
      ? entries[steps[key]]
      : key.length === 1 && /\S/.test(key) && !event.ctrlKey && !event.metaKey
        ? entryFor(event, entries, at)
        : undefined
  if (next || key in steps) event.preventDefault()
  next?.focus()
}

/** All models for the next prompt, by API. `pickProvider` selects another API, or may refuse to; `close` runs after a choice. */
export const modelList = (pickProvider: (id: string, model: string) => void, close: () => void) => {
  const { provider: current, model } = nextAi()

  const pick = (provider: Provider, id: string) => {
    if (provider !== selectedProvider()) pickProvider(provider.id, id)
    if (provider === selectedProvider()) chooseModel(id)
    close()
  }

  const group = (provider: Provider) => {
    const isCurrent = provider === current
    const models = getProviderModels(provider)
    // An API's list may be incomplete, and lack the chosen model.
    const shownModels = isCurrent && model && !models.includes(model) ? [...models, model] : models
    return html`<div role="group" aria-label=${provider.name}>
      <h3 class="fine" aria-hidden="true">${provider.name}</h3>
      ${(shownModels.length ? shownModels : ['']).map(id => {
        const isChosen = isCurrent && id === model
        return html`<button
          class="row"
          role="option"
          aria-selected=${isChosen}
          tabindex=${isChosen ? 0 : -1}
          @click=${() => pick(provider, id)}
        ><span class="grow cut">${id || provider.name}</span>${isChosen ? icon('check') : nothing}</button>`
      })}
    </div>`
  }

  const list = offeredProviders()
  const none = isImageMode() ? html`Nenhuma API de imagem` : html`Nenhum provedor`
  return html`<div class="model-list" @keydown=${handleKey}>
    <div role="listbox" aria-label="Modelo">${list.map(group)}</div>
    ${list.length ? nothing : html`<p class="faint">${none}</p>`}
    ${
      services.settings
        ? html`<button
            class="row add"
            @click=${() => {
              close()
              services.settings?.addApi()
            }}
          >${icon('plus')}Adicionar API</button>`
        : nothing
    }
  </div>`
}

/** Puts the focus on the chosen model, so that the arrows go on from there. */
export const focusModel = () =>
  document.querySelector<HTMLElement>('.model-list :is([aria-selected="true"], .add)')?.focus()
