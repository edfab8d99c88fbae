// Runs before anything is painted: the look of last time, so that nothing flashes. kernel/appearance.ts writes it.
try {
  document.documentElement.className = localStorage.getItem('velmora-ui-look') || ''
} catch {
  // Without storage the page starts in its default look.
}
