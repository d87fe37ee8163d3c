/** Pages offer each role only what the server lets it do. */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { PERMISSIONS, type Permission, roleRow, SYSTEM_ROLES } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../src/trading/returns/returnable.ts'
import { SIDES } from '../src/trading/sides.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import { COMPANY, ctxOf, startServer, TODAY } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { CONTROLS, type Control, DIALOG, openWalker, SCREEN, SUBMIT, type Walker } from './walk.ts'
import { SALT, STORE } from './workshop.ts'

const ctx = ctxOf()
// Without periods, accounting shows nothing but its setup.
generateFiscalYearPeriods(ctx, 'fy_2026')

// Both sides get a partly paid invoice, its voucher, and the draft of a return.
for (const side of [SIDES.purchases, SIDES.sales]) {
  const place = { warehouse_id: STORE, invoice_date: TODAY, return_date: TODAY, date: TODAY }
  const items = [{ product_id: SALT, quantity: 10, [side.rate]: 5 }]
  const { id } = createInvoice(ctx, side, { ...place, items, auto_post: true })
  createPayment(ctx, { ...place, type: side.voucher, invoice_id: id, amount: 20 })
  const lines = getInvoiceReturnableItems(COMPANY, side, id).lines.map((line) => ({
    original_line_id: line.id,
    loose_quantity: 1,
  }))
  createReturn(ctx, side, { ...place, original_invoice_id: id, reason: 'تالف', lines })
}

/** A role that records attendance and has no other access to employee data. */
const TIMEKEEPER = 'role_timekeeper'
const ROLES = [...SYSTEM_ROLES.map((role) => roleRow(role).id), TIMEKEEPER]

insertRow('roles', { id: TIMEKEEPER, company_id: COMPANY, name: 'مسجل الحضور', code: 'TIMEKEEPER' })
for (const { id } of PERMISSIONS.filter(({ resource }) => resource === 'attendance'))
  insertRow('role_permissions', { id: `rp_${id}`, role_id: TIMEKEEPER, permission_id: id })

/** Adds a user who has only this role. */
function addUserWithRole(role_id: string): string {
  const id = `user_${role_id}`
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  insertRow('user_roles', { id, user_id: id, role_id })
  return id
}

/** Adds a user with a new role that has the matching permissions. */
function addUserWithPermissions(role: string, fits: (permission: Permission) => boolean): string {
  insertRow('roles', { id: role, company_id: COMPANY, name: role, code: role })
  for (const { id } of PERMISSIONS.filter(fits))
    insertRow('role_permissions', { id: `rp_${role}_${id}`, role_id: role, permission_id: id })
  return addUserWithRole(role)
}

const viewer = addUserWithPermissions('role_reader', ({ action }) => action === 'view')
/** Writes documents, but may neither post them nor add products. */
const drafter = addUserWithPermissions(
  'role_drafter',
  ({ id, action }) => ['view', 'create', 'edit'].includes(action) && id !== 'inventory.product.create',
)

const { url } = await startServer()

/** Presses all matching controls, one after the other. */
async function pressMatching(walker: Walker, selector: string): Promise<void> {
  const offered = walker.page.locator(selector)
  for (let i = 0; i < (await offered.count()); i++) {
    await walker.press(offered.nth(i))
    await walker.returnToTab()
  }
}

// Limited, because more pages at once would time out on a busy machine.
describe('pages offer only what the server allows', { concurrency: 4 }, () => {
  for (const role of ROLES)
    it(`to ${role}`, async () => {
      const walker = await openWalker(url, addUserWithRole(role))
      const { page } = walker
      const refusals: string[] = []
      page.on('response', (answer) => {
        if (answer.status() === 403) refusals.push(`${page.url()}: ${answer.url()}`)
      })
      walker.onWrite = (route) => route.continue()
      for (const screen of await walker.openApplication()) {
        await walker.visitTabs(screen, () =>
          pressMatching(walker, '.view tbody tr:first-child [data-act-click*=Modal]'),
        )
        await pressMatching(walker, '.view .workspace-actions button')
      }
      assert.deepEqual(refusals, [])
      await page.context().close()
    })
})

/** Presses each kind of control on all pages, and in the dialogs that open. */
async function pressAll(walker: Walker, pressed: (what: string) => Promise<unknown>): Promise<void> {
  const known = new Set<string>()
  const isNew = ({ kind, state }: Control) => {
    const count = known.size
    return known.add(`${kind} ${state}`).size > count
  }
  const pressInDialog = async (): Promise<boolean> => {
    for await (const { kind, press } of walker.eachControl(`${DIALOG} ${CONTROLS}`, isNew)) {
      await press()
      await pressed(kind)
      return true
    }
    return false
  }
  for (const screen of await walker.openApplication())
    await walker.visitTabs(screen, async (tab) => {
      for await (const { kind, press } of walker.eachControl(`${SCREEN} ${CONTROLS}`, isNew))
        for (let isMore = true; isMore; ) {
          await press()
          await pressed(`${tab}, ${kind}`)
          isMore = await pressInDialog()
          await walker.returnToTab()
        }
    })
}

it('offers nothing that writes or is refused to a user who may only view', async () => {
  const walker = await openWalker(url, viewer)
  const { page } = walker
  const faults: string[] = []
  let last = ''
  walker.onWrite = (route) => {
    const url = route.request().url()
    // All users may arrange their own dashboard.
    if (!url.endsWith('/dashboard/preferences')) faults.push(`${last}: ${url}`)
    return route.abort()
  }
  await pressAll(walker, async (what) => {
    last = what
    const refusals = page.locator('.toast', { hasText: 'لا تمتلك الصلاحية' })
    if ((await refusals.count()) > 0) faults.push(`${what}: refused`)
    await refusals.evaluateAll((toasts) => {
      for (const toast of toasts) toast.remove()
    })
  })
  assert.deepEqual(faults, [])
})

it('offers only to save a draft to a user who may not post', async () => {
  const walker = await openWalker(url, drafter)
  for (const [screen, calls] of [
    ['#/sales', ['openCreateSalesInvoiceModal', 'openCreateSalesReturnModal']],
    ['#/purchasing', ['openCreatePurchaseInvoiceModal', 'openCreatePurchaseReturnModal']],
    ['#/inventory', ['openStockReceiptModal', 'openStockIssueModal']],
    ['#/accounting', ['openAddOpeningJournalEntryModal', 'openAddAdjustmentJournalEntryModal']],
  ] as const) {
    if (screen === '#/sales') await walker.openApplication()
    await walker.open(screen)
    for (const call of calls) {
      await walker.press(walker.page.locator(`${SCREEN} [data-act-click*=${call}]`))
      const labels = await walker.page.locator(SUBMIT).allInnerTexts()
      assert.deepEqual(
        [call, labels.length, labels.every((label) => label.includes('مسودة'))],
        [call, 1, true],
      )
      await walker.returnToTab()
    }
  }
})

it('tells a user who finds no product and may not add one whom to ask', async () => {
  const walker = await openWalker(url, drafter)
  await walker.openApplication()
  await walker.open('#/sales')
  await walker.press(walker.page.locator(`${SCREEN} [data-act-click*=openCreateSalesInvoiceModal]`))
  await walker.page.locator('#sinv-product-search').fill('شيء لا يبيعه أحد')
  await waitForValue(
    () => walker.page.locator('.picker-empty').allInnerTexts(),
    /اطلب إضافة الصنف من مدير الشركة/,
  )
})
