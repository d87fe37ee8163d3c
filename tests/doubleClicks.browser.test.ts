/**
 * Double-clicks each kind of button in rows of lists and forms. The first click may redraw the list, and the
 * second one must not act on the button that is then under the pointer.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { type Control, DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
const { url, api } = await startServer()
// Otherwise the list of backups is empty until the daily backup.
await api('POST', 'storage/backup')

const IN_ROWS = ':is(tbody tr, li) :is(button, [data-act-click])'

declare function settled(): Promise<void>

const faults: string[] = []
const clicked = new Set<string>()
const isNew = ({ kind }: Control): boolean => !clicked.has(kind)

/**
 * Waits for the visible effects of a click: the requests that write, the open dialog and the number of its lines.
 */
async function effects({ page }: Walker, written: readonly string[]): Promise<string> {
  const shown = await page.evaluate(async () => {
    await settled()
    const title = document.querySelector('.modal-title')?.textContent
    return { title, lines: document.querySelectorAll('[data-lines] > tr').length }
  })
  return JSON.stringify({ written, ...shown })
}

async function doubleClick(walker: Walker, { kind, element }: Control, place: string): Promise<void> {
  const { mouse } = walker.page
  const written: string[] = []
  const refuse = walker.onWrite
  walker.onWrite = (route) => {
    const request = route.request()
    written.push(`${request.method()} ${new URL(request.url()).pathname}`)
    // Requests outside the tenant API, such as backups, are refused as usual.
    return request.url().includes('/api/tenant/') ? route.continue() : refuse(route)
  }
  await walker.hover(element)
  for (const button of [mouse.down, mouse.up]) await button.call(mouse, { clickCount: 1 })
  const once = await effects(walker, written)
  for (const button of [mouse.down, mouse.up]) await button.call(mouse, { clickCount: 2 })
  const twice = await effects(walker, written)
  walker.onWrite = refuse
  if (twice !== once) faults.push(`${place}, ${kind}: ${once}, then ${twice}`)
}

async function doubleClickRows(walker: Walker, within: string, place: string): Promise<void> {
  for await (const control of walker.eachControl(`${within} ${IN_ROWS}`, isNew)) {
    clicked.add(control.kind)
    await doubleClick(walker, control, place)
    if (within === DIALOG) continue
    await doubleClickRows(walker, DIALOG, `${place}, ${control.kind}`)
    await walker.returnToTab()
  }
}

/** Also tests the line buttons of forms that open from the toolbar above a list. */
const doubleClickLines = (walker: Walker, place: string): Promise<void> =>
  walker.openDialogs(clicked, async (kind) => {
    const add = walker.page.locator(`${DIALOG} :is(.table-wrap, table) + button`)
    const hasLines = await add.evaluateAll(([button]) => {
      for (let line = 0; line < 3; line++) (button as HTMLButtonElement | undefined)?.click()
      return button !== undefined
    })
    if (hasLines) await doubleClickRows(walker, DIALOG, `${place}, ${kind}`)
  })

it('a double click has the same effect as a single click', async () => {
  await walkTabs(url, async (walker, tab) => {
    await doubleClickRows(walker, SCREEN, tab)
    await doubleClickLines(walker, tab)
  })
  assert.ok(clicked.size > 50, `Too few buttons found: ${[...clicked]}`)
  assert.deepEqual(faults, [])
})
