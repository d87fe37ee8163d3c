/** Sets `--scrollbar-width`, which CSS cannot measure: 0 on phones, and smaller when zoomed out. */
function measure(): void {
  const probe = document.createElement('div')
  probe.style.cssText = 'position: fixed; visibility: hidden; overflow: scroll'
  document.documentElement.append(probe)
  const width = probe.offsetWidth - probe.clientWidth
  probe.remove()
  document.documentElement.style.setProperty('--scrollbar-width', `${width}px`)
}

if (typeof document !== 'undefined') {
  measure()
  addEventListener('resize', measure)
}
