import './storage.css'
import { fbAuthAvailable } from '../account/hosted'
import { icon } from '../kernel/icon'
import { fmtNumber, t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { deviceState, state } from '../kernel/state'
import { settingsTabs } from './dialog'
import { confirmClearLocalCache, confirmWipeEverything, erasing } from './erase'

declare module '../kernel/state' {
  interface State {
    /** How much the browser keeps for the page, in bytes; a text says why that is unknown. */
    space: { usage: number; quota: number } | string | null
  }
}
deviceState({ space: null })

const refreshStorageInfo = async () => {
  state.space = null
  redraw()
  try {
    const estimate = await navigator.storage?.estimate?.()
    state.space = estimate
      ? { usage: estimate.usage ?? 0, quota: estimate.quota ?? 0 }
      : t('Estimativa não disponível neste navegador.')
  } catch (error) {
    state.space = `${t('Erro: ')}${(error as Error).message}`
  }
  redraw()
}

const megabytes = (bytes: number, digits: 0 | 1 | 2) => fmtNumber(bytes / 1_048_576, digits)

const bar = () => {
  if (!state.space) return html`<p class="muted row">${icon('loader-circle', 'ic-spin')}<span>Atualizando...</span></p>`
  if (typeof state.space === 'string') return html`<p class="says-bad">${state.space}</p>`
  const { usage, quota } = state.space
  const percent = quota ? Math.round((usage / quota) * 100) : 0
  return html`
    <progress class="space" max="100" value=${percent} aria-labelledby="spaceText"></progress>
    <p id="spaceText">
      ${t('{used} MB usados de ~{quota} MB ({percent}%)', { used: megabytes(usage, 1), quota: megabytes(quota, 0), percent })}
    </p>`
}

settingsTabs.add({
  name: 'storage',
  label: 'Armazenamento',
  order: 60,
  icon: 'hard-drive',
  onShow: () => void refreshStorageInfo(),
  view: () => html`
    <h3>Armazenamento</h3>
    <div class="space-box">${bar()}</div>
    <p class="muted settings-note">Dados guardados no navegador. Limpar os dados do site apaga tudo.</p>
    <button class="btn" type="button" @click=${refreshStorageInfo}>${icon('refresh-cw')}<span>Atualizar</span></button>
    ${
      fbAuthAvailable() && !state.currentUser?.guest
        ? html`<h3>Limpar cache local</h3>
            <p class="muted settings-note">
              Descarta a cópia deste aparelho e baixa tudo de novo da nuvem. Nada é perdido — o Modo Cofre e os anexos ficam intactos.
            </p>
            <button class="btn" type="button" ?disabled=${!!erasing.what} @click=${confirmClearLocalCache}>
              ${erasing.what === 'cache' ? icon('loader-circle', 'ic-spin') : ''}<span>Limpar cache local</span>
            </button>`
        : ''
    }
    <h3>Apagar todos os dados</h3>
    <p class="muted settings-note">
      ${
        fbAuthAvailable()
          ? html`Remove threads, projetos e anexos deste aparelho, e da nuvem e dos outros aparelhos o que é sincronizado. Não há como desfazer.`
          : html`Remove todas as threads, projetos e anexos da conta neste aparelho. Não há como desfazer.`
      }
    </p>
    <button class="btn danger" type="button" ?disabled=${!!erasing.what} @click=${confirmWipeEverything}>
      ${erasing.what === 'all' ? icon('loader-circle', 'ic-spin') : ''}<span>Apagar todos os dados</span>
    </button>`,
})
