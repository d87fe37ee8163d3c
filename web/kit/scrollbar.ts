/** Tells the style sheets how wide a scroll bar is, which they cannot ask for: nothing on phones, and less when zoomed out. */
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
