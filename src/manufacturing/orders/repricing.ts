import { sum } from '../../../core/aggregates.ts'
import { contains, type DateRange } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureAccount, ensureInventoryPostingAccount } from '../../ledger/chart/guaranteed.ts'
import { fiscalYears, resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { hasOpeningEntry } from '../../ledger/journal/queries.ts'
import { type ProductDay, registerOrderRepricing } from '../../stock/cost.ts'
import { changeCostOfMove } from '../../stock/days.ts'
import { resolveWarehouseAccount } from '../../stock/documents/accounts.ts'
import type { MispricedIssue } from '../../stock/issuePrices.ts'
import { causeOf, expectDifference, rememberStockBefore } from '../../stock/transactionChanges.ts'
import type { ProductionMaterialLine, ProductionOrder } from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { postsManufacturing } from '../settings.ts'
import { refreshCosts } from './costSync.ts'
import { changesOf, storedLine } from './lines.ts'
import { COST_TOLERANCE, eventsOf, type OrderEvent, replayEvents } from './materialHistory.ts'
import { ACCOUNTS } from './wipEntries.ts'

/*
 * Materials are issued at their cost on the day of the issue. If a purchase is corrected, voided or entered
 * late, that cost changes. `replayEvents` then replays the order's history of the material at the old and at
 * the new price. The difference is booked where the material has gone: to the warehouse that it was returned
 * to, to scrap, to finished goods, or to work in progress.
 */

registerOrderRepricing(priceIssues)

/** Corrects the cost of issues. Returns the products whose own cost changes as a result. */
function priceIssues(ctx: Ctx, issues: readonly MispricedIssue[]): Iterable<ProductDay> {
  const { companyId } = ctx
  const closed = closedRanges(companyId)
  const isOpen = ({ day }: { day: string }) => !closed.some((range) => contains(range, day))
  const byOrder = Map.groupBy(issues.filter(isOpen), ({ orderId }) => orderId)
  const repriced = [...byOrder].flatMap(([id, ofOrder]) => {
    const order = findOwned<ProductionOrder>('production_orders', companyId, id)
    const line = storedLine(id, ofOrder[0]?.productId ?? '')
    if (!order || !line) return []
    const repricing = reprice(order, line, ofOrder)
    if (!repricing.changes.every(isOpen)) return []
    applyRepricing(ctx, order, line, repricing)
    return { id, status: order.status, ...repricing }
  })
  refreshCosts(
    companyId,
    // A cancelled order keeps no costs.
    repriced.flatMap(({ id, status }) => (status === 'CANCELLED' ? [] : id)),
  )
  const goods = repriced
    .flatMap(({ changes }) => changes.filter((change) => change.kind !== 'issue' && !isLoss(change)))
    .map(({ productId, yearId, day }) => [`${productId} ${yearId}`, { productId, date: day }] as const)
  return new Map(goods).values()
}

/**
 * Ranges in which costs must not change: closed months and years, and all years before one that has an
 * opening entry.
 */
function closedRanges(companyId: string): DateRange[] {
  const closed = db.all<DateRange>(
    `SELECT start_date, end_date FROM fiscal_years WHERE company_id = ? AND is_closed
     UNION ALL SELECT start_date, end_date FROM accounting_periods WHERE company_id = ? AND status <> 'OPEN'`,
    companyId,
    companyId,
  )
  const years = fiscalYears(companyId)
  const openingIndex = years.findIndex((year) => hasOpeningEntry(companyId, year))
  return openingIndex < 0 ? closed : [...closed, ...years.slice(openingIndex + 1)]
}

/**
 * An event at its corrected cost, or what the order has written off. `difference` is that cost less the
 * booked one.
 */
interface Change extends Omit<OrderEvent, 'kind'> {
  kind: OrderEvent['kind'] | 'writeOff'
  difference: number
  /** `difference` as a fraction of the booked cost. */
  growth: number
}

const isLoss = ({ kind }: Change): boolean => kind === 'scrap' || kind === 'writeOff'

interface Repricing {
  changes: Change[]
  /** Changes of the material line's `total_cost` and `used_cost`. */
  cost: number
  used: number
}

function reprice(
  order: ProductionOrder,
  line: ProductionMaterialLine,
  issues: readonly MispricedIssue[],
): Repricing {
  const priceOf = new Map(issues.map(({ moveId, unitCost }) => [moveId, unitCost]))
  const events = eventsOf(order, line.product_id)
  const before = replayEvents(order, line, events)
  const priced = events.map((event) => ({ ...event, unitCost: priceOf.get(event.id) ?? event.unitCost }))
  const after = replayEvents(order, line, priced, before.entered)
  const changes = events.map((event, index): Change => {
    const known = before.costs[index] ?? 0
    const more = ((after.costs[index] ?? 0) - known) * bookedShare(event, known)
    const unitCost = event.unitCost + more / event.quantity
    const difference = round(more, bookDecimals(order.company_id))
    return { ...event, unitCost, difference, growth: known && more / known }
  })
  const last = changes.findLast(({ kind }) => kind === 'receipt')
  // No later receipt can take the remainder of rounding, so the last one does.
  if (last && order.produced_quantity >= order.target_quantity - TOLERANCE) {
    const rest = remainingInWip(changes)
    last.difference = round(last.difference + rest, 4)
    last.unitCost += rest / last.quantity
  }
  const changed = changes.filter(({ difference }) => difference)
  return {
    changes: [...changed, ...writeOff(order, changed)],
    cost: after.line.total_cost - before.line.total_cost,
    used: after.line.used_cost - before.line.used_cost,
  }
}

/**
 * The share of its material cost that a receipt was charged with. Below 1 only for receipts of earlier
 * versions; their difference is reduced by the same factor.
 */
const bookedShare = ({ kind, quantity, unitCost }: OrderEvent, cost: number): number =>
  kind === 'receipt' && quantity * unitCost < cost - COST_TOLERANCE ? (quantity * unitCost) / cost : 1

/**
 * An order that was closed or cancelled has no work in progress, and that of an open one cannot fall below 0.
 * The part of the difference that cannot go there is written off, on the day on which the order ended.
 */
function writeOff(order: ProductionOrder, changes: readonly Change[]): Change[] {
  const [first] = changes
  const left = remainingInWip(changes)
  const difference = left - (order.ended_on ? 0 : Math.max(left, -order.wip_cost))
  return first && difference
    ? [{ ...first, kind: 'writeOff', day: order.ended_on ?? first.day, difference }]
    : []
}

/** The part of the difference that is still in work in progress. */
const remainingInWip = (changes: readonly Change[]): number =>
  sum(changes, ({ kind, difference }) => (kind === 'issue' ? difference : -difference), 4)

function applyRepricing(
  ctx: Ctx,
  order: ProductionOrder,
  line: ProductionMaterialLine,
  { changes, cost, used }: Repricing,
): void {
  for (const change of changes) RECORDS[change.kind]?.(order.id, change)
  for (const change of changes) {
    const { id, unitCost, productId, yearId } = change
    if (isLoss(change)) continue
    rememberStockBefore({ ...causeOf(ctx), yearId }, productId)
    changeCostOfMove(id, unitCost)
  }
  if (order.status !== 'CANCELLED') {
    const used_cost = Math.max(0, line.used_cost + used)
    updateRow('production_material_issues', line.id, { ...changesOf(line, { total_cost: cost }), used_cost })
  }
  const wip_cost = round(order.wip_cost + remainingInWip(changes), bookDecimals(order.company_id))
  updateRow('production_orders', order.id, { wip_cost })
  expectDifferences(ctx, order, changes)
}

/** Updates the records that store an event's cost besides its stock move. */
const RECORDS: Partial<Record<Change['kind'], (orderId: string, change: Change) => unknown>> = {
  return: (orderId, { id, unitCost }) =>
    db.run(
      `UPDATE production_material_returns SET unit_cost = ?, total_cost = quantity * ?
       WHERE production_order_id = ? AND stock_move_id = ?`,
      unitCost,
      unitCost,
      orderId,
      id,
    ),
  receipt: (orderId, { id, difference }) =>
    db.run(
      `UPDATE production_finished_goods_receipts SET total_cost = total_cost + ?, unit_cost = (total_cost + ?) / quantity
       WHERE production_order_id = ? AND stock_move_id = ?`,
      difference,
      difference,
      orderId,
      id,
    ),
  scrap: (_, { id, growth }) =>
    db.run(
      `UPDATE production_scrap_logs SET scrap_cost = now,
         recoverable_value = IIF(recoverable_value < scrap_cost, MIN(recoverable_value, now), now)
       FROM (SELECT id AS changed, scrap_cost * (1 + ?) AS now FROM production_scrap_logs WHERE id = ?) WHERE id = changed`,
      growth,
      id,
    ),
  writeOff: (orderId, { difference }) =>
    db.run(
      `UPDATE production_cost_variances SET flushed_cost = flushed_cost + ? WHERE rowid = (
         SELECT MAX(rowid) FROM production_cost_variances WHERE production_order_id = ?)`,
      difference,
      orderId,
    ),
}

/**
 * Announces the differences to the settlement, which books them at the end of the transaction: stock against
 * work in progress, and losses against the variance account.
 */
function expectDifferences(ctx: Ctx, { order_number }: ProductionOrder, changes: readonly Change[]): void {
  const { companyId } = ctx
  const isBooked = postsManufacturing(companyId)
  const memo = `فرق تكلفة خامات أمر الإنتاج ${order_number}`
  const expect = (
    { yearId, warehouseId, productId }: Change,
    worth: number,
    role: 'wip' | 'variance' = 'wip',
  ): void => {
    const { id: inventoryAccountId } =
      resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
    const against = isBooked ? { accountId: ensureAccount(companyId, ACCOUNTS[role]).id, memo } : undefined
    expectDifference({ ...causeOf(ctx), yearId }, { worth, inventoryAccountId, against, productId })
  }
  const moved = changes.filter((change) => !isLoss(change) && (isBooked || change.kind !== 'receipt'))
  for (const change of moved) expect(change, change.kind === 'issue' ? -change.difference : change.difference)
  for (const loss of isBooked ? changes.filter(isLoss) : []) {
    const yearId = resolveFiscalYearIdForDate(companyId, loss.day) ?? null
    // The settlement books differences only for products that are registered in their year.
    rememberStockBefore({ ...causeOf(ctx), yearId }, loss.productId)
    // The loss leaves work in progress through a stock account.
    expect({ ...loss, yearId }, loss.difference)
    expect({ ...loss, yearId }, -loss.difference, 'variance')
  }
}
