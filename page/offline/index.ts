import { onAccount } from '../account/lifetime'
import { edition } from '../account/settings'
import { t } from '../kernel/language'
import { coopToast } from '../kernel/notice'

/** Somebody who was here once can start without a network. The desktop has its files at hand. */
const keepProgram = async () => {
  if (edition.isDesktop || !navigator.serviceWorker) return
  try {
    await navigator.serviceWorker.register('/sw.js')
    const { active } = await navigator.serviceWorker.ready
    active!.postMessage(performance.getEntriesByType('resource').map(({ name }) => name))
  } catch (error) {
    console.warn('[Velmora] Sem início offline:', error)
  }
}

onAccount({ name: 'offline', order: 90, shown: keepProgram })

// Much of the program comes when it is first used. Where no files are kept, those of an older version may be gone.
addEventListener('vite:preloadError', async () => {
  const answer = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => null)
  if (!answer?.ok) return coopToast(t('Esta parte não pôde ser carregada. Verifique sua internet.'))
  coopToast(t('Há uma versão nova do Velmora. Toque aqui para recarregar a página.'), () => location.reload())
})
