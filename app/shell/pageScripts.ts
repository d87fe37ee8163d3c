/** A key combination that the window handles itself. */
export interface PageKey {
  /** The browser's name for the physical key, such as `KeyR`. */
  code: string
  /** The letter that the key types, in lower case. Some keyboards have it on another physical key. */
  letter: string
  needsCtrl: boolean
  needsShift: boolean
  index: number
}

/** Reads a combination such as `Ctrl+Shift+K`. */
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

/** Runs in each page. Handles keys before the page sees them, on Arabic keyboards too. */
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

/** Runs in each page. Tells the program about links and scripts that would open a new window. */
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

/**
 * Runs in each page. The browser's context menu leads to developer tools and to the source of the page, so a
 * menu with the editing commands replaces it. It opens only on text fields and selected text.
 */
export function catchMenu(edit: (command: string) => void): void {
  const COMMANDS = { cut: 'قص', copy: 'نسخ', paste: 'لصق', selectAll: 'تحديد الكل' }
  const style = new CSSStyleSheet()
  style.replaceSync(`#edit-menu {
    position: fixed; inset: auto; margin: 0; padding: 4px; min-width: 9rem;
    border: 1px solid var(--line-strong, #a9b4c4); border-radius: 6px; background: var(--surface, #fff);
    & button { display: block; width: 100%; padding: 6px 12px; border: 0; border-radius: 4px; background: none;
      color: var(--text, #16202f); font: inherit; text-align: start; }
    & button:hover { background: var(--surface-hover, #eef2f8); }
    & button:disabled { opacity: 0.45; }
  }`)
  document.adoptedStyleSheets.push(style)

  const menu = document.createElement('div')
  Object.assign(menu, { id: 'edit-menu', popover: 'manual', dir: 'rtl' })
  // Keep the focus and the selection in the text.
  menu.addEventListener('mousedown', (event) => event.preventDefault())
  const close = () => menu.remove()
  const closeFrom = (event: Event) => event.composedPath().includes(menu) || close()
  for (const event of ['pointerdown', 'wheel', 'keydown', 'blur']) addEventListener(event, closeFrom, true)

  const open = (parent: Element, { clientX, clientY }: MouseEvent, canDo: (command: string) => boolean) => {
    const buttons = Object.entries(COMMANDS).map(([command, text]) => {
      const button = document.createElement('button')
      Object.assign(button, { type: 'button', textContent: text, disabled: !canDo(command) })
      button.addEventListener('click', () => {
        close()
        edit(command)
      })
      return button
    })
    menu.replaceChildren(...buttons)
    parent.append(menu)
    menu.showPopover()
    menu.style.left = `${Math.max(0, clientX - menu.offsetWidth)}px`
    menu.style.top = `${Math.max(0, Math.min(clientY, innerHeight - menu.offsetHeight))}px`
  }

  addEventListener('contextmenu', (event) => {
    event.preventDefault()
    const target = event.target as HTMLElement
    const isField = target.matches('input:not([type=checkbox], [type=radio], [type=file]), textarea')
    const isWritable = (isField || target.isContentEditable) && !target.matches(':disabled, :read-only')
    const isMarked = String(getSelection()) !== ''
    if (!isField && !isWritable && !isMarked) return
    const needs: Record<string, boolean> = { cut: isWritable && isMarked, copy: isMarked, paste: isWritable }
    open(target.closest('dialog') ?? document.body, event, (command) => needs[command] ?? true)
  })
}

/** Runs in each page. Hides the title bar that some pages draw, because the system draws one. */
export function hideOwnBar(): void {
  const style = new CSSStyleSheet()
  style.replaceSync('#titlebar { display: none }')
  document.adoptedStyleSheets.push(style)
}
