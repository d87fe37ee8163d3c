/** Finds accessibility faults: with axe for screen readers and keyboard users, and texts with too little contrast. */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults, ElementContext, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

declare const axe: { run(context: ElementContext, options: RunOptions): Promise<AxeResults> }

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Reports violations below `part`, a CSS selector. Checking only the part that has changed takes half the time. */
export async function findAccessibilityFaults(page: Page, part = 'body'): Promise<string[]> {
  if (await page.evaluate(() => !('axe' in globalThis))) await page.evaluate(AXE)
  const violations = await page.evaluate(async (part) => {
    // Test pages have a root element with opacity 0, and some rules of axe skip transparent elements. Drawing
    // the page for each check is slow, so report the root as opaque to axe.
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
        rules: {
          // Browsers make scrollable areas focusable by themselves.
          'scrollable-region-focusable': { enabled: false },
          // `findFaintTexts` checks the same. This rule takes longer than all others together, and skips Arabic texts
          // because it takes their joined letters for icons.
          'color-contrast': { enabled: false },
        },
      },
    )
    globalThis.getComputedStyle = getComputedStyle
    return found.violations.map(
      ({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join(' ')}`,
    )
  }, part)
  return [...violations, ...(await page.evaluate(findFaintTexts, part))]
}

/** Texts with less contrast to their background than WCAG 2 (level AA) demands. Runs inside the page. */
export function findFaintTexts(part: string): string[] {
  /** A text or an element's background. Its opacity applies to all layers before it as well. */
  type Layer = { colour: string; opacity: number }
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', {
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D
  const paint = (operation: GlobalCompositeOperation, colour: string, opacity = 1) => {
    pixel.globalCompositeOperation = operation
    pixel.fillStyle = colour
    pixel.globalAlpha = opacity
    pixel.fillRect(0, 0, 1, 1)
  }

  /** The luminance of layers that lie behind each other, the first in front, as WCAG defines it. */
  const luminanceOf = (layers: Layer[]): number => {
    pixel.clearRect(0, 0, 1, 1)
    for (const { colour, opacity } of layers) {
      paint('destination-over', colour)
      if (opacity < 1) paint('destination-in', 'black', opacity)
    }
    const [red = 0, green = 0, blue = 0] = [...pixel.getImageData(0, 0, 1, 1).data].map((byte) =>
      byte <= 10 ? byte / 255 / 12.92 : ((byte / 255 + 0.055) / 1.055) ** 2.4,
    )
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue
  }

  // Test pages have a root element with opacity 0, which counts as opaque here.
  const known = new Map<Element | null, Layer[]>([
    [document.documentElement, [{ colour: 'white', opacity: 1 }]],
  ])
  /** The backgrounds of an element and of all elements around it. */
  const backgroundsOf = (element: Element): Layer[] => {
    const found = known.get(element)
    if (found) return found
    const { backgroundColor, opacity } = getComputedStyle(element)
    const layers = [
      { colour: backgroundColor, opacity: Number(opacity) },
      ...backgroundsOf(element.parentElement as Element),
    ]
    known.set(element, layers)
    return layers
  }

  // Single signs such as a dash are decoration.
  const hasText = (element: Element) =>
    element.matches('input:not([type=checkbox], [type=radio]), select, textarea') ||
    [...element.childNodes].some((node) => node instanceof Text && /[\p{L}\p{N}]/u.test(node.data))
  const isOff = (element?: Element | null) =>
    Boolean(element?.closest(':disabled, [aria-disabled=true], [inert]'))

  /** One text for each combination of colours and sizes. */
  const samples = new Map<string, { element: Element; layers: Layer[]; leastContrast: number }>()
  for (const element of document.querySelectorAll(`${part} :not(option, script, style)`)) {
    if (!hasText(element) || isOff(element) || isOff(element.closest('label')?.control)) continue
    const backgrounds = backgroundsOf(element)
    const isTransparent = backgrounds.some(({ opacity }) => opacity === 0)
    if (isTransparent || !element.checkVisibility({ visibilityProperty: true })) continue
    const placeholder = element.matches(':placeholder-shown') ? '::placeholder' : null
    const { color, fill, opacity, fontSize, fontWeight } = getComputedStyle(element, placeholder)
    const isLarge = Number.parseFloat(fontSize) >= (Number(fontWeight) >= 700 ? 18.66 : 24)
    const leastContrast = isLarge ? 3 : 4.5
    const colour = element instanceof SVGElement ? fill : color
    const layers = [{ colour, opacity: placeholder ? Number(opacity) : 1 }, ...backgrounds]
    samples.set(JSON.stringify([layers, leastContrast]), { element, layers, leastContrast })
  }

  const faults: string[] = []
  for (const { element, layers, leastContrast } of samples.values()) {
    const both = [luminanceOf(layers), luminanceOf(layers.slice(1))]
    const contrast = (Math.max(...both) + 0.05) / (Math.min(...both) + 0.05)
    if (contrast < leastContrast)
      faults.push(
        `contrast of ${contrast.toFixed(2)}, not ${leastContrast}: ${element.outerHTML.slice(0, 200)}`,
      )
  }
  return faults
}
