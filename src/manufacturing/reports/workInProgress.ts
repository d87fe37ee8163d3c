import { parseToUtcDate } from '../../../core/dates.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { mapInTurns } from '../../http/turns.ts'
import { getKnownAccount } from '../../ledger/chart/accounts.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import { type CostedOrder, costedOrders, ORDER } from './costedOrders.ts'
import { buildRow, columnsOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

interface OpenOrder extends CostedOrder {
  /** The cost that its receipts of finished goods took out. */
  absorbed: number
}

const COLUMNS = columnsOf<OpenOrder>()(
  ...ORDER,
  ['productId', null, ({ order }) => order.product_id],
  ['productUnit', null, ({ order }) => order.product_unit],
  ['sourceWarehouseName', null, ({ order }) => order.source_warehouse_name || '-'],
  ['startDate', null, 'startedOn'],
  ['plannedCompletionDate', null, ({ order }) => order.planned_completion_date || '-'],
  ['daysInProgress', null, daysInProgress],
  [
    'materialCostIncurred',
    'money',
    ({ order, costing }) =>
      costing.actualDirectMaterialCost + costing.actualPackagingCost || order.material_cost,
  ],
  [
    'conversionCostIncurred',
    'money',
    ({ costing }) =>
      costing.actualLaborCost +
      costing.actualTotalOverheadCost +
      costing.actualOtherDirectCost +
      costing.actualScrapCost,
  ],
  ['lessAbsorbedToFinishedGoods', 'money', 'absorbed'],
  ['currentWipBalance', 'money', ({ costing }) => costing.wipValue],
  ['producedQuantity', null, ({ order }) => order.produced_quantity ?? 0],
  ['targetQuantity', null, ({ order }) => order.target_quantity ?? 0],
)

const DAY_MS = 86_400_000

/** Whole days since the start shown in the row. */
function daysInProgress({ startedOn, order }: OpenOrder): number {
  const start = parseToUtcDate(startedOn) ?? parseToUtcDate(order.created_at)
  return start ? Math.max(0, Math.floor((Date.now() - start.getTime()) / DAY_MS)) : 0
}

/**
 * The costs that open orders took in, passed on to finished goods and still hold, and whether the ledger
 * agrees.
 */
export async function getWipReport(run: ReportRun) {
  const orders = await costedOrders(
    run,
    {
      join: ['product'],
      defaultStatuses: ['RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
      sort: 'own.started_at, own.created_at, own.rowid',
    },
    ['source_warehouse_name'],
  )
  const absorbed = absorbedBy(orders.map(({ order }) => order.id))
  const rows = await mapInTurns(orders, (costed) =>
    buildRow(run, COLUMNS, { ...costed, absorbed: absorbed.get(costed.order.id) ?? 0 }),
  )
  const sums = totals(
    run,
    rows,
    ['totalMaterialIncurred', 'money', 'materialCostIncurred'],
    ['totalConversionIncurred', 'money', 'conversionCostIncurred'],
    ['totalAbsorbedToFinishedGoods', 'money', 'lessAbsorbedToFinishedGoods'],
    ['totalWipBalance', 'money', 'currentWipBalance'],
  )
  return { summary: { openOrdersCount: rows.length, ...sums, ...reconciliation(run) }, rows }
}

function absorbedBy(orderIds: readonly string[]): Map<string, number> {
  const { sql, params } = inList('production_order_id', orderIds)
  const sums = db.all<{ production_order_id: string; cost: number }>(
    `SELECT production_order_id, TOTAL(total_cost) AS cost FROM production_finished_goods_receipts
     WHERE ${sql} GROUP BY production_order_id`,
    ...params,
  )
  return new Map(sums.map(({ production_order_id, cost }) => [production_order_id, cost]))
}

/** Smaller differences come from rounding. */
const MAX_ROUNDING_DIFFERENCE = 0.05

/**
 * Compares the account with all orders regardless of the filters, because a completed order that is not
 * closed can still hold cost. Covers all years, because work continues over the end of a year.
 */
function reconciliation(run: ReportRun) {
  const { companyId } = run
  const held = db.get<{ wip: number }>(
    'SELECT TOTAL(wip_cost) AS wip FROM production_orders WHERE company_id = ?',
    companyId,
  )
  const account = getKnownAccount(companyId, '1250')
  const balance = account ? balanceOverYears(companyId, account.id) : 0
  const difference = run.money((held?.wip ?? 0) - balance)
  return {
    wipOfAllOrders: run.money(held?.wip ?? 0),
    glAccount1250Balance: run.money(balance),
    reconciliationDiscrepancy: difference,
    isReconciled: Math.abs(difference) < MAX_ROUNDING_DIFFERENCE,
  }
}

/** Ignores closing entries and the opening entries of later years, which only carry the balance over. */
function balanceOverYears(companyId: string, accountId: string): number {
  const accountIds = [accountId]
  const firstYear = fiscalYears(companyId).at(-1)
  const movements = [
    accountMovements(companyId, { accountIds, types: { except: ['OPENING', 'CLOSING'] } }),
    accountMovements(companyId, { accountIds, types: { only: ['OPENING'] }, year: firstYear }),
  ].flatMap((moved) => moved.get(accountId) ?? [])
  return movements.reduce((balance, { debit, credit }) => balance + debit - credit, 0)
}
