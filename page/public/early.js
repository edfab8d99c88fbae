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
    if (!document.body || document.getElementById('late') || !isMissing()) return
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
    // Nothing shows and starts before the styles are there. One that hangs is asked for again, and gives way to that.
    for (const style of document.querySelectorAll('link[rel=stylesheet]')) {
      if (style.sheet) continue
      const again = style.cloneNode()
      again.href += '?again'
      again.onload = () => style.remove()
      style.after(again)
    }
  }
  setTimeout(tell, 10_000)

  /**
   * A file that didn't arrive never comes while the page lives, so the page starts again as soon as somebody answers. One that
   * never arrives may be a style, and doesn't take the page from under somebody's hands.
   */
  const isAgain = performance.getEntriesByType('navigation')[0]?.type === 'reload'
  const startAgain = async () => {
    const answer = await fetch('/', { method: 'HEAD', cache: 'no-store' }).catch(() => null)
    if (isAgain && !isMissing()) return
    if (answer?.ok) location.reload()
    else setTimeout(startAgain, 5000)
  }
  const failed = ({ target }) => {
    if (!target.matches?.('script, link[rel=stylesheet]') || !isMissing()) return
    removeEventListener('error', failed, true)
    if (isAgain) tell()
    setTimeout(startAgain, isAgain ? 5000 : 0)
  }
  addEventListener('error', failed, true)
}
