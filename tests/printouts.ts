import type { Page } from 'playwright-core'
import { waitForValue } from './waiting.ts'

/** Prints by `print` and returns the text of the window that opens for it. */
export async function readPrintout(page: Page, print: () => Promise<void>): Promise<string> {
  const opened = page.waitForEvent('popup')
  await print()
  const paper = await opened
  await waitForValue(() => paper.locator('body').innerText(), /\S/)
  const text = await paper.locator('body').innerText()
  await paper.close()
  return text
}
