/** Finds accessibility faults with axe: for screen readers, for keyboard users and in contrast. */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, ElementContext, RunOptions, Spec } from 'axe-core'
import type { Page } from 'playwright-core'

declare const axe: {
  configure(spec: Spec): void
  run(context: ElementContext, options: RunOptions): Promise<AxeResults>
}

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Reports violations below `part`, a CSS selector. Checking only the part that has changed takes half the time. */
export async function findAccessibilityFaults(page: Page, part = 'body'): Promise<string[]> {
  if (await page.evaluate(() => !('axe' in globalThis))) {
    await page.evaluate(AXE)
    await page.evaluate(checkContrastOfAllTexts)
  }
  const { violations } = await page.evaluate(async (part) => {
    // Test pages have a root element with opacity 0, and axe checks no contrast in transparent elements.
    // Drawing the page for each check is slow, so report the root as opaque to axe.
    const { getComputedStyle } = globalThis
    globalThis.getComputedStyle = (element, pseudo) => {
      const style = getComputedStyle(element, pseudo)
      if (element !== document.documentElement) return style
      const read = style.getPropertyValue.bind(style)
      style.getPropertyValue = (name) => (name === 'opacity' ? '1' : read(name))
      return style
    }
    const found = await axe.run(
      // Eight rows of a table are enough: the others are built the same way.
      { include: [part], exclude: ['tbody tr:nth-child(n + 9)'] },
      {
        resultTypes: ['violations'],
        // Browsers make scrollable areas focusable by themselves.
        rules: { 'scrollable-region-focusable': { enabled: false } },
      },
    )
    globalThis.getComputedStyle = getComputedStyle
    return found
  }, part)
  return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join(' ')}`)
}

/**
 * Replaces axe's own choice of texts, which skips Arabic ones because it takes their joined letters for
 * icons.
 */
function checkContrastOfAllTexts(): void {
  const isOff = (element?: Element | null) =>
    Boolean(element?.closest(':disabled, [aria-disabled=true], [inert]'))
  const hasText = (element: Element) =>
    element.matches('input:not([type=checkbox], [type=radio]), select, textarea') ||
    [...element.childNodes].some((node) => node instanceof Text && node.data.trim() !== '')
  const matches = (element: Element) =>
    !element.matches('option') &&
    hasText(element) &&
    !isOff(element) &&
    !isOff(element.closest('label')?.control)
  axe.configure({ rules: [{ id: 'color-contrast', matches }] })
}
