/** Pages offer each role only what the server lets it do. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { PERMISSIONS, type Permission, roleRow, SYSTEM_ROLES } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { createAttendanceRecord } from '../src/hr/attendance/creation.ts'
import { createEmployee } from '../src/hr/employees/maintenance.ts'
import { createLeaveRequest } from '../src/hr/leave/requests.ts'
import { getLeaveTypes } from '../src/hr/leave/types.ts'
import { DEPARTMENTS, POSITIONS } from '../src/hr/organisation/lists.ts'
import { createMaster } from '../src/hr/organisation/masters.ts'
import { createWorkShift } from '../src/hr/shifts/maintenance.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../src/trading/returns/returnable.ts'
import { SIDES } from '../src/trading/sides.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import type { Member } from '../web/kit/act.ts'
import { SCREENS } from '../web/shell/screens.ts'
import { addYear } from './fiscal.ts'
import { COMPANY, ctxOf, startServer, TODAY } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { CONTROLS, type Control, DIALOG, openWalker, SCREEN, SUBMIT } from './walk.ts'
import { BREAD, STORE } from './workshop.ts'

declare const erpModules: Record<string, Member> & { resetFiscalRuntimeCaches(): void }
declare const currentRoles: unknown
declare const userPermissions: unknown
declare function closeModal(force: boolean): boolean
declare function initApp(): Promise<void>
declare function settled(): Promise<void>

const ctx = ctxOf()
// Without periods, accounting shows nothing but its setup. The second year is there to be activated.
generateFiscalYearPeriods(ctx, 'fy_2026')
addYear(2025, { is_active: 0 })

// Both sides get a partly paid invoice, its voucher, and the draft of a return. They trade the first product of the list,
// which is the one whose dialogs are opened.
for (const side of [SIDES.purchases, SIDES.sales]) {
  const place = { warehouse_id: STORE, invoice_date: TODAY, return_date: TODAY, date: TODAY }
  const items = [{ product_id: BREAD, quantity: 10, [side.priceColumn]: 5 }]
  const { id } = createInvoice(ctx, side, { ...place, items, auto_post: true })
  createPayment(ctx, { ...place, type: side.voucher, invoice_id: id, amount: 20 })
  const lines = getInvoiceReturnableItems(COMPANY, side, id).lines.map((line) => ({
    original_line_id: line.id,
    loose_quantity: 1,
  }))
  createReturn(ctx, side, { ...place, original_invoice_id: id, reason: 'تالف', lines })
}

// One employee with a record in each list of the staff screens, because their buttons stand in the rows.
for (const list of [DEPARTMENTS, POSITIONS]) createMaster(ctx, list, { name: 'المخبز' })
const shift = createWorkShift(ctx, { name: 'الصباح', start_time: '08:00', end_time: '16:00' })
const { id: employee_id } = createEmployee(ctx, {
  name: 'منى حسن',
  hire_date: '2025-01-01',
  shift_id: shift.id,
})
createAttendanceRecord(ctx, { employee_id, attendance_date: TODAY, check_in: '08:00' })
const leave_type_id = getLeaveTypes(ctx, {}).find(({ allow_negative_balance }) => allow_negative_balance)?.id
createLeaveRequest(ctx, { employee_id, leave_type_id, start_date: '2026-04-06' })

/** Adds a role that has the matching permissions. */
function addRole(id: string, fits: (permission: Permission) => boolean): string {
  insertRow('roles', { id, company_id: COMPANY, name: id, code: id })
  for (const permission of PERMISSIONS.filter(fits))
    insertRow('role_permissions', { id: `${id}_${permission.id}`, role_id: id, permission_id: permission.id })
  return id
}

/** The kind of record that a permission is for, such as `sales.collection.`. */
const kindOf = (permission: string): string => permission.slice(0, permission.lastIndexOf('.') + 1)
const KINDS = new Set(PERMISSIONS.map(({ id }) => kindOf(id)))
const OPENING_KEYS = SCREENS.flatMap(({ rights = [] }) => rights)
const opensScreen = (kind: string): boolean => OPENING_KEYS.some((key) => key.startsWith(kind))

/**
 * Users with a single task: each has all rights to one kind of record, and no others. The kinds that open no screen share
 * one user, whose screens are those of all users.
 */
const SPECIALISTS = [
  ...[...KINDS].filter(opensScreen).map((kind) => addRole(kind, ({ id }) => id.startsWith(kind))),
  addRole('no screen', ({ id }) => !opensScreen(kindOf(id))),
]
/** Writes everything, but does not see the records with which some forms begin. */
const WRITER = addRole(
  'writer',
  ({ id }) => !/^(accounting\.(account|journal)|(sales|purchasing)\.invoice)\.view$/.test(id),
)
const VIEWER = addRole('viewer', ({ action }) => action === 'view')
/** Writes documents, but may neither post them nor add products. */
const DRAFTER = addRole(
  'drafter',
  ({ id, action }) => ['view', 'create', 'edit'].includes(action) && id !== 'inventory.product.create',
)
const [ADMINISTRATOR = '', ...OTHER_ROLES] = [...SYSTEM_ROLES.map((role) => roleRow(role).id), ...SPECIALISTS]

/** The user of the only page, whose role the tests change. */
const USER = 'user_with_changing_role'
insertRow('users', {
  id: USER,
  company_id: COMPANY,
  name: USER,
  username: USER,
  email: USER,
  status: 'ACTIVE',
})
insertRow('user_roles', { id: USER, user_id: USER, role_id: ADMINISTRATOR })

const { url, api } = await startServer()
const walker = await openWalker(url, USER)
const { page } = walker
const screensOfAdministrator = await walker.openApplication()
// Writes may reach the server. To intercept them, the driver would have to pass on all other requests as well.
await page.unrouteAll()

/** Starts the application anew for a user with this role. Returns the addresses in the sidebar. */
async function changeRole(role: string): Promise<string[]> {
  db.run('UPDATE user_roles SET role_id = ? WHERE user_id = ?', role, USER)
  return page.evaluate(async () => {
    erpModules.resetFiscalRuntimeCaches()
    await initApp()
    await settled()
    return [...document.querySelectorAll<HTMLAnchorElement>('#sidebar-nav a')].map(({ hash }) => hash)
  })
}

/** Gets what the control that has opened the dialog calls on a click. */
type Visit = (opener: string) => unknown

/** Presses all matching controls, one after the other, and calls `visit` for the dialog that opens. */
async function pressMatching(selector: string, visit: Visit): Promise<void> {
  const offered = page.locator(selector)
  for (let i = 0; i < (await offered.count()); i++) {
    const opener = await offered.nth(i).getAttribute('data-act-click')
    await walker.press(offered.nth(i))
    await visit(opener ?? '[]')
    await walker.returnToTab()
  }
}

/**
 * Opens a screen and its parts: each tab with the dialogs of its toolbar and for its first row, then the dialogs of the
 * screen's head. `enter` is called before each part, and returns whether to open it.
 */
async function openScreen(screen: string, enter: (part: string) => boolean, visit: Visit): Promise<void> {
  const openers = '.view :is(.toolbar, tbody tr:first-child) [data-act-click*=Modal]'
  await walker.visitTabs(screen, () => pressMatching(openers, visit), enter)
  if (enter('head')) await pressMatching('.view .workspace-actions button', visit)
}

/** Opens the searches of a form, and returns the messages that the user lacks the right to a list. */
const findMissingLists = (): Promise<string[]> =>
  page.evaluate(async (searches) => {
    const shown = (): string[] => document.body.textContent.match(/تنقصك صلاحية[^.]*/g) ?? []
    const found = shown()
    for (const search of document.querySelectorAll<HTMLElement>(searches)) {
      search.click()
      await settled()
      found.push(...shown())
    }
    return found
  }, `${DIALOG} [role=combobox]`)

/**
 * Opens the dialog again for each right that suffices for it, but not for all of its buttons. A dialog that needs no right is
 * opened without any. Returns the forbidden buttons that are still offered. Only the page takes the administrator for a user
 * with a single right, the server does not.
 */
const findForbiddenButtons = (opener: string): Promise<string[]> =>
  page.evaluate(
    async ([opener, buttons, rights]) => {
      const isForbidden = (member: string) => erpModules[member]?.isAllowed?.() === false
      const offered = () =>
        [...document.querySelectorAll<HTMLElement>(buttons)].map(
          (button): string => JSON.parse(button.dataset.actClick ?? '[]')[1],
        )
      const [, dialog, args = []] = JSON.parse(opener)
      const all = offered()
      const own = { currentRoles, userPermissions }
      const found: string[] = []
      for (const right of erpModules[dialog]?.isAllowed ? rights : ['no right']) {
        Object.assign(globalThis, { currentRoles: [], userPermissions: [right] })
        if (isForbidden(dialog) || !all.some(isForbidden)) continue
        closeModal(true)
        erpModules[dialog]?.(...(args as never[]))
        await settled()
        for (const member of offered().filter(isForbidden)) found.push(`${dialog} with ${right}: ${member}`)
      }
      Object.assign(globalThis, own)
      return found
    },
    [opener, `${DIALOG} [data-act-click]`, PERMISSIONS.map(({ id }) => id)] as const,
  )

/** Whether the server refuses the user one of these requests. */
async function isAnyRefused(requests: Iterable<string>): Promise<boolean> {
  for (const request of requests) {
    const [method = '', path = ''] = request.split(' ')
    const { status } = await api(method, path, method === 'GET' ? undefined : {}, USER)
    if (status === 403) return true
  }
  return false
}

/**
 * First, an administrator opens all parts of all screens, and the test notes their requests. Each other role then opens only
 * the parts with a request that the server refuses to it. In all other parts, its page may send every request.
 */
it('pages offer each role only what the server allows, and forms with all their lists', async () => {
  let sent = new Set<string>()
  page.on('request', (request) => {
    const [, path] = request.url().split('/api/')
    if (path) sent.add(`${request.method()} ${path}`)
  })
  const refusals: string[] = []
  const noteMissingLists = async () => {
    for (const message of await findMissingLists()) refusals.push(`${page.url()}: ${message}`)
  }
  page.on('response', (answer) => {
    if (answer.status() === 403) refusals.push(`${page.url()}: ${answer.url()}`)
  })

  const checked = new Set<string>()
  const noteForbiddenButtons = async (opener: string) => {
    const [, dialog] = JSON.parse(opener)
    if (!checked.has(dialog)) refusals.push(...(await findForbiddenButtons(opener)))
    checked.add(dialog)
  }
  const requestsOf = new Map<string, Map<string, Set<string>>>()
  for (const screen of screensOfAdministrator) {
    const parts = new Map<string, Set<string>>()
    const enter = (part: string) => {
      sent = new Set()
      parts.set(part, sent)
      return true
    }
    enter('before the first tab')
    await openScreen(screen, enter, noteForbiddenButtons)
    requestsOf.set(screen, parts)
    // Otherwise the next screen would use the lists that this one has loaded.
    await page.evaluate(() => dispatchEvent(new Event('accounting:data-mutated')))
  }

  for (const role of OTHER_ROLES)
    for (const screen of await changeRole(role)) {
      const refused = new Set<string>()
      for (const [part, requests] of requestsOf.get(screen) ?? [])
        if (await isAnyRefused(requests)) refused.add(part)
      if (refused.size > 0) await openScreen(screen, (part) => refused.has(part), noteMissingLists)
    }
  assert.deepEqual(refusals, [])
})

/** Presses each kind of control on all pages, and in the dialogs that open. */
async function pressAll(screens: string[], pressed: (what: string) => Promise<unknown>): Promise<void> {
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
  for (const screen of screens)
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
  const faults: string[] = []
  const writes: string[] = []
  // All users may arrange their own dashboard.
  page.on('request', (request) => {
    if (request.method() !== 'GET' && !request.url().endsWith('/dashboard/preferences'))
      writes.push(request.url())
  })
  const forms = page.locator(SUBMIT).filter({ hasNotText: 'حفظ التفضيلات' })
  await pressAll(await changeRole(VIEWER), async (what) => {
    const toasts = await page.locator('.toast').evaluateAll((all) =>
      all.map((toast) => {
        toast.remove()
        return toast.textContent
      }),
    )
    const refusals = toasts.filter((text) => text?.includes('لا تمتلك الصلاحية'))
    const found = [...writes.splice(0), ...refusals, ...(await forms.allInnerTexts())]
    faults.push(...found.map((fault) => `${what}: ${fault}`))
  })
  assert.deepEqual(faults, [])
})

it('offers only to save a draft to a user who may not post', async () => {
  await changeRole(DRAFTER)
  for (const [screen, calls] of [
    ['#/sales', ['openCreateSalesInvoiceModal', 'openCreateSalesReturnModal']],
    ['#/purchasing', ['openCreatePurchaseInvoiceModal', 'openCreatePurchaseReturnModal']],
    ['#/inventory', ['openStockReceiptModal', 'openStockIssueModal']],
    ['#/accounting', ['openAddOpeningJournalEntryModal', 'openAddAdjustmentJournalEntryModal']],
  ] as const) {
    await walker.open(screen)
    for (const call of calls) {
      await walker.press(page.locator(`${SCREEN} [data-act-click*=${call}]`))
      const labels = await page.locator(SUBMIT).allInnerTexts()
      assert.deepEqual(
        [call, labels.length, labels.every((label) => label.includes('مسودة'))],
        [call, 1, true],
      )
      await walker.returnToTab()
    }
  }
})

it('offers no returns to a user who cannot see invoices, and no merging of accounts without the accounts', async () => {
  await changeRole(WRITER)
  for (const [screen, offered, hidden] of [
    ['#/sales', 'openCreateSalesInvoiceModal', 'openCreateSalesReturnModal'],
    ['#/purchasing', 'openCreatePurchaseInvoiceModal', 'openCreatePurchaseReturnModal'],
    ['#/accounting', 'openAddJournalEntryModal', 'openMergeAccountsModal'],
  ] as const) {
    await walker.open(screen)
    const count = (call: string) => page.locator(`${SCREEN} [data-act-click*=${call}]`).count()
    assert.deepEqual([screen, (await count(offered)) > 0, await count(hidden)], [screen, true, 0])
  }
})

it('tells a user who finds no product and may not add one whom to ask', async () => {
  await changeRole(DRAFTER)
  await walker.open('#/sales')
  await walker.press(page.locator(`${SCREEN} [data-act-click*=openCreateSalesInvoiceModal]`))
  await page.locator('#sinv-product-search').fill('شيء لا يبيعه أحد')
  await waitForValue(() => page.locator('.picker-empty').allInnerTexts(), /اطلب إضافة الصنف من مدير الشركة/)
})
