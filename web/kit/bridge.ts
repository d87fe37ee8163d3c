/** What the desktop window offers to its pages. Each part adds the members that it needs. */
export interface DesktopBridge {
  isDesktop?: boolean
}

/** The desktop window around this page, or null in a plain browser. */
export function bridge(): DesktopBridge | null {
  return globalThis.zorozirerIdazere ?? null
}
