import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import '../../../tests/documentKinds.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import type { Cursor } from '../../db/longList.ts'
import { insertRow } from '../../db/rows.ts'
import { recomputeStockDays } from '../../db/stockDays.ts'
import { insertAccount } from '../../ledger/chart/accounts.ts'
import { insertEntry } from '../../ledger/journal/writer.ts'
import { getStockMove } from './detail.ts'
import { getProductLedger, type LedgerOptions } from './ledger.ts'
import { getWarehouseMovementReport, type MovementFilters, reportedMoves } from './movementReport.ts'
import { createStockMove, type StockMoveData } from './recording.ts'

const ctx = ctxOf()
const [MAIN, SHOP, TEA, SALT] = ['wh_main', 'wh_shop', 'prd_tea', 'prd_salt']

const company = { company_id: COMPANY }
const tables = `stock_moves warehouse_documents sales_invoices purchase_invoices customers production_orders products
  warehouses accounts`

beforeEach(() => {
  clearCalendar()
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  addYear(2026, { is_active: 1 })
  insertRow('warehouses', { ...company, id: MAIN, code: 'M', name: 'الرئيسي', is_default: 1 })
  insertRow('warehouses', { ...company, id: SHOP, code: 'S', name: 'المعرض' })
  insertRow('products', { ...company, id: TEA, name: 'شاي', sku: 'TEA', unit: 'kg', cost_price: 3 })
  insertRow('products', { ...company, id: SALT, name: 'ملح', cost_price: 10 })
  insertRow('customers', { ...company, id: 'cust_1', name: 'سارة' })
  const invoice = { ...company, invoice_number: 'INV-7', invoice_date: '2026-03-02', total_amount: 50 }
  insertRow('sales_invoices', { ...invoice, id: 'sinv_1', customer_id: 'cust_1', status: 'VOID' })
  insertRow('purchase_invoices', { ...invoice, id: 'pinv_1', status: 'POSTED' })
  insertRow('production_orders', {
    ...company,
    id: 'po_1',
    order_number: 'PRD-1',
    product_id: TEA,
    status: 'X',
  })
})

const move = (type: string, quantity: number, data: StockMoveData = {}) =>
  createStockMove(ctx, { type, quantity, productId: TEA, date: '2026-03-01', ...data }).id
const by = (referenceType: string, referenceId?: string) => ({ referenceType, referenceId })

describe('the details of a stock move', () => {
  const shown = (id: string) => {
    const detail = getStockMove(COMPANY, id)
    return [detail?.type_label, detail?.direction, detail?.balance_before, detail?.balance_after]
  }

  it('show the balance of the warehouse before and after it', () => {
    const [received, counted] = [move('IN', 10), move('ADJUSTMENT', 4)]
    const moved = move('TRANSFER', 1, { destinationWarehouseId: SHOP })
    const backdated = move('IN', 2, { date: '2026-02-01' })
    assert.deepEqual(shown(received), ['إضافة واردة إلى المستودع', 'IN', 2, 12])
    assert.deepEqual(shown(counted), ['تسوية جردية', 'OUT', 12, 4])
    assert.equal(getStockMove(COMPANY, counted)?.quantity, 8)
    assert.deepEqual(shown(moved), ['تحويل بين المستودعات', 'OUT', 4, 3])
    assert.deepEqual(shown(backdated), ['إضافة واردة إلى المستودع', 'IN', 0, 2])
    assert.equal(getStockMove(COMPANY, 'SM-00002')?.id, counted)
    assert.equal(getStockMove(COMPANY, 'SM-9'), undefined)
  })

  it('name its document if pages can open it', () => {
    move('IN', 100)
    const receipt = { ...company, doc_type: 'RECEIPT', status: 'POSTED' }
    insertRow('warehouse_documents', { ...receipt, id: 'wdoc_1', document_number: 'WD-1' })
    insertRow('warehouse_documents', {
      ...receipt,
      id: 'wdoc_2',
      document_number: 'WD-2',
      reversal_document_id: 'wdoc_1',
    })
    const cases: [StockMoveData, string, (string | undefined)[] | null][] = [
      [
        by('SALES_INVOICE', 'sinv_1'),
        'صرف بضاعة لمبيعات (فاتورة مبيعات)',
        ['فاتورة مبيعات', 'ملغاة', 'سارة'],
      ],
      [by('SALES_INVOICE_EDIT', 'sinv_1'), 'صرف منصرف من المستودع', ['فاتورة مبيعات', 'ملغاة', 'سارة']],
      [
        by('SALES_INVOICE_CANCEL', 'sinv_1'),
        'إرجاع بضاعة مبيعات ملغاة إلى المستودع',
        ['فاتورة مبيعات ملغاة', 'ملغاة', 'سارة'],
      ],
      [
        by('PURCHASE_INVOICE', 'pinv_1'),
        'استلام بضاعة مشتريات (فاتورة مشتريات)',
        ['فاتورة مشتريات', 'مرحلة ومعتمدة', 'مورد عام'],
      ],
      [
        by('WAREHOUSE_DOCUMENT', 'wdoc_1'),
        'إذن استلام وارد (سند مخزني)',
        ['إذن إضافة / استلام مخزني', 'مرحل ومقيد بالدفاتر', undefined],
      ],
      [
        by('WAREHOUSE_DOCUMENT', 'wdoc_2'),
        'إذن استلام وارد (سند مخزني)',
        ['إذن إضافة / استلام مخزني', 'معكوس/ملغي', undefined],
      ],
      [
        by('PRODUCTION_RETURN', 'po_1'),
        'إرجاع مواد متبقية من أمر إنتاج',
        ['إرجاع مواد متبقية من التشغيل', 'X', 'المنتج التام: شاي (TEA)'],
      ],
      [by('OPENING', 'je_1'), 'رصيد مخزني افتتاحي', ['رصيد مخزني افتتاحي', 'معتمد ومقيد بالرصيد', undefined]],
      [by('SALES_INVOICE', 'sinv_x'), 'صرف بضاعة لمبيعات (فاتورة مبيعات)', null],
      [by('SALES_RETURN', 'sr_1'), 'صرف منصرف من المستودع', null],
    ]
    for (const [reference, label, source] of cases) {
      const detail = getStockMove(COMPANY, move('OUT', 1, reference))
      const document = detail?.source_document
      assert.equal(detail?.type_label, label)
      assert.deepEqual(document && [document.type_label, document.status_label, document.party_name], source)
    }
  })
})

describe('the ledger of a product', () => {
  const ledger = (options: LedgerOptions = {}) => getProductLedger(COMPANY, TEA, options)
  const rows = async (options?: LedgerOptions) =>
    (await ledger(options)).movements.map((row) => [
      row.in_quantity,
      row.out_quantity,
      row.running_balance,
      row.warehouse_name,
      row.reference_doc,
    ])

  it('lists moves with their balances, for all warehouses or for one', async () => {
    move('IN', 10, by('OPENING'))
    move('OUT', 2, by('SALES_INVOICE', 'sinv_1'))
    move('TRANSFER', 3, { destinationWarehouseId: SHOP, ...by('TRANSFER') })
    move('ADJUSTMENT', 4)
    const [main, between] = ['الرئيسي', 'الرئيسي ➔ المعرض']
    assert.deepEqual(await rows(), [
      [10, 0, 10, main, 'رصيد افتتاحي'],
      [0, 2, 8, main, 'فاتورة مبيعات (INV-7)'],
      [0, 0, 8, between, 'تحويل (SM-00003)'],
      [0, 1, 7, main, 'MANUAL'],
    ])
    assert.deepEqual(await rows({ warehouseId: SHOP }), [[3, 0, 3, between, 'تحويل (SM-00003)']])
    assert.equal((await ledger()).movements[1]?.party_name, 'سارة')
    assert.deepEqual((await ledger()).summary, {
      openingBalance: 0,
      totalIncoming: 10,
      totalOutgoing: 3,
      netChange: 7,
      closingBalance: 7,
    })
    // Although its invoice is void, the issue still counts, because no move has reversed it yet.
    assert.equal((await ledger({ warehouseId: MAIN })).product.current_stock, 4)
  })

  it('covers the viewed fiscal year by default, or other years and days on request', async () => {
    addYear(2025)
    move('IN', 5, { date: '2025-06-01' })
    move('IN', 1, { date: '2026-01-15' })
    move('IN', 2, { date: '2026-02-15' })
    const scope = async (options: LedgerOptions) => {
      const { filters, summary, movements } = await ledger(options)
      return [filters.startDate, filters.endDate, summary.openingBalance, movements.length]
    }
    assert.deepEqual(await scope({}), ['2026-01-01', '2026-12-31', 0, 2])
    assert.deepEqual(await scope({ year: '2025' }), ['2025-01-01', '2025-12-31', 0, 1])
    assert.deepEqual(await scope({ year: '2019' }), ['2026-01-01', '2026-12-31', 0, 2])
    assert.deepEqual(await scope({ year: '2026', startDate: '2026-02-01' }), [
      '2026-01-01',
      '2026-12-31',
      0,
      2,
    ])
    assert.deepEqual(await scope({ startDate: '2026-02-01' }), ['2026-02-01', null, 1, 1])
    assert.deepEqual(await scope({ fiscalYearId: 'ALL', startDate: '2026-02-01' }), [
      '2026-02-01',
      null,
      6,
      1,
    ])
    await assert.rejects(
      () => ledger({ startDate: '2026-02-01', endDate: '2026-01-01' }),
      /لا يمكن أن يكون قبل/,
    )
    await assert.rejects(() => ledger({ warehouseId: 'wh_x' }), { message: 'المستودع المحدد غير موجود.' })
  })
})

describe('the movement report', () => {
  const report = (filters?: MovementFilters) => getWarehouseMovementReport(COMPANY, filters)

  /** Checks that the opening quantity and all columns add up to the closing quantity. */
  function assertAddsUp({ summary }: Awaited<ReturnType<typeof report>>): void {
    const expected =
      summary.opening_quantity +
      summary.inbound_quantity -
      summary.outbound_quantity +
      summary.transfers_in_quantity -
      summary.transfers_out_quantity +
      summary.adjustments_quantity +
      summary.returns_quantity
    assert.ok(Math.abs(summary.closing_quantity - expected) < 1e-9, JSON.stringify(summary))
  }

  function fill(): void {
    move('IN', 10, { unitCost: 2.345, ...by('OPENING'), date: '2026-01-10' })
    move('IN', 20, { productId: SALT, warehouseId: SHOP })
    move('OUT', 3, { unitCost: 2.345, ...by('SALES_INVOICE', 'sinv_1'), notes: 'بدل مرتجع' })
    move('IN', 1, by('SALES_RETURN'))
    move('OUT', 1, { notes: 'مرتجع للمورد' })
    move('TRANSFER', 2, { destinationWarehouseId: SHOP, notes: 'مرتجع من المعرض' })
    move('ADJUSTMENT', 6, { date: '2026-04-01' })
    move('ADJUSTMENT', 18, { productId: SALT, warehouseId: SHOP, unitCost: 0, date: '2026-04-01' })
  }

  it('assigns every move to a category', async () => {
    fill()
    const rows = async (filters: MovementFilters) =>
      (await report(filters)).movements.map((row) => [
        row.type_category,
        row.change_quantity,
        row.running_quantity,
      ])
    assert.deepEqual(await rows({}), [
      ['OPENING', 10, 10],
      ['INBOUND', 20, 30],
      ['OUTBOUND', -3, 27],
      ['RETURN_IN', 1, 28],
      ['RETURN_OUT', -1, 27],
      ['TRANSFER_INTERNAL', 0, 27],
      ['ADJUSTMENT', 1, 28],
      ['ADJUSTMENT', -2, 26],
    ])
    assert.deepEqual(await rows({ warehouseId: SHOP, productId: TEA }), [['TRANSFER_IN', 2, 2]])
    const { summary } = await report()
    assert.deepEqual([summary.transfers_in_quantity, summary.transfers_out_quantity], [2, 2])
    assert.deepEqual([summary.returns_quantity, summary.adjustments_value], [0, -17.65])
    assert.equal((await report({ warehouseId: SHOP })).movements[1]?.type_label, 'تحويل وارد من الرئيسي')
  })

  it('adds up for every warehouse, product and range of days', async () => {
    fill()
    for (const warehouseId of ['ALL', MAIN, SHOP])
      for (const productId of [undefined, TEA, SALT])
        for (const dateFrom of [undefined, '2026-02-01', '2026-04-01', '2026-05-01']) {
          assertAddsUp(await report({ warehouseId, productId, dateFrom }))
        }
    const march = (await report({ dateFrom: '2026-02-01', dateTo: '2026-03-31' })).summary
    const april = (await report({ dateFrom: '2026-04-01' })).summary
    assert.equal(march.opening_value, 23.45)
    assert.deepEqual(
      [april.opening_quantity, april.opening_value],
      [march.closing_quantity, march.closing_value],
    )
    await assert.rejects(
      () => report({ dateFrom: '2026-04-02', dateTo: '2026-04-01', warehouseId: 'x' }),
      /بداية الفترة/,
    )
    await assert.rejects(() => report({ warehouseId: 'wh_x' }), { message: 'المستودع المحدد غير موجود.' })
    await assert.rejects(() => report({ productId: 'prd_x' }), { message: 'المنتج المحدد غير موجود.' })
  })

  function receive(times: number): void {
    db.run(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
       INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id, type, quantity, move_date)
       SELECT 'busy_' || i, ?, 'B-' || i, ?, ?, 'IN', 1, DATE('2026-01-01', (i * 37 % 300) || ' days') FROM n`,
      times,
      COMPANY,
      TEA,
      MAIN,
    )
    recomputeStockDays(db)
  }

  it('returns totals without moves on request, and the same moves as a long list', async () => {
    fill()
    receive(2000)
    const march = { dateFrom: '2026-02-01', dateTo: '2026-03-31' }
    for (const filters of [{}, march, { warehouseId: SHOP }, { productId: SALT }, { fiscalYearId: 'ALL' }]) {
      const { movements, ...sums } = await report(filters)
      assert.deepEqual(await report({ ...filters, sumsOnly: true }), { ...sums, movements: [] })
      const list = reportedMoves(COMPANY, filters)
      assert.deepEqual(list.all(), movements)
      // Read the parts one by one, as a page does.
      const parts: object[] = []
      for (let next: Cursor | undefined, isFirst = true; isFirst || next; isFirst = false) {
        const [part] = list.parts(next)
        parts.push(...(part?.rows ?? []))
        next = part?.next
      }
      assert.deepEqual(parts, movements)
    }
  })

  it('lists each of thousands of moves once, in order of date', async () => {
    receive(6500)
    const { movements, summary } = await report()
    const days = movements.map((row) => row.move_date)
    assert.deepEqual([new Set(movements.map(({ id }) => id)).size, summary.inbound_quantity], [6500, 6500])
    assert.deepEqual(days, days.toSorted())
    assert.equal(movements.at(-1)?.running_quantity, 6500)
  })

  it('compares the value of the stock with the inventory accounts', async () => {
    const account = { type: 'ASSET', category: 'CURRENT_ASSET' } as const
    const group = insertAccount(COMPANY, { ...account, code: '123', name_ar: 'المخزون', is_parent: 1 })
    const [main, shop] = ['123000', '123001'].map((code) =>
      insertAccount(COMPANY, { ...account, code, name_ar: code, parent_id: group.id }),
    )
    const equity = { code: '211', name_ar: 'رأس المال', type: 'EQUITY', category: null } as const
    const capital = insertAccount(COMPANY, equity)
    db.run('UPDATE warehouses SET account_id = IIF(id = ?, ?, ?)', MAIN, main?.id, shop?.id)
    // The value of manual moves, and which causes the note names: manual moves, manual journal entries.
    const byHand = async (filters: MovementFilters) => {
      const { manual_moves_value, notes } = (await report(filters)).reconciliation
      return [manual_moves_value, notes.includes('حركات يدوية'), notes.includes('قيود يدوية')]
    }
    move('IN', 10)
    assert.deepEqual(await byHand({}), [30, true, false])
    insertEntry(
      {
        company_id: COMPANY,
        entry_number: 'JE-1',
        date: '2026-03-01',
        description: '',
        reference_type: 'MANUAL',
        created_by: null,
      },
      [
        { account_id: main?.id ?? '', debit: 30.04 },
        { account_id: shop?.id ?? '', debit: 20 },
        { account_id: capital.id, credit: 50.04 },
      ],
    )
    const facts = async (filters: MovementFilters) => {
      const { gl_account_code, gl_account_balance, discrepancy, is_reconciled } = (await report(filters))
        .reconciliation
      return [gl_account_code, gl_account_balance, discrepancy, is_reconciled]
    }
    assert.deepEqual(await facts({}), ['123', 50.04, -20.04, false])
    assert.deepEqual(await facts({ warehouseId: MAIN }), ['123000', 30.04, -0.04, true])
    assert.deepEqual(await facts({ warehouseId: SHOP }), ['123001', 20, -20, false])
    assert.deepEqual(await byHand({}), [30, true, true])
    assert.deepEqual(await byHand({ warehouseId: SHOP }), [0, false, false])
    move('TRANSFER', 4, { destinationWarehouseId: SHOP })
    move('ADJUSTMENT', 1)
    assert.deepEqual(await byHand({}), [15, true, true])
    assert.deepEqual(await byHand({ warehouseId: SHOP }), [12, true, true])
    move('ADJUSTMENT', 10)
    clearCalendar()
    assert.deepEqual(await facts({ warehouseId: MAIN }), ['123000', 30.04, -0.04, true])
  })

  it('does not attribute rounding differences of many manual counts to manual journal entries', async () => {
    for (let i = 1; i <= 40; i++) {
      insertRow('products', { ...company, id: `prd_${i}`, name: 'توابل', cost_price: 0.333 })
      move('ADJUSTMENT', 1, { productId: `prd_${i}` })
    }
    const { discrepancy, manual_moves_value, notes } = (await report()).reconciliation
    assert.deepEqual([discrepancy, manual_moves_value, notes.includes('قيود يدوية')], [13.2, 13.32, false])
  })
})
