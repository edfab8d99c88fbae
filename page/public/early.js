// Runs before the first paint: applies the display settings that kernel/appearance.ts stored, so that no other look flashes up.
try {
  document.documentElement.className = localStorage.getItem('velmora-ui-look') || ''
} catch {
  // Without storage the page starts in its default look.
}

// Tells people when the program doesn't load, and reloads the page. It has its own translations, since those of the program may
// be missing, too.
{
  const WORDS = {
    pt: ['O Velmora está demorando a chegar. Verifique sua internet.', 'Recarregar a página'],
    en: ['Velmora is taking long to arrive. Check your internet.', 'Reload the page'],
    es: ['Velmora está tardando en llegar. Revisa tu internet.', 'Recargar la página'],
    ru: ['Velmora долго загружается. Проверьте интернет.', 'Перезагрузить страницу'],
    zh: ['Velmora 加载时间较长。请检查网络。', '重新加载页面'],
  }
  const wordsInSavedLanguage = () => {
    try {
      return WORDS[JSON.parse(localStorage.getItem('velmora-lang')).lang]
    } catch {
      // No language is saved on this device.
    }
  }
  /** Whether the program hasn't drawn the page yet. The desktop's dialog windows load this file too, but have no program. */
  const isMissing = () =>
    document.querySelector('script[type=module]') && !document.body?.querySelector(':scope > :not(#late)')

  /** Says that the program is late. `setRootView` removes the message if it loads after all. */
  const showMessage = () => {
    if (!document.body || document.getElementById('late')) return
    const [text, reload] = wordsInSavedLanguage() ?? WORDS[navigator.language.slice(0, 2)] ?? WORDS.pt
    const late = document.createElement('div')
    late.id = 'late'
    late.role = 'alert'
    // The style sheets may be missing too.
    late.style = 'padding: 30vh 24px 0; text-align: center; font: 14px/1.5 system-ui'
    const button = document.createElement('button')
    button.className = 'btn'
    button.textContent = reload
    button.onclick = () => location.reload()
    late.append(text, document.createElement('br'), document.createElement('br'), button)
    document.body.append(late)
  }

  /** Set when the person leaves. Firefox then aborts files that are loading, and a reload would bring the person back. */
  let isLeft = false
  addEventListener('beforeunload', () => {
    isLeft = true
  })

  /** Reloads the page as soon as the service responds. */
  const reloadWhenOnline = async () => {
    const answer = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => null)
    if (isLeft) return
    if (answer?.ok) location.reload()
    else setTimeout(reloadWhenOnline, 5000)
  }

  setTimeout(() => {
    if (isMissing()) showMessage()
    // Browsers show nothing before the style sheets have loaded. Those are small: one that is missing by now never arrives.
    const isShown = performance.getEntriesByName('first-contentful-paint').length > 0
    if (isLeft || isShown || [...document.querySelectorAll('link[rel=stylesheet]')].every(style => style.sheet)) return
    stop()
    reloadWhenOnline()
  }, 10_000)

  /**
   * Browsers don't request a failed file again by themselves, so the page reloads. If it was reloaded already, the file may be a
   * style sheet that never arrives: the program then gets five seconds to start without it, and no reload interrupts people.
   */
  const reloadAfterFailure = ({ target }) => {
    if (isLeft || !target.matches?.('script, link[rel=stylesheet]') || !isMissing()) return
    removeEventListener('error', reloadAfterFailure, true)
    if (performance.getEntriesByType('navigation')[0]?.type !== 'reload') return reloadWhenOnline()
    showMessage()
    setTimeout(() => isMissing() && reloadWhenOnline(), 5000)
  }
  addEventListener('error', reloadAfterFailure, true)
}
