// The only script of an exported page: switches the theme, and shows previews of code.
;(() => {
  const root = document.documentElement
  const KEY = 'vx-export-tema'
  const setTheme = theme => {
    root.dataset.theme = theme
    try {
      localStorage.setItem(KEY, theme)
    } catch {
      // Without storage, the choice lasts until the page is closed.
    }
  }
  let theme
  try {
    theme = localStorage.getItem(KEY)
  } catch {
    // Without storage, the system's theme applies.
  }
  if (theme !== 'dark' && theme !== 'light')
    theme = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  setTheme(theme)
  document.getElementById('vxTema').onclick = () => setTheme(root.dataset.theme === 'dark' ? 'light' : 'dark')

  const overlay = document.getElementById('vxPrev')
  const frame = document.getElementById('vxPrevFrame')
  if (!overlay || !frame) return
  const close = () => {
    overlay.hidden = true
    frame.removeAttribute('srcdoc')
    document.body.style.overflow = ''
  }
  for (const button of document.querySelectorAll('[data-vx-prev]')) {
    button.onclick = () => {
      frame.srcdoc = button.closest('.code-block-wrapper')?.querySelector('.code-block')?.textContent ?? ''
      overlay.hidden = false
      document.body.style.overflow = 'hidden'
      document.getElementById('vxPrevFechar').focus()
    }
  }
  document.getElementById('vxPrevFechar').onclick = close
  overlay.onclick = event => event.target === overlay && close()
  addEventListener('keydown', event => event.key === 'Escape' && !overlay.hidden && close())
})()
