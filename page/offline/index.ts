import { addAccountHooks } from '../account/lifecycle'
import { edition } from '../account/settings'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/toast'

/** Registers the service worker, with which the program starts without a network. The desktop has its files on the computer. */
const registerWorker = async () => {
  if (edition.isDesktop || !navigator.serviceWorker) return
  try {
    await navigator.serviceWorker.register('/sw.js')
    const { active } = await navigator.serviceWorker.ready
    active!.postMessage(performance.getEntriesByType('resource').map(({ name }) => name))
  } catch (error) {
    console.warn('[Velmora] Sem início offline:', error)
  }
}

addAccountHooks({ name: 'offline', order: 90, shown: registerWorker })

// Some parts of the program only load when they are used. One that failed may be missing until the page is reloaded: after an
// update, the service may no longer have those of the version that this page runs, and Firefox never asks for a failed file again.
addEventListener('vite:preloadError', async () => {
  const response = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => null)
  if (!response?.ok) return coopToast(t('Esta parte não pôde ser carregada. Verifique sua internet.'))
  coopToast(t('Uma parte do Velmora não foi carregada. Toque aqui para recarregar a página.'), () => location.reload())
})
