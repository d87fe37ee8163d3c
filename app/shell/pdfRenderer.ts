import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, LaunchOptions } from 'playwright-core'
import type { PageLayout } from './shell.ts'

/** Fonts and pictures settle after the document is there. */
const SETTLES_MS = 450
/** A list of ten thousand rows takes its time on an old computer. */
const LONGEST_LOAD_MS = 120_000
const [SHORT, LONG] = [1000, 1400]
/** For documents that name none. */
const MARGIN = '1cm'

/** Makes PDF files of documents that have no way to the program. The browser for it starts with the first one. */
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
      await page.setContent(html, { timeout: LONGEST_LOAD_MS })
      await pause(SETTLES_MS)
      return await page.pdf({
        format: 'A4',
        landscape,
        // Papers say how they lie.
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
