// Runs before anything is painted: the look of last time, so that nothing flashes. kernel/appearance.ts writes it.
try {
  document.documentElement.className = localStorage.getItem('velmora-ui-look') || ''
} catch {
  // Without storage the page starts in its default look.
}

// While the program isn't there, nobody else can say so: its dictionaries may be what is missing.
{
  const WORDS = {
    pt: ['O Velmora está demorando a chegar. Verifique sua internet.', 'Recarregar a página'],
    en: ['Velmora is taking long to arrive. Check your internet.', 'Reload the page'],
    es: ['Velmora está tardando en llegar. Revisa tu internet.', 'Recargar la página'],
    ru: ['Velmora долго загружается. Проверьте интернет.', 'Перезагрузить страницу'],
    zh: ['Velmora 加载时间较长。请检查网络。', '重新加载页面'],
  }
  const wordsOfLastTime = () => {
    try {
      return WORDS[JSON.parse(localStorage.getItem('velmora-lang')).lang]
    } catch {
      // Nobody chose a language here.
    }
  }
  /** Small windows of the desktop have the look, and no program. */
  const isMissing = () =>
    document.querySelector('script[type=module]') && !document.body?.querySelector(':scope > :not(#late)')

  /** The program takes it away when it comes after all. */
  const tell = () => {
    if (!document.body || document.getElementById('late')) return
    const [text, reload] = wordsOfLastTime() ?? WORDS[navigator.language.slice(0, 2)] ?? WORDS.pt
    const late = document.createElement('div')
    late.id = 'late'
    late.role = 'alert'
    // The styles may be missing too.
    late.style = 'padding: 30vh 24px 0; text-align: center; font: 14px/1.5 system-ui'
    const button = document.createElement('button')
    button.className = 'btn'
    button.textContent = reload
    button.onclick = () => location.reload()
    late.append(text, document.createElement('br'), document.createElement('br'), button)
    document.body.append(late)
  }

  /** Firefox breaks off what is on its way when somebody goes elsewhere, and starting again would bring them back. */
  let isLeft = false
  addEventListener('beforeunload', () => {
    isLeft = true
  })

  const startAgain = async () => {
    const answer = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => null)
    if (isLeft) return
    if (answer?.ok) location.reload()
    else setTimeout(startAgain, 5000)
  }

  setTimeout(() => {
    if (isMissing()) tell()
    // Nothing shows before the styles are there. They are small: one that isn't by now never comes.
    const isShown = performance.getEntriesByName('first-contentful-paint').length > 0
    if (isLeft || isShown || [...document.querySelectorAll('link[rel=stylesheet]')].every(style => style.sheet)) return
    stop()
    startAgain()
  }, 10_000)

  /**
   * A file that didn't arrive never comes while the page lives, so the page starts again as soon as somebody answers. One that
   * never arrives may be a style, and doesn't take the page from under somebody's hands.
   */
  const failed = ({ target }) => {
    if (isLeft || !target.matches?.('script, link[rel=stylesheet]') || !isMissing()) return
    removeEventListener('error', failed, true)
    if (performance.getEntriesByType('navigation')[0]?.type !== 'reload') return startAgain()
    tell()
    setTimeout(() => isMissing() && startAgain(), 5000)
  }
  addEventListener('error', failed, true)
}
