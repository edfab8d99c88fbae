import './storage.css'
import { fbAuthAvailable } from '../account/firebase'
import { newSource } from '../account/source'
import { wordButton } from '../kernel/icon'
import { fmtNumber, t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { spinnerIf } from '../kernel/work'
import { settingsTabs } from './dialog'
import { clearing, confirmClearLocalCache, confirmWipeEverything, wiping } from './erase'

/** How much storage the page uses and may use, in bytes. */
const space = newSource('space', async () => {
  const estimate = await navigator.storage?.estimate?.()
  if (!estimate) throw new Error(t('Estimativa não disponível neste navegador.'))
  return { usage: 0, quota: 0, ...estimate }
})

const refreshStorageInfo = () => {
  space.value = undefined
  return space.load()
}

const megabytes = (bytes: number, digits: 0 | 1 | 2) => fmtNumber(bytes / 1_048_576, digits)

const bar = () => {
  if (space.failure) return html`<p class="says-bad">${space.failure}</p>`
  if (!space.value) return html`<p class="muted row">${spinnerIf(true)}Atualizando...</p>`
  const { usage, quota } = space.value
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
    <p>Dados guardados no navegador. Limpar os dados do site apaga tudo.</p>
    ${wordButton(t('Atualizar'), refreshStorageInfo, '', 'refresh-cw')}
    ${
      fbAuthAvailable() && !state.currentUser?.guest
        ? html`<h3>Limpar cache local</h3>
            <p>
              Descarta a cópia deste aparelho e baixa tudo de novo da nuvem. Nada é perdido — o Modo Cofre e os anexos ficam intactos.
            </p>
            <button class="btn" type="button" ?disabled=${clearing.busy || wiping.busy} @click=${confirmClearLocalCache}>
              ${spinnerIf(clearing.busy)}Limpar cache local
            </button>`
        : ''
    }
    <h3>Apagar todos os dados</h3>
    <p>
      ${
        fbAuthAvailable()
          ? html`Remove threads, projetos e anexos deste aparelho, e da nuvem e dos outros aparelhos o que é sincronizado. Não há como desfazer.`
          : html`Remove todas as threads, projetos e anexos da conta neste aparelho. Não há como desfazer.`
      }
    </p>
    <button class="btn danger" type="button" ?disabled=${clearing.busy || wiping.busy} @click=${confirmWipeEverything}>
      ${spinnerIf(wiping.busy)}Apagar todos os dados
    </button>`,
})
