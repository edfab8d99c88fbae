import { onAccount } from '../account/lifetime'

/** Somebody who was here once can start without a network. The desktop has its files at hand. */
const keepProgram = () => {
  if ('velmoraDesktop' in window) return
  navigator.serviceWorker?.register('/sw.js').catch(error => console.warn('[Velmora] Sem início offline:', error))
}

onAccount({ name: 'offline', order: 90, shown: keepProgram })
