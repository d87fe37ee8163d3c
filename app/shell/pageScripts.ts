/** A key that a window takes for itself. */
export interface PageKey {
  /** As a browser names the key, such as `KeyR`. */
  code: string
  /** What it writes, in small letters; keyboards may have it elsewhere. */
  letter: string
  needsCtrl: boolean
  needsShift: boolean
  index: number
}

/** `Ctrl+Shift+K` in the terms of a browser. */
export function readKeys(keys: string, index: number): PageKey {
  const parts = keys.split('+')
  const key = parts.at(-1) ?? ''
  return {
    code: key.length === 1 ? `Key${key}` : key,
    letter: key.toLowerCase(),
    needsCtrl: parts.includes('Ctrl'),
    needsShift: parts.includes('Shift'),
    index,
  }
}

/** Runs in each page: takes keys before the page sees them, on Arabic keyboards too. */
export function catchKeys(pressed: (index: number) => void, keys: PageKey[]): void {
  const isMac = navigator.platform.startsWith('Mac')
  addEventListener(
    'keydown',
    (event) => {
      const hasCtrl = isMac ? event.metaKey : event.ctrlKey
      const found = keys.find(
        ({ code, letter, needsCtrl, needsShift }) =>
          (event.code === code || event.key.toLowerCase() === letter) &&
          needsCtrl === hasCtrl &&
          (!needsShift || event.shiftKey),
      )
      if (!found) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!event.repeat) pressed(found.index)
    },
    true,
  )
}

/** Runs in each page: links and scripts that would open a window of their own tell the program instead. */
export function catchWindows(wanted: (address: string) => void): void {
  window.open = (address) => {
    if (address) wanted(new URL(address, document.baseURI).href)
    return null
  }
  addEventListener('click', (event) => {
    const link = event.target instanceof Element && event.target.closest('a')
    if (!link || event.defaultPrevented || !link.target || link.target === '_self' || link.download) return
    event.preventDefault()
    wanted(link.href)
  })
}

/** Runs in each page: those that draw a bar for moving the window about need none where the system draws one. */
export function hideOwnBar(): void {
  const style = new CSSStyleSheet()
  style.replaceSync('#titlebar { display: none }')
  document.adoptedStyleSheets.push(style)
}
