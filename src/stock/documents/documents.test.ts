import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, CLERK, COMPANY, ctxOf, OTHER_COMPANY, PASSWORD, startServer } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createWarehouse } from '../warehouses/maintenance.ts'
import { getProductWarehouseStock } from '../warehouses/stock.ts'
import { writeStockMove } from '../writer.ts'
import { getDocuments, requireDocument } from './documents.ts'
import { approveDocument, createDocument, discardDocument } from './drafts.ts'
import { postDocument } from './posting.ts'
import { reverseDocument } from './reversal.ts'

type Sent = Record<string, unknown>

const ctx = ctxOf()
const DAY = '2026-03-01'

addYear(2025, { is_closed: 1 })
addYear(2026, { is_active: 1 })
seedDefaultAccounts(COMPANY)
const main = createWarehouse(ctx, { name: 'المخزن' }).id
const shop = createWarehouse(ctx, { name: 'المعرض' }).id
const closed = createWarehouse(ctx, { name: 'القديم', is_active: false }).id
insertRow('warehouses', { id: 'wh_strange', company_id: OTHER_COMPANY, code: 'x', name: 'x' })
insertRow('products', { id: 'prd_strange', company_id: OTHER_COMPANY, name: 'x' })
insertRow('product_lots', {
  id: 'lot_strange',
  company_id: OTHER_COMPANY,
  product_id: 'prd_strange',
  lot_number: 'x',
})

let products = 0
/** Creates a product sold in pieces and cartons of 12. Each test uses its own, without stock. */
function tea(more: Row = {}): string {
  const id = `prd_${++products}`
  const packs = { unit: 'قطعة', pack_unit: 'كرتونة', pieces_per_pack: 12 }
  insertRow('products', { id, company_id: COMPANY, name: 'شاي', cost_price: 4, ...packs, ...more })
  return id
}

/** Creates a draft from the main warehouse to the shop. */
const draft = (docType: string, item: Sent | Sent[], more: Sent = {}) =>
  createDocument(ctx, {
    docType,
    documentDate: DAY,
    sourceWarehouseId: main,
    destinationWarehouseId: shop,
    items: [item].flat(),
    ...more,
  })

function post(...document: Parameters<typeof draft>) {
  const { id } = draft(...document)
  const result = postDocument(ctx, id)
  assertBooksAgree()
  assertStockAgrees()
  return result.document
}

const receive = (productId: string, quantity: number, unitCost = 4) =>
  post(
    'RECEIPT',
    { productId, quantity, unitCost },
    { destinationWarehouseId: main, documentDate: '2026-02-01' },
  )

const stockOf = (id: string) =>
  [main, shop].map((warehouse) => getProductWarehouseStock(COMPANY, warehouse, id))
const costOf = (id: string) => db.get('SELECT cost_price FROM products WHERE id = ?', id)?.cost_price

/** The lines of an entry as text: account code and debit minus credit. */
const entryOf = ({ journal_entry_id }: { journal_entry_id: string | null }) =>
  db
    .all<{ code: string; amount: number }>(
      `SELECT account.code, line.debit - line.credit AS amount
       FROM journal_lines line JOIN accounts account ON account.id = line.account_id
       WHERE line.entry_id = ? ORDER BY line.rowid`,
      journal_entry_id,
    )
    .map(({ code, amount }) => `${code} ${amount}`)
    .join(', ')

const balances = () =>
  db.all<{ code: string; balance: number }>(
    'SELECT code, ROUND(balance, 2) AS balance FROM accounts WHERE balance <> 0 ORDER BY code',
  )

describe('a draft', () => {
  it('is numbered separately for each document type', () => {
    const productId = tea()
    const numberOf = (type: string) => draft(type, { productId, quantity: 1 }).document_number
    assert.deepEqual(['receipt', 'COUNT', 'RECEIPT'].map(numberOf), [
      'WD-RCP-00001',
      'WD-CNT-00001',
      'WD-RCP-00002',
    ])
  })

  const item = { productId: tea(), quantity: 1 }
  const archived = tea({ is_active: 0 })
  const refused: [what: string, type: string, item: Sent, more: Sent, message: RegExp][] = [
    [
      'with an unknown type',
      'constructor',
      item,
      {},
      /^نوع السند غير صالح \(CONSTRUCTOR\)\. الأنواع المقبولة: RECEIPT, ISSUE, /,
    ],
    [
      'without a source warehouse',
      'ISSUE',
      item,
      { sourceWarehouseId: '' },
      /^مستودع المصدر \(الصرف\) مطلوب/,
    ],
    [
      'without a destination warehouse',
      'FG_RECEIPT',
      item,
      { destinationWarehouseId: null },
      /^مستودع الوجهة \(الاستلام\) مطلوب/,
    ],
    [
      'from a warehouse to itself',
      'TRANSFER',
      item,
      { destinationWarehouseId: main },
      /^لا يمكن التحويل إلى نفس/,
    ],
    [
      'for a count without a warehouse',
      'COUNT',
      item,
      { sourceWarehouseId: 0, destinationWarehouseId: 0 },
      /^يجب تحديد المستودع المعني/,
    ],
    [
      'from an inactive warehouse',
      'ISSUE',
      item,
      { sourceWarehouseId: closed },
      /^مستودع المصدر غير مفعّل\.$/,
    ],
    [
      "into another company's warehouse",
      'RECEIPT',
      item,
      { destinationWarehouseId: 'wh_strange' },
      /^مستودع الوجهة غير موجود/,
    ],
    ['in a closed year', 'RECEIPT', item, { documentDate: '2025-05-05' }, /السنة المالية المغلقة/],
    ['with an invalid date', 'RECEIPT', item, { documentDate: '10/05/2026' }, /غير صحيح/],
    ['without lines', 'RECEIPT', item, { items: [] }, /^يجب إضافة بند واحد على الأقل/],
    [
      "of another company's product",
      'RECEIPT',
      { ...item, productId: 'prd_strange' },
      {},
      /^المنتج المحدد \(prd_strange\) غير موجود/,
    ],
    [
      "of another company's lot",
      'RECEIPT',
      { ...item, lotId: 'lot_strange' },
      {},
      /^التشغيلة المحددة للمنتج \(شاي\) غير موجودة/,
    ],
    ['of an archived product', 'RECEIPT', { ...item, productId: archived }, {}, /^المنتج \(شاي\) غير نشط/],
    [
      'with an invalid quantity',
      'RECEIPT',
      { ...item, quantity: 'abc' },
      {},
      /^الكمية المحددة للمنتج \(شاي\) يجب أن تكون أكبر/,
    ],
    [
      'with a barcode as quantity',
      'RECEIPT',
      { ...item, quantity: 6_221_234_567_890 },
      {},
      /^الكمية أو قيمتها أكبر من أن يحفظها/,
    ],
  ]
  for (const [what, type, line, more, message] of refused)
    it(`is refused ${what}`, () => assert.throws(() => draft(type, line, more), { name: 'Refusal', message }))

  it('computes unit, base quantity and cost of its lines', () => {
    const productId = tea()
    receive(productId, 30)
    const measures: [sent: Sent, unit: string, base: number, unitCost: number, difference: number][] = [
      [{ quantity: 2 }, 'قطعة', 2, 4, 2],
      [{ quantity: 2, unit: 'كرتونة' }, 'كرتونة', 24, 48, 2],
      [{ quantity: 2, conversion_factor: 6, unit_cost: 9 }, 'كرتونة', 12, 9, 2],
      [{ quantity: 2, baseQuantity: 5 }, 'قطعة', 5, 10, 2],
      [{ quantity: 8, system_quantity: 10 }, 'قطعة', 8, 4, -2],
    ]
    for (const [sent, ...expected] of measures) {
      const [line] = draft('RECEIPT', { productId, ...sent }).items
      assert.deepEqual(
        [line?.unit, line?.base_quantity, line?.unit_cost, line?.difference_quantity],
        expected,
        JSON.stringify(sent),
      )
    }
  })

  it('compares a count with the quantity in the warehouse on the day of the count', () => {
    const productId = tea()
    receive(productId, 30)
    post('ISSUE', { productId, quantity: 6 }, { documentDate: '2026-03-05' })
    const differences = (item: Sent, documentDate: string) =>
      draft('COUNT', { productId, ...item }, { documentDate }).items.map((line) => [
        line.system_quantity,
        line.difference_quantity,
      ])
    assert.deepEqual(differences({ quantity: 20 }, '2026-03-05'), [[24, -4]])
    assert.deepEqual(differences({ quantity: 1, unit: 'كرتونة' }, '2026-03-06'), [[2, -1]])
    assert.deepEqual(differences({ quantity: 29 }, '2026-03-04'), [[30, -1]])
    assert.deepEqual(differences({ quantity: 20, differenceQuantity: 0 }, '2026-03-05'), [[0, 0]])
  })

  it('refuses a line that exceeds the available stock, unless negative stock is allowed', () => {
    const productId = tea()
    receive(productId, 10)
    const six = { productId, quantity: 6 }
    const { id } = draft('ISSUE', [six, six])
    assert.equal(draft('ISSUE', { productId, quantity: 10 }).status, 'DRAFT')
    const eleven = { productId, quantity: 11 }
    settings.write(COMPANY, 'allow_negative_stock', '1', 'inventory')
    assert.throws(() => draft('PROD_ISSUE', eleven), {
      message: 'الرصيد المتاح من المنتج (شاي) في مستودع (المخزن) غير كافٍ. المتاح: 10، المطلوب صرفه: 11.',
    })
    assert.throws(() => draft('TRANSFER', eleven), {
      message:
        'الرصيد المتاح من المنتج (شاي) للتحويل من مستودع (المخزن) غير كافٍ. المتاح: 10، المطلوب تحويله: 11.',
    })
    assert.throws(() => postDocument(ctx, id), { message: /المتاح: 10، المطلوب صرفه: 12\.$/ })
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    assert.equal(draft('ISSUE', eleven).status, 'DRAFT')
    settings.remove(COMPANY, 'allow_negative_stock')
    postDocument(ctx, id, { allowNegativeStock: true })
    assert.deepEqual(stockOf(productId), [-2, 0])
  })

  it('can be approved until it is posted', () => {
    const { id } = draft('RECEIPT', { productId: tea(), quantity: 1 })
    assert.equal(approveDocument(ctx, id).approved_by_name, ctx.user.name)
    assert.equal(approveDocument(ctxOf(CLERK), id).approved_by, CLERK)
    postDocument(ctx, id)
    assert.throws(() => approveDocument(ctx, id), { message: 'السند مرحل بالفعل ولا يحتاج لموافقة إضافية.' })
  })

  it('can be cancelled when its goods have left, but not after it was posted', () => {
    const productId = tea()
    receive(productId, 5)
    const { id } = draft('ISSUE', { productId, quantity: 5 })
    const posted = post('ISSUE', { productId, quantity: 3 })
    assert.throws(() => postDocument(ctx, id), /المتاح: 2، المطلوب صرفه: 5/)
    assert.equal(discardDocument(ctx, id).status, 'CANCELLED')
    for (const change of [postDocument, approveDocument, discardDocument])
      assert.throws(() => change(ctx, id), /ملغي/)
    assert.throws(() => discardDocument(ctx, posted.id), /لا يُلغى إلا بعكسه/)
    assert.deepEqual(stockOf(productId), [2, 0])
  })
})

it('lists the documents of the fiscal year, or those of a date range', () => {
  const productId = tea()
  const old = draft('RECEIPT', { productId, quantity: 1 }).id
  updateRow('warehouse_documents', old, { document_date: '2025-02-02' })
  const latest = draft('PROD_RETURN', { productId, quantity: 1 }, { documentDate: '2026-12-31' })
  const [first] = getDocuments(COMPANY)
  assert.deepEqual([first?.id, first?.items_count, first?.source_warehouse_name], [latest.id, 1, 'المخزن'])
  const isListed = (filter: object) => getDocuments(COMPANY, filter).some(({ id }) => id === old)
  const filters = [{}, { fromDate: '2025-01-01' }, { fiscalYearId: 'ALL' }, { toDate: '2025-02-01' }]
  assert.deepEqual(filters.map(isListed), [false, true, true, false])
  const inYear = { fromDate: '2025-01-01', toDate: '2025-12-31' }
  const more = [
    { docType: 'RECEIPT', warehouseId: shop },
    { docType: 'ISSUE' },
    { warehouseId: closed },
    { status: 'POSTED' },
  ]
  assert.deepEqual(
    more.map((filter) => isListed({ ...inYear, ...filter })),
    [true, false, false, false],
  )
})

describe('posting', () => {
  // Before each of these, the main warehouse has 20 pieces at 4 each.
  const kinds: [type: string, item: Sent, stock: number[], entry: string][] = [
    ['RECEIPT', { quantity: 5, unitCost: 8 }, [20, 5], '123001 40, 2310000 -40'],
    ['FG_RECEIPT', { quantity: 5, unitCost: 8 }, [20, 5], '123001 40, 124000 -40'],
    ['PROD_RETURN', { quantity: 5 }, [20, 5], '123001 20, 311006 -20'],
    ['ISSUE', { quantity: 1, unit: 'كرتونة' }, [8, 0], '311006 48, 123000 -48'],
    ['PROD_ISSUE', { quantity: 5 }, [15, 0], '311006 20, 123000 -20'],
    ['TRANSFER', { quantity: 5 }, [15, 5], '123001 20, 123000 -20'],
    ['ADJUSTMENT', { quantity: 1, unit: 'كرتونة' }, [32, 0], '123000 48, 421000 -48'],
    ['ADJUSTMENT', { quantity: 5, systemQuantity: 20 }, [25, 0], '123000 20, 421000 -20'],
    ['COUNT', { quantity: 18 }, [18, 0], '311005 8, 123000 -8'],
    ['COUNT', { quantity: 2, unit: 'كرتونة' }, [24, 0], '123000 16, 421000 -16'],
    ['COUNT', { quantity: 0, unit: 'كرتونة' }, [0, 0], '311005 80, 123000 -80'],
    ['COUNT', { quantity: 12.3456 }, [12.3456, 0], '311005 30.62, 123000 -30.62'],
  ]
  for (const [type, item, stock, entry] of kinds) {
    it(`${type} moves goods and value (${entry}), and its reversal undoes both`, () => {
      const productId = tea()
      receive(productId, 20)
      const before = balances()
      const document = post(type, { productId, ...item })
      assert.deepEqual(stockOf(productId), stock)
      assert.equal(entryOf(document), entry)

      updateRow('products', productId, { is_active: 0 })
      updateRow('warehouses', shop, { is_active: 0 })
      const { reversalDocument } = reverseDocument(ctx, document.id, '')
      updateRow('warehouses', shop, { is_active: 1 })
      assertBooksAgree()
      assertStockAgrees()
      assert.deepEqual(stockOf(productId), [20, 0])
      assert.deepEqual([costOf(productId), balances()], [4, before])
      const reversed = requireDocument(COMPANY, document.id)
      assert.equal(reversed.reversal_document_id, reversalDocument.id)
      assert.throws(() => reverseDocument(ctx, document.id, ''), {
        message: 'هذا السند معكوس مسبقاً بموجب سند تسوية آخر.',
      })
    })
  }

  it('updates the average cost by receipts and notes the size of packs on the move', () => {
    const productId = tea()
    receive(productId, 30)
    receive(productId, 10, 6)
    assert.equal(costOf(productId), 4.5)
    const { id, document_number } = post('RECEIPT', { productId, quantity: 2, unit: 'كرتونة', unitCost: 120 })
    assert.equal(costOf(productId), (40 * 4.5 + 240) / 64)
    const move = db.get('SELECT quantity, unit_cost, notes FROM stock_moves WHERE reference_id = ?', id)
    const notes = `حركة مستندية ${document_number} (2 كرتونة = 24 قطعة)`
    assert.deepEqual(move, { quantity: 24, unit_cost: 10, notes })
  })

  it('has no effect the second time', () => {
    const productId = tea()
    const { id, posted_at } = receive(productId, 5)
    const again = postDocument(ctx, id)
    assert.match(again.message ?? '', new RegExp(`مرحل مسبقاً في ${posted_at}`))
    assert.deepEqual(stockOf(productId), [5, 0])
  })

  it('returns materials to the default warehouse if none is given, and reverses that from the same warehouse', () => {
    const productId = tea()
    const nowhere = { sourceWarehouseId: null, destinationWarehouseId: null }
    const { id } = post('PROD_RETURN', { productId, quantity: 5 }, nowhere)
    assert.deepEqual(stockOf(productId), [5, 0])
    db.run('UPDATE warehouses SET is_default = (id = ?)', shop)
    reverseDocument(ctx, id, '')
    db.run('UPDATE warehouses SET is_default = (id = ?)', main)
    assert.deepEqual(stockOf(productId), [0, 0])
  })
})

describe('the entry of a document', () => {
  it('credits capital for products that are new to the company, and suppliers for others', () => {
    const [known, fresh] = [tea(), tea()]
    assert.equal(entryOf(receive(known, 5)), '123000 20, 211000 -20')
    const item = { quantity: 5, unitCost: 10 }
    const items = [
      { productId: fresh, ...item },
      { productId: known, ...item },
      { productId: fresh, ...item },
    ]
    assert.equal(entryOf(post('RECEIPT', items)), '123001 150, 211000 -100, 2310000 -50')
  })

  it('credits capital for goods left from the previous year, separately for each warehouse', () => {
    const productId = tea()
    const goods = { productId, type: 'IN', quantity: 5, unitCost: 4 } as const
    for (const warehouseId of [main, shop])
      writeStockMove(ctx, { ...goods, warehouseId, date: '2025-12-20', referenceType: 'MANUAL' })
    const bringOver = (destinationWarehouseId: string) =>
      entryOf(post('RECEIPT', { productId, quantity: 5, unitCost: 4 }, { destinationWarehouseId }))
    assert.equal(bringOver(main), '123000 20, 211000 -20')
    assert.equal(bringOver(shop), '123001 20, 211000 -20')
    assert.equal(bringOver(shop), '123001 20, 2310000 -20')
  })

  it('chooses the account by words in the reason or notes', () => {
    const productId = tea()
    receive(productId, 50)
    const item = { productId, quantity: 1, unitCost: 4 }
    const entries: [type: string, more: Sent, entry: string][] = [
      ['RECEIPT', {}, '123001 4, 2310000 -4'],
      ['RECEIPT', { reason: 'بونص المورد' }, '123001 4, 421000 -4'],
      ['ISSUE', { notes: 'Scrap' }, '311005 4, 123000 -4'],
      // Texts like those of a real reversal do not make the document one.
      ['ISSUE', { reason: 'عكس السند', notes: 'سند تسوية وعكس تلقائي' }, '311006 4, 123000 -4'],
    ]
    for (const [type, more, entry] of entries) assert.equal(entryOf(post(type, item, more)), entry)
    settings.write(COMPANY, 'inventory_offset_account_id', ' 311006 ', 'inventory')
    assert.equal(entryOf(post('RECEIPT', item, { reason: 'بونص' })), '123001 4, 311006 -4')
    settings.remove(COMPANY, 'inventory_offset_account_id')
  })

  it('books the difference of a count at the time of posting, not that of the draft', () => {
    const productId = tea()
    receive(productId, 10)
    const { id } = draft('COUNT', { productId, quantity: 6 })
    post('ISSUE', { productId, quantity: 3 })
    assert.equal(entryOf(postDocument(ctx, id).document), '311005 4, 123000 -4')
    assert.deepEqual(stockOf(productId), [6, 0])
  })

  it('is missing if the document has no value or both accounts are the same', () => {
    const productId = tea()
    const gift = draft('RECEIPT', { productId, quantity: 5, unitCost: 0 }, { destinationWarehouseId: main })
    const { journalEntryId, message } = postDocument(ctx, gift.id)
    assert.deepEqual([journalEntryId, message], [null, 'تم ترحيل السند المخزني وتحديث الأرصدة بنجاح.'])
    db.run(
      'UPDATE warehouses SET account_id = (SELECT account_id FROM warehouses WHERE id = ?) WHERE id = ?',
      main,
      closed,
    )
    updateRow('warehouses', closed, { is_active: 1 })
    const within = { productId, quantity: 5, unitCost: 3 }
    assert.equal(post('TRANSFER', within, { destinationWarehouseId: closed }).journal_entry_id, null)
  })

  it('cancels the posting if it cannot be written', () => {
    const productId = tea()
    receive(productId, 5)
    const { id } = draft('RECEIPT', { productId, quantity: 5 }, { reason: 'هدية المورد' })
    db.run("UPDATE accounts SET is_posting = 0 WHERE code IN ('311005', '421000')")
    assert.throws(() => postDocument(ctx, id), { message: /^تعذر العثور على الحساب المقابل المعتمد/ })
    db.run("UPDATE accounts SET is_posting = 1 WHERE code IN ('311005', '421000')")
    assert.equal(requireDocument(COMPANY, id).status, 'DRAFT')
    assert.deepEqual(stockOf(productId), [5, 0])
    assertStockAgrees()
  })
})

describe('lots and serial numbers', () => {
  const lotOf = (productId: string, quantity_available: number, more: Row = {}) => {
    const id = `lot_${productId}`
    insertRow('product_lots', {
      id,
      company_id: COMPANY,
      product_id: productId,
      lot_number: 'B-1',
      warehouse_id: main,
      quantity_available,
      ...more,
    })
    return id
  }
  const lotNow = (id: string) => {
    const lot = db.get('SELECT quantity_available, warehouse_id FROM product_lots WHERE id = ?', id)
    return [lot?.quantity_available, lot?.warehouse_id]
  }

  it('updates lots when their goods move', () => {
    const productId = tea()
    receive(productId, 30)
    const item = { productId, quantity: 4, lotId: lotOf(productId, 10) }
    post('RECEIPT', item)
    assert.deepEqual(lotNow(item.lotId), [14, main])
    post('ISSUE', [item, item])
    assert.deepEqual(lotNow(item.lotId), [6, main])
    assert.throws(() => post('ISSUE', [item, item]), {
      message: 'رصيد التشغيلة (B-1) غير كافٍ. المتاح بالتشغيلة: 6، المطلوب: 8.',
    })
    post('TRANSFER', item)
    assert.deepEqual(lotNow(item.lotId), [6, shop])
    updateRow('product_lots', item.lotId, { qc_status: 'QUARANTINE' })
    const { id } = draft('ISSUE', item)
    assert.throws(() => postDocument(ctx, id, { allowNegativeStock: true }), {
      message: /ليست في حالة جاهزة للصرف \(الحالة: QUARANTINE\)/,
    })
    assert.throws(() => post('RECEIPT', { ...item, productId: tea() }), {
      message: 'التشغيلة المحددة للمنتج (شاي) غير موجودة.',
    })
  })

  it('updates the status and warehouse of serial numbers when they move', () => {
    const productId = tea()
    receive(productId, 30)
    const item = { productId, quantity: 1, serialNumber: 'SN-1' }
    assert.throws(() => post('RECEIPT', item), { message: 'الرقم التسلسلي غير موجود.' })
    insertRow('product_serials', {
      id: 'ser',
      company_id: COMPANY,
      product_id: productId,
      serial_number: 'SN-1',
    })
    const unitNow = () => {
      const unit = db.get("SELECT status, warehouse_id FROM product_serials WHERE id = 'ser'")
      return [unit?.status, unit?.warehouse_id]
    }
    assert.throws(() => post('ISSUE', item), {
      message: 'الرقم التسلسلي (SN-1) غير متاح في مستودع الصرف المحدد.',
    })
    post('RECEIPT', item, { destinationWarehouseId: main })
    assert.deepEqual(unitNow(), ['IN_STOCK', main])
    assert.throws(() => post('ISSUE', [item, item]), { message: /^الرقم التسلسلي \(SN-1\) مكرر/ })
    const { id } = post('TRANSFER', item)
    assert.deepEqual(unitNow(), ['IN_STOCK', shop])
    reverseDocument(ctx, id, '')
    post('ISSUE', item)
    assert.deepEqual(unitNow(), ['ISSUED', null])
    const events = db.all(
      "SELECT event_type AS type FROM serial_lifecycle_events WHERE serial_id = 'ser' ORDER BY rowid",
    )
    assert.deepEqual(
      events.map(({ type }) => type),
      ['RECEIPT', 'TRANSFER', 'TRANSFER', 'ISSUE'],
    )
  })
})

describe('a reversal', () => {
  it('is refused for a draft', () => {
    const { id } = draft('RECEIPT', { productId: tea(), quantity: 1 })
    assert.throws(() => reverseDocument(ctx, id, ''), { message: 'لا يمكن إلغاء أو عكس سند غير مرحل.' })
  })

  it('explains how to correct the document if its goods have already left', () => {
    const productId = tea()
    const made = post('FG_RECEIPT', { productId, quantity: 10 }, { destinationWarehouseId: main })
    post('ISSUE', { productId, quantity: 1 })
    assert.throws(() => reverseDocument(ctx, made.id, ''), /فسجّل السند الصحيح بتاريخه أولاً/)
  })

  it('writes nothing if it is refused because goods have left', () => {
    const productId = tea()
    const { id } = receive(productId, 10)
    post('ISSUE', { productId, quantity: 1 })
    const documents = () => getDocuments(COMPANY).length
    const before = documents()
    assert.throws(() => reverseDocument(ctx, id, ''), {
      message: /المتاح: 9، المطلوب صرفه: 10\. .*بزر «تصحيح الرصيد الافتتاحي»/,
    })
    assert.equal(documents(), before)
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    const { reversalDocument } = reverseDocument(ctx, id, 'كمية خاطئة')
    settings.remove(COMPANY, 'allow_negative_stock')
    const events = db.all('SELECT event_type AS type FROM inventory_audit_log WHERE entity_id = ?', id)
    assert.deepEqual(
      events.map(({ type }) => type),
      ['DOC_CREATE', 'DOC_POST', 'DOC_REVERSE'],
    )
    assert.match(reversalDocument.reason, /^عكس السند WD-RCP-\d{5}: كمية خاطئة$/)
    assert.deepEqual(stockOf(productId), [-1, 0])
  })

  it('is accepted after the correct document was posted, even if goods have left since', () => {
    const productId = tea()
    const wrong = receive(productId, 100)
    post('ISSUE', { productId, quantity: 8 })
    receive(productId, 10)
    reverseDocument(ctx, wrong.id, '')
    assert.deepEqual(stockOf(productId), [2, 0])
    assertBooksAgree()
  })

  it('is dated today or after the count, but within the fiscal year of the document', () => {
    const days: [today: string, ofDocument: string, ofReversal: string][] = [
      ['2026-03-15', '2026-03-01', '2026-03-15'],
      ['2026-03-15', '2026-03-16', '2026-03-16'],
      ['2027-01-10', '2026-12-31', '2026-12-31'],
      ['2027-01-10', '2026-03-01', '2026-12-31'],
    ]
    for (const [clientLocalDate, documentDate, expected] of days) {
      const productId = tea()
      receive(productId, 10)
      const { id } = post('COUNT', { productId, quantity: 7 }, { documentDate })
      const { reversalDocument } = reverseDocument(Object.assign(ctxOf(), { clientLocalDate }), id, '')
      const { document_date, journal_entry_id } = requireDocument(COMPANY, reversalDocument.id)
      const entry = db.get('SELECT date FROM journal_entries WHERE id = ?', journal_entry_id)
      assert.deepEqual([document_date, entry?.date, stockOf(productId)], [expected, expected, [10, 0]])
    }
  })

  it("requires a manager's password while transactions are protected", () => {
    const { id } = receive(tea(), 1)
    settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
    assert.throws(() => reverseDocument(ctx, id, ''), { message: /كلمة مرور/ })
    reverseDocument(ctxOf(ADMIN, { txPassword: PASSWORD }), id, '')
    settings.remove(COMPANY, 'tx_protection_enabled')
  })
})

it('checks the rights of each document route', async () => {
  insertRow('user_permissions', {
    id: 'up',
    company_id: COMPANY,
    user_id: CLERK,
    permission_id: 'inventory.receipt.edit',
  })
  const { api } = await startServer()
  const documents = 'tenant/warehouse-documents'
  const body = {
    docType: 'RECEIPT',
    destinationWarehouseId: main,
    documentDate: DAY,
    items: [{ productId: tea(), quantity: 2 }],
  }
  const created = await api<{ id: string }>('POST', documents, body)
  const one = `${documents}/${created.data.id}`
  assert.deepEqual([created.status, created.message], [201, 'تم إنشاء السند المخزني بنجاح.'])
  assert.equal((await api('POST', `${one}/post`, undefined, CLERK)).status, 403)
  assert.match((await api('POST', `${one}/post`)).message, /وقيود اليومية بنجاح/)
  const again = await api<{ alreadyPosted: boolean }>('POST', `${one}/post`, {})
  assert.deepEqual([again.status, again.data.alreadyPosted], [200, true])
  assert.equal((await api('POST', `${one}/cancel`, { reason: 'خطأ' }, CLERK)).status, 200)
  assert.equal((await api('GET', `${documents}/wdoc_none`)).status, 404)
  assert.equal((await api('POST', `${documents}/wdoc_none/approve`)).status, 400)
})
