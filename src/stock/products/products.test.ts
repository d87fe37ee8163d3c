import assert from 'node:assert/strict'
import { beforeEach, describe, it, mock } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ADMIN, COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY } from '../../../tests/harness.ts'
import { hideCosts } from '../../access/hiddenFields.ts'
import { setProtectionPassword, switchProtection } from '../../access/protection.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { createStockMove } from '../moves/recording.ts'
import { type BillCosting, registerBillCosting } from './billCosting.ts'
import { createProduct } from './creation.ts'
import { getLowStockProducts } from './lowStock.ts'
import { convertProductUnit, deleteProduct, toggleProductActive, updateProduct } from './maintenance.ts'
import { getProduct, getProducts } from './products.ts'

const ctx = ctxOf()
const [MAIN, SHOP, THEIRS] = ['wh_main', 'wh_shop', 'wh_theirs']

beforeEach(() => {
  clearCalendar()
  const tables = `stock_moves sales_invoice_lines sales_invoices bom_items boms warehouse_document_items
    warehouse_documents products warehouses accounts audit_logs`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  registerBillCosting(undefined)
  seedDefaultAccounts(COMPANY)
  createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
  insertRow('warehouses', { id: MAIN, company_id: COMPANY, code: 'M', name: 'الرئيسي', is_default: 1 })
  insertRow('warehouses', { id: SHOP, company_id: COMPANY, code: 'S', name: 'المعرض' })
  insertRow('warehouses', { id: THEIRS, company_id: OTHER_COMPANY, code: 'T', name: 'الدلتا' })
})

const create = (data: RequestData = {}) => createProduct(ctx, { name: 'مسمار', ...data })
const move = (productId: string, quantity: number, warehouseId = MAIN, date = '2026-02-01') =>
  createStockMove(ctx, { productId, quantity, warehouseId, date, type: 'IN' })

describe('a new product', () => {
  it('is read from the form, with defaults for unreadable values', () => {
    const created = create({
      name: ' مسمار ',
      barcode: ' 622 ',
      unit: 'كيلو',
      item_type: 'raw_material',
      cost_price: '2.5',
      sale_price: 'abc',
      category: ' ',
      manufacturingNotes: 'صلب',
    })
    const { name, sku, barcode, unit, item_type, cost_price, sale_price, min_quantity } = created
    assert.deepEqual(
      { name, sku, barcode, unit, item_type, cost_price, sale_price, min_quantity },
      {
        name: 'مسمار',
        sku: 'PRD-0001',
        barcode: '622',
        unit: 'kg',
        item_type: 'RAW_MATERIAL',
        cost_price: 2.5,
        sale_price: 0,
        min_quantity: 0,
      },
    )
    assert.deepEqual([created.category, created.manufacturing_notes], [null, 'صلب'])
    assert.deepEqual([create({ item_type: 'x' }).item_type, created.is_active], ['FINISHED_GOODS', 1])
  })

  it('is refused with negative prices or quantities, or with less than one piece in a pack', () => {
    const stored = create({ pack_unit: 'كرتونة', pieces_per_pack: 12 })
    const pack = { pack_unit: 'كرتونة', pieces_per_pack: 12 }
    const amounts = ['cost_price', 'sale_price', 'min_quantity', 'pack_sale_price', 'pack_cost_price']
    const wrong: RequestData[] = [
      ...amounts.map((name) => ({ ...pack, [name]: '-5' })),
      { pieces_per_pack: 0.5 },
    ]
    for (const data of [...wrong, { stock_quantity: -5 }])
      assert.throws(() => create(data), /سالب|موجب|أقل من واحد/, JSON.stringify(data))
    for (const data of wrong)
      assert.throws(() => updateProduct(ctx, stored.id, data), /سالب|موجب|أقل من واحد/, JSON.stringify(data))
  })

  it('needs unique codes; a generated code is raised until it is free', () => {
    const [first] = [create(), create(), create({ sku: 'PRD-0004', barcode: '622' })]
    deleteProduct(ctx, first?.id ?? '')
    assert.equal(create().sku, 'PRD-0003')
    assert.equal(create().sku, 'PRD-0005')
    assert.throws(() => create({ name: ' ' }), { message: 'اسم المنتج أو الخدمة مطلوب.' })
    assert.throws(() => create({ sku: ' PRD-0004 ' }), /"PRD-0004" مستخدم بالفعل/)
    assert.throws(() => create({ barcode: '622' }), /"622" مستخدم بالفعل/)
    createProduct(ctxOf(OTHER_ADMIN), { name: 'غيره', sku: 'PRD-0004', barcode: '622' })
  })

  const packs: [RequestData, packed: [string | null, number, number | null, number | null]][] = [
    [{ pack_unit: 'كرتونة', pieces_per_pack: '12' }, ['كرتونة', 12, 36, null]],
    [{ pack_unit: 'كرتونة', pieces_per_pack: 12, cost_price: 1.111 }, ['كرتونة', 12, 36, 13.33]],
    [{ pack_unit: 'كرتونة', pieces_per_pack: 12, pack_sale_price: '30' }, ['كرتونة', 12, 30, null]],
    [{ pack_unit: 'كرتونة', pack_sale_price: 30 }, [null, 1, null, null]],
    [{ pieces_per_pack: 12 }, [null, 1, null, null]],
  ]
  for (const [data, expected] of packs) {
    it(`with ${JSON.stringify(data)} is packed as ${JSON.stringify(expected)}`, () => {
      const { pack_unit, pieces_per_pack, pack_sale_price, pack_cost_price } = create({
        sale_price: 3,
        ...data,
      })
      assert.deepEqual([pack_unit, pieces_per_pack, pack_sale_price, pack_cost_price], expected)
    })
  }
})

describe('opening stock', () => {
  it('is stored and booked, and its move and entry refer to each other', () => {
    const data = {
      cost_price: 2.5,
      stock_quantity: '10',
      opening_date: '2026-01-05',
      warehouse_ids: [THEIRS, SHOP],
    }
    const product = create({ sku: 'N-1', ...data })
    assert.deepEqual(
      [product.stock_quantity, product.raw_stock_quantity, product.warehouse_ids],
      [10, 10, [SHOP]],
    )
    const entry = db.get(
      `SELECT entry.date, entry.status, entry.description, entry.reference_id = move.id AS is_linked,
         move.unit_cost, move.move_date FROM stock_moves move JOIN journal_entries entry ON entry.id = move.reference_id`,
    )
    const lines = db.all('SELECT debit, credit, memo, account_id FROM journal_lines ORDER BY debit DESC')
    assert.deepEqual(entry, {
      date: '2026-01-05',
      status: 'POSTED',
      description: 'رصيد مخزني افتتاحي - صنف: مسمار (N-1)',
      is_linked: 1,
      unit_cost: 2.5,
      move_date: '2026-01-05',
    })
    const { account_id } = db.get<{ account_id: string }>('SELECT * FROM warehouses WHERE id = ?', SHOP) ?? {}
    const capital = getAccountByCode(COMPANY, '211000')?.id
    assert.deepEqual(lines, [
      { debit: 25, credit: 0, memo: 'رصيد مخزني افتتاحي - مسمار (10 @ 2.5)', account_id },
      { debit: 0, credit: 25, memo: 'مقابل رصيد مخزني افتتاحي - مسمار', account_id: capital },
    ])
    assertBooksAgree()
  })

  it('is booked at the value in the form, and not at all without a value', () => {
    const entries = () => db.all('SELECT total_debit FROM journal_entries').map((entry) => entry.total_debit)
    create({ stock_quantity: 10 })
    assert.deepEqual(entries(), [])
    create({ stock_quantity: 10, cost_price: 2.5, opening_stock_value: 30 })
    // The additional 5 of `opening_stock_value` are booked as a valuation difference.
    assert.deepEqual(entries(), [30, 5])
    assert.deepEqual(
      getProducts(COMPANY).map(({ warehouse_ids }) => warehouse_ids),
      [[MAIN], [MAIN]],
    )
  })

  it("is accepted in a closed month only with a manager's approval", () => {
    const stock = { stock_quantity: 1, cost_price: 5, opening_date: '2026-01-05' }
    db.run("UPDATE accounting_periods SET status = 'CLOSED' WHERE start_date = '2026-01-01'")
    assert.throws(() => create(stock), /إلا بعد إعادة فتح الفترة\./)
    setProtectionPassword(COMPANY, 'Guard-1')
    switchProtection(COMPANY, true)
    assert.throws(() => create(stock), /اعتماد إداري/)
    const approved = ctxOf(ADMIN, { managerApproval: { password: 'Guard-1' } })
    assert.equal(createProduct(approved, { name: 'مسمار', ...stock }).stock_quantity, 1)
    switchProtection(COMPANY, false)
  })

  it('creates no product if it is refused', () => {
    const refusals: [RequestData, RegExp][] = [
      [{ opening_warehouse_id: THEIRS }, /المستودع المحدد غير موجود/],
      [{ opening_date: '05/01/2026' }, /غير صحيح/],
      [{ opening_date: '2025-12-31' }, /خارج نطاق السنة المالية/],
    ]
    for (const [data, message] of refusals)
      assert.throws(() => create({ stock_quantity: 1, cost_price: 1, ...data }), message)
    db.run('DELETE FROM warehouses')
    assert.throws(() => create({ stock_quantity: 1 }), /لا يوجد مستودع/)
    assert.deepEqual(getProducts(COMPANY), [])
    assert.equal(create().stock_quantity, 0)
  })
})

describe('lists of products', () => {
  it('show quantities of the viewed fiscal year by warehouse', () => {
    addYear(2025)
    const { id } = create({ warehouse_ids: [SHOP] })
    move(id, 7)
    const shown = () => {
      const [listed] = getProducts(COMPANY)
      const { stock_quantity, raw_stock_quantity, assigned_warehouses = [] } = listed ?? {}
      const { stock_quantity: single } = getProduct(COMPANY, id) ?? {}
      assert.equal(single, stock_quantity)
      return [
        stock_quantity,
        raw_stock_quantity,
        assigned_warehouses.map(({ name, quantity }) => [name, quantity]),
      ]
    }
    // Warehouses that the product is not assigned to come last.
    assert.deepEqual(shown(), [
      7,
      7,
      [
        ['المعرض', 0],
        ['الرئيسي', 7],
      ],
    ])
    assert.deepEqual(getProduct(COMPANY, id)?.warehouse_ids, [MAIN, SHOP])
    settings.write(COMPANY, 'viewing_fiscal_year_id', 'fy_2025', 'general')
    assert.deepEqual(shown(), [0, 7, [['المعرض', 0]]])
    clearCalendar()
    assert.deepEqual(shown(), [
      7,
      7,
      [
        ['المعرض', 0],
        ['الرئيسي', 7],
      ],
    ])
  })

  it('can be filtered by text, category and types', () => {
    create({ name: 'Bolt', barcode: '999', category: 'معادن', item_type: 'RAW_MATERIAL' })
    create({ name: 'تركيب', sku: 'SRV-1', item_type: 'SERVICE' })
    const found = (filter: object) => getProducts(COMPANY, filter).map(({ name }) => name)
    const filters: [object, string[]][] = [
      [{ itemTypes: ' , ' }, ['تركيب', 'Bolt']],
      [{ itemTypes: 'raw_material, service' }, ['تركيب', 'Bolt']],
      [{ itemTypes: 'service' }, ['تركيب']],
      [{ search: 'bol' }, ['Bolt']],
      [{ search: '99' }, ['Bolt']],
      [{ search: 'srv' }, ['تركيب']],
      [{ category: 'معادن' }, ['Bolt']],
      [{ category: 'معاد' }, []],
    ]
    for (const [filter, names] of filters) assert.deepEqual(found(filter), names, JSON.stringify(filter))
    assert.deepEqual(getProducts(OTHER_COMPANY), [])
  })

  it('show no costs to users without rights to them', () => {
    const columns = db.all<{ name: string }>(
      "SELECT name FROM pragma_table_info('products') WHERE type = 'REAL' ORDER BY name",
    )
    const product = Object.fromEntries(columns.map(({ name }) => [name, 1]))
    const [shown = {}] = hideCosts({ user: {}, roles: [], permissions: [] }, [product])
    // `hideCosts` knows costs by the names of their columns, so a new column has to be judged before it is added here.
    assert.deepEqual(Object.keys(shown), [
      'max_stock_level',
      'min_quantity',
      'pack_sale_price',
      'pieces_per_pack',
      'reorder_point',
      'safety_stock',
      'sale_price',
      'stock_quantity',
    ])
  })

  it('with low stock begin with the lowest quantity', () => {
    const add = (name: string, quantity: number, min_quantity: number) => {
      const { id } = create({ name, min_quantity })
      if (quantity > 0) move(id, quantity)
      return id
    }
    add('كاف', 5.01, 5)
    add('منخفض', 5, 5)
    add('نافد', 0, 0)
    toggleProductActive(ctx, add('مؤرشف', 0, 9), false)
    create({ name: 'تركيب', min_quantity: 9, item_type: 'SERVICE' })
    const low = () =>
      getLowStockProducts(COMPANY).map(({ name, current_quantity, status, warehouse_names }) => [
        name,
        current_quantity,
        status,
        warehouse_names,
      ])
    const expected = [
      ['نافد', 0, 'OUT_OF_STOCK', 'المستودع الرئيسي'],
      ['منخفض', 5, 'LOW_STOCK', 'الرئيسي (5)'],
    ]
    assert.deepEqual(low(), expected)
    clearCalendar()
    assert.deepEqual(low(), expected)
  })
})

describe('the cost of a manufactured product', () => {
  const costing = {
    unitCostOf: () => 2.3456,
    componentCostChanged: mock.fn(),
  } satisfies BillCosting
  const made = (data: RequestData) => {
    const { id } = create(data)
    for (const [bill, is_active] of Object.entries({ old: 0, current: 1 }))
      insertRow('boms', { id: `${bill}_${id}`, company_id: COMPANY, finished_product_id: id, is_active })
    return id
  }
  const costs = (id: string) => {
    const { cost_price, pack_cost_price } = getProduct(COMPANY, id) ?? {}
    return [cost_price, pack_cost_price]
  }

  it('is that of its bill of materials while none is in stock', () => {
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    const pack = { pack_unit: 'كرتونة', pieces_per_pack: 12 }
    const [free, empty, kept, owed, elsewhere] = [
      made(pack),
      made({ cost_price: 5 }),
      made({ cost_price: 5, stock_quantity: 10 }),
      made({ cost_price: 5 }),
      made({ cost_price: 5 }),
    ]
    const sell = (productId: string) =>
      createStockMove(ctx, { productId, quantity: 4, warehouseId: SHOP, type: 'OUT', date: '2026-02-01' })
    for (const id of [owed, elsewhere]) sell(id)
    move(elsewhere, 4)
    settings.remove(COMPANY, 'allow_negative_stock')
    registerBillCosting(costing)
    getProducts(COMPANY)
    registerBillCosting(undefined)
    assert.deepEqual([free, empty, kept, owed, elsewhere].map(costs), [
      [2.3456, 28.15],
      [2.3456, null],
      [5, null],
      [5, null],
      [5, null],
    ])
  })

  it('is the purchase price if the product was bought', () => {
    const productId = made({ cost_price: 2 })
    registerBillCosting({ ...costing, componentCostChanged: () => {} })
    const goods = { productId, quantity: 10, unitCost: 3, date: '2026-02-01' }
    createStockMove(ctx, { ...goods, warehouseId: MAIN, type: 'IN', referenceType: 'PURCHASE_INVOICE' })
    assert.deepEqual(costs(productId), [3, null])
  })

  it('does not prevent reading the product if its bill cannot be costed', () => {
    const id = made({})
    const unitCostOf = () => {
      throw new Error('no such bill')
    }
    const warn = mock.method(console, 'warn', () => {})
    registerBillCosting({ ...costing, unitCostOf })
    assert.deepEqual(costs(id), [0, null])
    assert.deepEqual(warn.mock.calls[0]?.arguments, [
      '[Stock] BOM cost check in getProducts warning:',
      'no such bill',
    ])
    warn.mock.restore()
  })

  it('changes when that of a component does', () => {
    const { id } = create({ cost_price: 5 })
    registerBillCosting(costing)
    updateProduct(ctx, id, { cost_price: 5, sale_price: 9 })
    assert.equal(costing.componentCostChanged.mock.callCount(), 0)
    updateProduct(ctx, id, { cost_price: 6 })
    assert.equal(costing.componentCostChanged.mock.calls[0]?.arguments[1], id)

    const error = mock.method(console, 'error', () => {})
    costing.componentCostChanged.mock.mockImplementationOnce(() => {
      throw new Error('locked')
    })
    assert.equal(updateProduct(ctx, id, { cost_price: 7 }).cost_price, 7)
    assert.equal(error.mock.callCount(), 1)
    error.mock.restore()
  })
})

describe('editing a product', () => {
  it('changes the submitted fields and keeps the others', () => {
    const stored = create({
      sku: 'A',
      barcode: '1',
      category: 'ك',
      manufacturing_notes: 'م',
      min_quantity: 3,
    })
    const same = updateProduct(ctx, stored.id, { sku: ' ', item_type: 'x', unit: 'قطعة' })
    assert.deepEqual({ ...same, updated_at: '' }, { ...stored, updated_at: '' })
    const cleared = updateProduct(ctx, stored.id, {
      name: 'ب',
      barcode: '',
      category: null,
      manufacturing_notes: '',
    })
    const { name, barcode, category, manufacturing_notes } = cleared
    assert.deepEqual([name, barcode, category, manufacturing_notes], ['ب', null, null, null])
  })

  it('is refused for invalid values', () => {
    create({ sku: 'TAKEN', barcode: '7' })
    const { id } = create()
    const refusals: [RequestData, RegExp][] = [
      [{ name: '' }, /ولا يمكن تركه فارغاً/],
      [{ sku: 'TAKEN' }, /"TAKEN" مستخدم لمنتج آخر بالفعل/],
      [{ barcode: ' 7 ' }, /"7" مستخدم لمنتج آخر بالفعل/],
      [{ cost_price: '' }, /سعر التكلفة/],
      [{ sale_price: -1 }, /سعر البيع/],
      [{ min_quantity: '' }, /حد الطلب الأدنى/],
      [{ warehouse_ids: [THEIRS] }, /\(wh_theirs\) غير صالح/],
    ]
    for (const [data, message] of refusals) assert.throws(() => updateProduct(ctx, id, data), message)
    assert.throws(() => updateProduct(ctxOf(OTHER_ADMIN), id, {}), { message: 'المنتج غير موجود.' })
  })

  it('recomputes the prices of a pack unless the form sets or keeps them', () => {
    const { id } = create({ sale_price: 3, pack_unit: 'دستة', pieces_per_pack: 12, pack_sale_price: 30 })
    assert.equal(updateProduct(ctx, id, { pack_sale_price: 31 }).pack_sale_price, 31)
    assert.equal(updateProduct(ctx, id, { sale_price: 4, keepsPackPrices: true }).pack_sale_price, 31)
    updateProduct(ctx, id, { sale_price: 3 })
    assert.equal(updateProduct(ctx, id, {}).pack_sale_price, 36)
    assert.equal(updateProduct(ctx, id, { sale_price: 0 }).pack_sale_price, 36)
    const { pack_unit, pieces_per_pack, pack_sale_price } = updateProduct(ctx, id, { pack_unit: '' })
    assert.deepEqual([pack_unit, pieces_per_pack, pack_sale_price], [null, 1, null])
  })

  it('changes the unit only if a rule converts it or nothing was ever moved', () => {
    const { id } = create({ unit: 'piece' })
    const rule = { from: 'kg', to: 'piece', factor: 20 }
    const refused = { message: /\(من قطعة إلى كيلو جرام\) لعدم وجود قاعدة تحويل\.$/ }
    assert.throws(() => updateProduct(ctx, id, { unit: 'kg' }), refused)
    assert.equal(updateProduct(ctx, id, { unit: 'kg', allowUnitCorrection: true }).unit, 'kg')
    assert.equal(updateProduct(ctx, id, { unit: 'قطعة', allowUnitCorrection: true }).unit, 'piece')

    assert.equal(getProduct(COMPANY, id)?.has_moved, false)
    move(id, 4)
    assert.equal(getProduct(COMPANY, id)?.has_moved, true)
    assert.throws(() => updateProduct(ctx, id, { unit: 'kg', allowUnitCorrection: true }), refused)
    const { unit, stock_quantity } = updateProduct(ctx, id, { unit: 'kg', conversionRules: [rule] })
    assert.deepEqual([unit, stock_quantity], ['kg', 4])
    assert.equal(convertProductUnit(ctx, id, 'قطعة', rule).unit, 'piece')
    assert.throws(() => convertProductUnit(ctx, id, 'kg', { ...rule, bidirectional: false }), refused)
  })

  it('removes a product only from warehouses without stock of it', () => {
    const { id } = create({ warehouse_ids: [MAIN, SHOP] })
    move(id, 4)
    assert.deepEqual(updateProduct(ctx, id, { name: 'ب' }).warehouse_ids, [MAIN, SHOP])
    assert.throws(() => updateProduct(ctx, id, { name: 'ج', warehouse_ids: [SHOP] }), {
      message:
        'لا يمكن إلغاء تخصيص المستودع "الرئيسي" لوجود رصيد حالي (4) للمنتج فيه. يرجى نقل أو تسوية الرصيد أولاً.',
    })
    assert.deepEqual(updateProduct(ctx, id, { warehouse_ids: [MAIN, MAIN, ''] }).warehouse_ids, [MAIN])
    assert.equal(getProduct(COMPANY, id)?.name, 'ب')
    assert.equal(db.get('SELECT 1 FROM warehouse_stock WHERE warehouse_id = ?', SHOP), undefined)
  })
})

describe('deleting a product', () => {
  it('is refused if it has a history, which the refusal lists', () => {
    const { id } = create({ stock_quantity: 10, cost_price: 1 })
    move(id, 2)
    insertRow('sales_invoices', { id: 'i', company_id: COMPANY, status: 'VOID' })
    insertRow('sales_invoice_lines', { id: 'l', invoice_id: 'i', product_id: id })
    insertRow('boms', { id: 'b', company_id: COMPANY, finished_product_id: id })
    assert.throws(() => deleteProduct(ctx, id), {
      message:
        'لا يمكن حذف المنتج "مسمار" لارتباطه بسجلات تاريخية (حركات مخزنية سابقة (2 حركة)، رصيد مخزني قائم (12)، فواتير مبيعات مسجلة (1 بند)، لوائح تصنيع وتركيب BOM (1 سجل)). لحماية سلامة الحسابات ومطابقة المخزون، يمكنك أرشفة/تعطيل المنتج بدلاً من حذفه.',
    })
    assert.equal(toggleProductActive(ctx, id, false).is_active, 0)
    assert.equal(toggleProductActive(ctx, id, true).is_active, 1)
  })

  it('deletes its own records, and is refused if documents refer to it', () => {
    const [named, free] = [create(), create({ warehouse_ids: [MAIN] })]
    insertRow('warehouse_documents', {
      id: 'd',
      company_id: COMPANY,
      document_number: 'D',
      doc_type: 'RECEIPT',
    })
    insertRow('warehouse_document_items', { id: 'di', document_id: 'd', product_id: named?.id, quantity: 1 })
    assert.throws(() => deleteProduct(ctx, named?.id ?? ''), /مستندات أو سجلات أخرى/)
    updateProduct(ctx, free?.id ?? '', { cost_price: 5 })
    deleteProduct(ctx, free?.id ?? '')
    assert.deepEqual(
      getProducts(COMPANY).map(({ id }) => id),
      [named?.id],
    )
    assert.equal(db.get('SELECT 1 FROM product_warehouses'), undefined)
    const recorded = db.get("SELECT entity_name FROM audit_logs WHERE action = 'DELETE_PRODUCT'")
    assert.deepEqual(recorded, { entity_name: 'مسمار' })
  })
})

it("asks for the manager's password before revealing whether a product exists", () => {
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  const asked = { message: /محمي بكلمة مرور المدير/ }
  assert.throws(() => updateProduct(ctx, 'none', {}), asked)
  assert.throws(() => toggleProductActive(ctx, 'none', true), asked)
  assert.throws(() => deleteProduct(ctx, 'none'), asked)
  assert.throws(() => convertProductUnit(ctx, 'none', 'kg'), asked)
  settings.remove(COMPANY, 'tx_protection_enabled')
  assert.throws(() => deleteProduct(ctx, 'none'), { message: 'المنتج غير موجود.' })
})
