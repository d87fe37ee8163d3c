/** What the user has chosen as the purpose of a document decides its account, whatever its words and its goods suggest. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { insertRow } from '../../db/rows.ts'
import { getKnownAccount } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { movementsIn, reportScope } from '../../ledger/journal/scope.ts'
import { correctOpeningGoods } from '../products/openingCorrection.ts'
import { openingGoods } from '../products/openingGoods.ts'
import { createWarehouse } from '../warehouses/maintenance.ts'
import { getWarehouseVoucherProducts } from '../warehouses/stock.ts'
import { createDocument } from './drafts.ts'
import type { DocumentType, Purpose } from './kinds.ts'
import { postDocument } from './posting.ts'
import { reverseDocument } from './reversal.ts'

const ctx = ctxOf()
ctx.clientLocalDate = '2027-03-01'
addYear(2026)
addYear(2027, { is_active: 1 })
seedDefaultAccounts(COMPANY)
const [main, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [string, string]

let products = 0
function addProduct(): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 10 })
  return id
}

interface Written {
  productId: string
  quantity: number
  date?: string
  warehouse?: string
  purpose?: Purpose | ''
  reason?: string
}

/** Posts a document of one line at a cost of 10. */
function write(docType: DocumentType, { productId, quantity, date = '2027-02-02', ...more }: Written) {
  const { warehouse = main, purpose = '', reason = '' } = more
  const { id } = createDocument(ctx, {
    docType,
    documentDate: date,
    sourceWarehouseId: warehouse,
    destinationWarehouseId: warehouse,
    purpose,
    reason,
    items: [{ productId, quantity, unitCost: 10 }],
  })
  return postDocument(ctx, id).document
}

const ACCOUNTS = { capital: '211000', owed: '2310000', gain: '421000', used: '311006', lost: '311005' }

/** Net debit of each account, over all years or the active one. Accounts without movements are left out. */
function balances(allYears = false) {
  const codes = Object.entries({ ...ACCOUNTS, main: '123000' })
  const ids = codes.map(([name, code]) => [name, getKnownAccount(COMPANY, code)?.id ?? ''] as const)
  const moved = movementsIn(COMPANY, reportScope(COMPANY, { allYears }), {
    accountIds: ids.map(([, id]) => id),
  })
  return new Map(ids.map(([name, id]) => [name, (moved.get(id)?.debit ?? 0) - (moved.get(id)?.credit ?? 0)]))
}

/** Returns a function for the changes since now. */
function watch(allYears?: boolean): () => Record<string, number> {
  const before = balances(allYears)
  return () =>
    Object.fromEntries(
      [...balances(allYears)]
        .map(([name, now]) => [name, now - (before.get(name) ?? 0)] as const)
        .filter(([, change]) => change !== 0),
    )
}

/** Words that would select the gain account and the loss account. */
const MISLEADING = 'بونص وتسوية فائض بدل تالف'

const HISTORIES: Record<string, (productId: string) => unknown> = {
  'is new to the company': () => undefined,
  'was received by another warehouse the day before': (productId) =>
    write('RECEIPT', { productId, quantity: 3, date: '2027-02-01', warehouse: shop }),
  'was left in the warehouse by the previous year': (productId) =>
    write('RECEIPT', { productId, quantity: 10, date: '2026-06-01' }),
}
const RECEIPTS: [purpose: Purpose, credited: keyof typeof ACCOUNTS][] = [
  ['OPENING', 'capital'],
  ['PURCHASE', 'owed'],
  ['GAIN', 'gain'],
]

for (const [purpose, credited] of RECEIPTS)
  for (const [history, begin] of Object.entries(HISTORIES))
    it(`a receipt for ${purpose} credits the ${credited} account if the product ${history}`, () => {
      const productId = addProduct()
      begin(productId)
      const leftStock = () =>
        getWarehouseVoucherProducts(COMPANY, main).find(({ id }) => id === productId)?.left_stock ?? 0
      const left = leftStock()
      const [inYear, inAllYears] = [watch(), watch(true)]
      const { id } = write('RECEIPT', { productId, quantity: 12, purpose, reason: MISLEADING })
      assert.deepEqual(inYear(), { main: 120, [credited]: -120 })
      // Reports over both years count last year's goods once.
      const repeated = purpose === 'OPENING' ? left : 0
      const added = 10 * (12 - repeated)
      assert.deepEqual(inAllYears(), { main: added, [credited]: -added })
      assert.equal(leftStock(), left - repeated)

      if (left > 0) {
        write('ISSUE', { productId, quantity: 4, date: '2026-12-28', purpose: 'LOST' })
        assert.deepEqual(inYear(), { main: 120, [credited]: -120 }, 'a late issue of the previous year')
      }
      const [opening] = openingGoods(COMPANY, { documentId: id })
      assert.equal(opening !== undefined, purpose === 'OPENING')
      let latest = id
      if (opening) {
        const goods = correctOpeningGoods(ctx, { productId }, [{ id: opening.id, quantity: 15 }])
        latest = goods.at(-1)?.document_id ?? ''
        assert.deepEqual(inYear(), { main: 150, [credited]: -150 })
      }
      reverseDocument(ctx, latest, '')
      assert.deepEqual(inYear(), {})
      assertBooksAgree()
      assertStockAgrees()
    })

it('an issue debits the account of its purpose, and without one that of its words', () => {
  const productId = addProduct()
  write('RECEIPT', { productId, quantity: 50 })
  const cases: [purpose: Purpose | '', reason: string, debited: keyof typeof ACCOUNTS][] = [
    ['USED', 'عينات بدل تالف', 'used'],
    ['LOST', 'سُرق من المخزن', 'lost'],
    ['', 'تلف', 'lost'],
    ['', 'سُرق من المخزن', 'used'],
  ]
  for (const [purpose, reason, debited] of cases) {
    const changes = watch()
    write('ISSUE', { productId, quantity: 2, purpose, reason })
    assert.deepEqual(changes(), { main: -20, [debited]: 20 }, `${purpose} ${reason}`)
  }
})

it('a document accepts only a purpose of its own type', () => {
  const productId = addProduct()
  for (const [docType, purpose] of [
    ['RECEIPT', 'LOST'],
    ['ISSUE', 'GAIN'],
    ['COUNT', 'OPENING'],
  ] as const)
    assert.throws(
      () => write(docType, { productId, quantity: 1, purpose }),
      /^Refusal: الغرض المحدد لا يناسب/,
    )
})
