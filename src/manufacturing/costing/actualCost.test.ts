/** The actual cost of an order must be the same everywhere, even after price changes. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { setProductCost } from '../../stock/cost.ts'
import { getProduct } from '../../stock/products/products.ts'
import { recordProductionCostAllocation } from '../orders/costs.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { getProductionOrders, requireProductionOrder } from '../orders/orders.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { returnMaterialsFromProduction } from '../orders/returns.ts'
import { recordScrapAndLoss } from '../orders/scrap.ts'
import { readFilters } from '../reports/filters.ts'
import { getReport } from '../reports/registry.ts'
import { openRun } from '../reports/run.ts'

const ctx = ctxOf()
for (const product of [FLOUR, BAG, SALT]) stockUp(product, 1000)

/** Balance of the journal entries of an order on one account, debit minus credit. */
const booked = (orderId: string, account: string): number =>
  db.get<{ amount: number }>(
    `SELECT ROUND(TOTAL(line.debit - line.credit), 2) AS amount FROM journal_lines line
     JOIN journal_entries je ON je.id = line.entry_id JOIN accounts account ON account.id = line.account_id
     WHERE je.reference_id = ? AND (account.code = ? OR account.id = (SELECT account_id FROM warehouses WHERE id = ?))`,
    orderId,
    account,
    account,
  )?.amount ?? 0

type Row = Record<string, number> & { rawMaterialId?: string }

it('the actual cost is the same in the order, the order list, the reports and the ledger', async () => {
  const { id } = releaseProductionOrder(ctx, addOrder(addBill(), 100).id)
  const issue = (productId: string, quantity: number, cost_price: number) => {
    db.transaction(() => setProductCost(ctx, productId, cost_price))
    issueMaterialsToProduction(ctx, id, { items: [{ productId, quantity }] })
  }
  // Flour was planned at 2 and bags at 0.5. Salt was not planned.
  issue(FLOUR, 20, 3)
  recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 2 })
  issue(FLOUR, 40, 4.5)
  issue(BAG, 110, 0.75)
  issue(SALT, 4, 1.3)
  returnMaterialsFromProduction(ctx, id, { items: [{ productId: FLOUR, quantity: 6 }] })
  recordScrapAndLoss(ctx, id, { productId: BAG, quantity: 8 })
  recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 1, recoverableValue: 1 })
  db.transaction(() => setProductCost(ctx, FLOUR, 99))
  const received = receiveFinishedGoods(ctx, id, { quantity: 25 })

  const rowsOf = async (report: string) => {
    const { rows } = await getReport(report, openRun(COMPANY, readFilters({ orderId: id })))
    return rows as unknown as Row[]
  }
  const rowOf = async (report: string) => (await rowsOf(report))[0] as Row
  const listed = getProductionOrders(COMPANY).find((one) => one.id === id)
  const details = requireProductionOrder(COMPANY, id)
  const [register, variance, breakdown, unit, wip] = (await Promise.all(
    ['1', '9', '10', '11', '12'].map(rowOf),
  )) as [Row, Row, Row, Row, Row]
  const [consumed, scrapped, compared] = (await Promise.all(['5', '7', '8'].map(rowsOf))) as [
    Row[],
    Row[],
    Row[],
  ]
  const isBag = ({ rawMaterialId }: Row) => rawMaterialId === BAG
  const isMaterial = (row: Row) => !isBag(row)

  const ledger = {
    wip: booked(id, '1250'),
    goods: booked(id, SHOP),
    lost: booked(id, '311005'),
  }
  // One kilogram of scrap brought back 1, which is not a loss.
  const recovered = 1
  const scrap = round(ledger.lost + recovered)
  const total = round(ledger.wip + ledger.goods + ledger.lost)
  const packaging = round(102 * 0.75)
  const material = round(total - 60 - packaging - ledger.lost)

  const figures: Record<string, [expected: number, found: unknown[]]> = {
    total: [
      total,
      [
        listed?.total_cost,
        details.costing.totalActualProductionCost,
        details.total_actual_cost,
        register.actualCost,
        variance.actualCost,
        breakdown.totalCost,
        unit.actualTotalCost,
        round((wip.materialCostIncurred ?? 0) + (wip.conversionCostIncurred ?? 0) - recovered),
      ],
    ],
    material: [
      material,
      [
        details.material_cost,
        register.materialCost,
        sum(consumed.filter(isMaterial), 'directMaterialCost'),
        sum(compared.filter(isMaterial), 'actualCost'),
        variance.actualMaterialCost,
        breakdown.materialCost,
        unit.actualMaterialCost,
      ],
    ],
    packaging: [
      packaging,
      [
        details.packaging_cost,
        register.packagingCost,
        sum(consumed.filter(isBag), 'directMaterialCost'),
        sum(compared.filter(isBag), 'actualCost'),
        variance.actualPackagingCost,
        breakdown.packagingCost,
        unit.actualPackagingCost,
      ],
    ],
    scrap: [
      scrap,
      [
        details.scrap_cost,
        sum(details.scrapLogs, 'scrap_cost'),
        register.scrapCost,
        sum(consumed, 'scrapCost'),
        sum(scrapped, 'actualScrapCost'),
        sum(compared, 'actualScrapCost'),
        variance.actualScrapCost,
        breakdown.scrapCost,
        unit.actualScrapCost,
      ],
    ],
    'work in progress': [ledger.wip, [details.wip_cost, register.wipCost, wip.currentWipBalance]],
    'finished goods': [ledger.goods, [received.receipts[0]?.total_cost, wip.lessAbsorbedToFinishedGoods]],
    'unit cost': [
      round(ledger.goods / 25, 4),
      [
        details.costing.costPerGoodFinishedUnit,
        register.unitCost,
        variance.unitCost,
        breakdown.unitCost,
        unit.actualUnitCost,
        getProduct(COMPANY, BREAD)?.cost_price,
      ],
    ],
  }
  for (const [what, [expected, found]] of Object.entries(figures))
    assert.deepEqual(found, Array(found.length).fill(expected), what)
  assert.ok(ledger.lost > 0 && ledger.goods > 0 && ledger.wip > ledger.goods)
  assertBooksAgree()
})

it('the scrap report shows the whole expense of an order that ended short, and each loss once', async () => {
  const allocate = (amount: number) => (id: string) =>
    recordProductionCostAllocation(ctx, id, { costType: 'SCRAP', amount })
  const scrapFlour = (id: string) => recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 4 })
  const recorded: Record<string, ((id: string) => unknown)[]> = {
    'not at all': [],
    'as a quantity of a material': [scrapFlour],
    'as an amount': [allocate(30)],
    'in both ways': [scrapFlour, allocate(30)],
  }
  const bread = addBill()
  for (const [how, records] of Object.entries(recorded)) {
    const { id } = releaseProductionOrder(ctx, addOrder(bread, 100).id)
    issueMaterialsToProduction(ctx, id, {})
    for (const record of records) record(id)
    receiveFinishedGoods(ctx, id, { quantity: 60, isFinalReceipt: true })
    const { summary } = await getReport('7', openRun(COMPANY, readFilters({ orderId: id })))
    assert.equal((summary as Row).totalFinancialLoss, booked(id, '311005'), how)
  }
})
