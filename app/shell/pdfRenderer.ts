import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, LaunchOptions } from 'playwright-core'
import type { PageLayout } from './shell.ts'

/** Fonts and images need this time after the document has loaded. */
const SETTLE_MS = 450
/** A list of ten thousand rows takes long on an old computer. */
const LOAD_TIMEOUT_MS = 120_000
/** The sides of the page in pixels. */
const SHORT = 1000
const LONG = 1400
/** For documents that set no margin. */
const MARGIN = '1cm'

/**
 * Converts documents into PDF files, in a browser without access to the program. It starts with the first
 * document.
 */
export class PdfRenderer {
  readonly #options: LaunchOptions
  #browser: Promise<Browser> | undefined

  constructor(options: LaunchOptions) {
    this.#options = options
  }

  async render(html: string, { landscape }: PageLayout): Promise<Uint8Array> {
    const browser = await this.#open()
    const [width, height] = landscape ? [LONG, SHORT] : [SHORT, LONG]
    const context = await browser.newContext({ viewport: { width, height } })
    try {
      const page = await context.newPage()
      await page.setContent(html, { timeout: LOAD_TIMEOUT_MS })
      await pause(SETTLE_MS)
      return await page.pdf({
        format: 'A4',
        landscape,
        // Documents set their own orientation.
        preferCSSPageSize: true,
        printBackground: true,
        margin: { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN },
      })
    } finally {
      await context.close()
    }
  }

  async close(): Promise<void> {
    await (await this.#browser?.catch(() => undefined))?.close()
  }

  #open(): Promise<Browser> {
    this.#browser ??= this.#launch()
    return this.#browser
  }

  async #launch(): Promise<Browser> {
    const forget = () => {
      this.#browser = undefined
    }
    try {
      const { chromium } = await import('playwright-core')
      const browser = await chromium.launch(this.#options)
      return browser.on('disconnected', forget)
    } catch (error) {
      forget()
      throw error
    }
  }
}
