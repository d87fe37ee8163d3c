import { sum } from '../../../core/aggregates.ts'
import { nowUtc } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { KNOWN_CODE } from '../../ledger/chart/accounts.ts'
import {
  getInventoryValuationReport,
  inventoryBalance,
  ledgerBalance,
  MIN_DIFFERENCE,
} from '../../stock/replenishment/valuation.ts'

/**
 * Compares stock and work in progress with their ledger accounts, and the ledger's debits with its credits.
 * No route offers this report; only tests call it.
 */
export function getManufacturingReconciliationReport(companyId: string) {
  const decimals = bookDecimals(companyId)
  const bought = db.all<{ id: string }>(
    "SELECT id FROM products WHERE company_id = ? AND item_type = 'RAW_MATERIAL'",
    companyId,
  )
  const materials = new Set(bought.map(({ id }) => id))
  const goods = Map.groupBy(getInventoryValuationReport(companyId).items, ({ productId }) =>
    materials.has(productId),
  )
  const rawMaterials = valuationOf(goods.get(true) ?? [], decimals)
  const finishedGoods = valuationOf(goods.get(false) ?? [], decimals)
  const totalStockValuation = round(rawMaterials.totalValuation + finishedGoods.totalValuation, decimals)
  const glInventoryBalance = inventoryBalance(companyId)
  const inventory = compare(totalStockValuation, glInventoryBalance, decimals)

  const open = db.get<{ count: number; wip: number }>(
    `SELECT COUNT(*) AS count, TOTAL(wip_cost) AS wip FROM production_orders
     WHERE company_id = ? AND status IN ('RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED')`,
    companyId,
  ) as { count: number; wip: number }
  const totalWipOrdersValue = round(open.wip, decimals)
  const glWipBalance = ledgerBalance(companyId, `${KNOWN_CODE('account')} = '1250'`)
  const workInProgress = compare(totalWipOrdersValue, glWipBalance, decimals)

  const ledger = db.get<{ debits: number; credits: number }>(
    `SELECT TOTAL(total_debit) AS debits, TOTAL(total_credit) AS credits FROM journal_entries
     WHERE company_id = ? AND status = 'POSTED'`,
    companyId,
  ) as { debits: number; credits: number }
  const sides = compare(ledger.debits, ledger.credits, decimals)
  return {
    companyId,
    asOfDate: nowUtc(),
    rawMaterials,
    finishedGoods,
    inventoryControlAccount: { totalStockValuation, glInventoryBalance, ...inventory },
    workInProgress: { openOrdersCount: open.count, totalWipOrdersValue, glWipBalance, ...workInProgress },
    generalLedger: {
      totalDebits: round(ledger.debits, decimals),
      totalCredits: round(ledger.credits, decimals),
      difference: Math.abs(sides.discrepancy),
      isBalanced: sides.isReconciled,
    },
    isFullyReconciled: inventory.isReconciled && workInProgress.isReconciled && sides.isReconciled,
  }
}

function compare(one: number, other: number, decimals: number) {
  const discrepancy = round(one - other, decimals)
  return { discrepancy, isReconciled: Math.abs(discrepancy) < MIN_DIFFERENCE }
}

type Holdings = ReturnType<typeof getInventoryValuationReport>['items']

const valuationOf = (goods: Holdings, decimals: number) => ({
  totalQuantity: sum(goods, 'quantityOnHand', 4),
  totalValuation: sum(goods, ({ quantityOnHand, wacUnitCost }) => quantityOnHand * wacUnitCost, decimals),
})
