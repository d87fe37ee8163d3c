import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addEntry, addYear, clearCalendar } from '../../tests/fiscal.ts'
import { CLERK, COMPANY, ctxOf, TODAY } from '../../tests/harness.ts'
import { recomputeAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { getDashboardMetrics } from './dashboard.ts'
import { saveUserDashboardPreferences } from './preferences.ts'
import { WIDGET_CATALOG } from './widgets.ts'

const ALL = WIDGET_CATALOG.map(({ id }) => id)
const admin = ctxOf()

/** The dashboard of a user with only these roles and permissions. */
function dashboardOf({ roles = [], keys = [] }: { roles?: string[]; keys?: string[] }) {
  const { user } = ctxOf(CLERK)
  const held = roles.map((code) => ({ code }))
  return getDashboardMetrics(COMPANY, {
    user: { ...user, is_super_admin: 0 },
    roles: held,
    permissions: keys,
    clientLocalDate: TODAY,
  })
}

beforeEach(() => {
  clearCalendar()
  for (const table of ['notifications', 'user_dashboard_preferences', 'products', 'accounts'])
    db.run(`DELETE FROM ${table}`)
  addYear(2026, { is_active: 1 })
})

describe('the dashboard', () => {
  it('shows only what the roles and permissions of the user allow', async () => {
    const shown = async (who: Parameters<typeof dashboardOf>[0]) => {
      const { widgets, counts, quickActions } = await dashboardOf(who)
      return [widgets.map(({ id }) => id), Object.keys(counts), quickActions.map(({ id }) => id)]
    }
    const everything = [
      'customers',
      'salesInvoices',
      'suppliers',
      'purchaseInvoices',
      'products',
      'warehouses',
      'journalEntries',
      'employees',
    ]
    assert.deepEqual(await shown({}), [[], [], []])
    assert.deepEqual(await shown({ roles: ['GENERAL_MANAGER'] }), [ALL, everything, []])
    assert.deepEqual(await shown({ roles: ['AUDITOR'] }), [
      ['warehouse_valuation', 'accounting_cash_on_hand', 'accounting_bank_balances'],
      everything,
      [],
    ])
    assert.deepEqual(await shown({ roles: ['WAREHOUSE'] }), [
      ['warehouse_valuation', 'warehouse_low_stock', 'warehouse_pending_docs'],
      ['products', 'warehouses'],
      [],
    ])
    assert.deepEqual((await shown({ keys: ['accounting.report.view'] }))[0], [
      'sales_revenue',
      'sales_receivables',
      'accounting_cash_on_hand',
      'accounting_bank_balances',
      'accounting_payables',
      'accounting_operating_expenses',
      'manufacturing_wip_balance',
    ])
    assert.deepEqual((await shown({ keys: ['sales.invoice.create'] }))[2], [
      'create_sales_invoice',
      'create_customer_receipt',
    ])
    const { widgets, quickActions, userRoleSummary } = await getDashboardMetrics(COMPANY, admin)
    assert.deepEqual([widgets.length, quickActions.length], [13, 10])
    assert.deepEqual(userRoleSummary.roles, ['COMPANY_ADMIN'])
  })

  it('points to balances, goods and invoices of last year until they are brought forward', async () => {
    addYear(2025)
    const add = (table: string, row: Row) => insertRow(table, { id: 'left', company_id: COMPANY, ...row })
    add('accounts', { code: '122001', name_ar: 'مكتبة الأمل', type: 'ASSET' })
    add('customers', { code: 'C1', name: 'مكتبة الأمل', account_id: 'left' })
    add('products', { name: 'دفتر' })
    add('stock_moves', { product_id: 'left', type: 'IN', quantity: 3, move_date: '2025-06-01' })
    const invoice = { invoice_number: 'left', invoice_date: '2025-06-01', status: 'POSTED' }
    add('sales_invoices', { ...invoice, total_amount: 500, remaining_amount: 500 })
    add('journal_entries', { entry_number: 'left', date: '2025-06-01', status: 'POSTED' })
    insertRow('journal_lines', { id: 'left', entry_id: 'left', account_id: 'left', debit: 500 })
    recomputeAccountDays(db)
    recomputeStockDays(db)
    const subtitles = async () => {
      const { year, widgets } = await getDashboardMetrics(COMPANY, admin)
      const asked = [
        'sales_receivables',
        'sales_pending_invoices',
        'warehouse_valuation',
        'accounting_payables',
      ]
      const notes = asked.map((id) => widgets.find((widget) => widget.id === id)?.data)
      return [year?.lacksOpening, ...notes.map((note) => note && 'subtitleAr' in note && note.subtitleAr)]
    }
    const unpaid = 'بقيت فواتير غير مسددة من سنوات سابقة'
    const goods = 'بضاعة السنة السابقة لم تُدخل إلى هذه السنة بعد'
    const nothingOwed = 'لا توجد مستحقات معلقة للموردين'
    const owed = 'أرصدة السنة السابقة لم تُدخل إلى هذه السنة بعد'
    assert.deepEqual(await subtitles(), [true, owed, unpaid, goods, nothingOwed])
    // An opening entry can leave out the customer.
    addEntry('2026-01-01', { id: 'opening', reference_type: 'OPENING' })
    assert.deepEqual(await subtitles(), [false, owed, unpaid, goods, nothingOwed])
    insertRow('journal_lines', { id: 'opened', entry_id: 'opening', account_id: 'left', debit: 500 })
    recomputeAccountDays(db)
    // Restocking part of it makes the stock value differ from zero.
    db.run('UPDATE products SET cost_price = 5')
    add('stock_moves', { id: 'new', product_id: 'left', type: 'IN', quantity: 1, move_date: '2026-01-05' })
    recomputeStockDays(db)
    assert.deepEqual(await subtitles(), [false, 'أرصدة فواتير مستحقة التحصيل', unpaid, goods, nothingOwed])
    for (const table of ['stock_moves', 'sales_invoices', 'journal_lines', 'customers'])
      db.run(`DELETE FROM ${table}`)
  })

  it('alerts with the number of affected records, and notifies of low stock', async () => {
    insertRow('products', { id: 'rice', company_id: COMPANY, name: 'أرز' })
    for (const day of ['2026-01-01', '2026-02-01', '2025-02-01']) addEntry(day, { status: 'DRAFT' })
    addYear(2025)
    for (const day of ['2025-12-31', '2026-01-01'])
      insertRow('purchase_invoices', {
        id: day,
        company_id: COMPANY,
        invoice_number: day,
        invoice_date: day,
        status: 'DRAFT',
      })
    const { alerts, kpis, isCleanState } = await getDashboardMetrics(COMPANY, admin)
    assert.deepEqual(
      alerts.map(({ titleAr, link }) => [titleAr, link]),
      [
        ['يوجد 1 صنف وصل إلى حد إعادة الطلب الأدنى أو نفد.', '#/inventory/stock'],
        ['يوجد 2 قيد يومية بانتظار الترحيل والاعتماد المحاسبي.', '#/accounting/journal'],
        [
          'يوجد 1 مسودة من فواتير السنة السابقة ومردوداتها لا تظهر في قوائم هذه السنة، ولا يُقيد ما دُفع معها قبل ترحيلها.',
          '#/accounting/periods',
        ],
      ],
    )
    assert.equal(Object.keys(kpis).length, 8)
    assert.equal(isCleanState, false)
    assert.ok(db.get("SELECT 1 FROM notifications WHERE dedup_key = 'LOW_STOCK_rice'"))
    assert.deepEqual((await dashboardOf({ roles: ['PRODUCTION', 'SALES'] })).alerts, [])
  })

  it('follows the order of the user and leaves out hidden widgets', async () => {
    saveUserDashboardPreferences(admin, [
      { widget_id: 'accounting_payables', is_visible: true, sort_order: -1 },
      { widget_id: 'sales_revenue', is_visible: false, sort_order: 500 },
      { widget_id: 'sales_receivables', is_visible: true, sort_order: 30 },
    ])
    const { widgets, allAuthorizedWidgets, kpis } = await getDashboardMetrics(COMPANY, admin)
    assert.deepEqual(
      widgets.slice(0, 3).map(({ id }) => id),
      ['accounting_payables', 'sales_receivables', 'sales_pending_invoices'],
    )
    const { id, isVisible, sortOrder } = allAuthorizedWidgets.at(-1) ?? {}
    assert.deepEqual([id, isVisible, sortOrder], ['sales_revenue', false, 500])
    assert.ok(!widgets.some((widget) => widget.id === 'sales_revenue') && !('monthlyRevenue' in kpis))
  })

  it('shows the other figures if one fails, and hides the reason from the user', async (t) => {
    const log = t.mock.method(console, 'error', () => {})
    db.run('ALTER TABLE expenses RENAME TO expenses_away')
    t.after(() => db.run('ALTER TABLE expenses_away RENAME TO expenses'))
    const { widgets, kpis } = await getDashboardMetrics(COMPANY, admin)
    const failed = widgets.filter(({ data }) => 'error' in data)
    assert.deepEqual(
      failed.map(({ id, data }) => [id, data]),
      [['accounting_operating_expenses', { value: 0, error: 'تعذر حساب هذا المؤشر.' }]],
    )
    assert.deepEqual([widgets.length, kpis.operatingExpenses, log.mock.callCount()], [13, 0, 1])
  })

  it('reads no journal lines and does not change account balances', async (t) => {
    insertRow('accounts', {
      id: 'acc_x',
      company_id: COMPANY,
      code: '121000',
      name_ar: 'خزينة',
      type: 'ASSET',
      category: 'CASH',
      balance: 7,
    })
    addEntry('2026-02-01', { id: 'je_x' })
    insertRow('journal_lines', { id: 'jl_x', entry_id: 'je_x', account_id: 'acc_x', debit: 40 })
    recomputeAccountDays(db)
    const all = t.mock.method(db.getDatabase(), 'all')
    const { kpis } = await getDashboardMetrics(COMPANY, admin)
    const ofLines = all.mock.calls.filter(({ arguments: [sql] }) => sql.includes('journal_lines'))
    assert.deepEqual([kpis.cashOnHand, ofLines.length], [40, 0])
    assert.equal(db.get("SELECT balance FROM accounts WHERE id = 'acc_x'")?.balance, 7)
  })

  it('returns a summary of the company without a viewer', () => {
    addEntry('2026-02-01', { reference_type: 'SALES' })
    const { kpis, counts, isCleanState } = getDashboardMetrics(COMPANY)
    assert.deepEqual(Object.values(kpis), Array(8).fill(0))
    assert.deepEqual([counts.journalEntries, counts.branches, isCleanState], [1, 1, true])
  })
})
