import { sum } from '../../../core/aggregates.ts'
import { nowUtc } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import { KNOWN_CODE } from '../../ledger/chart/accounts.ts'
import { readBooks } from '../../ledger/chart/balances.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { KEEPS_STOCK } from '../products/lowStock.ts'
import { COST_IN_YEAR } from '../yearCosts.ts'

/** A product in a warehouse, including those with a quantity of zero. */
interface Holding {
  productId: string
  productName: string
  sku: string | null
  unit: string | null
  warehouseId: string
  warehouseName: string
  quantityOnHand: number
  /** The weighted average cost. */
  wacUnitCost: number
}

/** The smallest difference between stock and ledger that is reported. */
export const MIN_DIFFERENCE = 0.05

/**
 * The value of the stock by product and warehouse, with warnings about unreliable figures and a comparison with the
 * ledger.
 */
export function getInventoryValuationReport(
  companyId: string,
  filter: { warehouseId?: string; productId?: string } = {},
) {
  const decimals = bookDecimals(companyId)
  const holdings = holdingsOf(companyId, filter)
  const value = holdings.reduce((total, held) => total + held.quantityOnHand * held.wacUnitCost, 0)
  const items = holdings.map((held) => {
    const warning = warningOf(held)
    const totalValuation = round(held.quantityOnHand * held.wacUnitCost, decimals)
    return { ...held, totalValuation, isReliable: warning === null, warning }
  })
  const unreliableProductsCount = items.filter(({ isReliable }) => !isReliable).length
  const balance = inventoryBalance(companyId)
  const reconciliationDiscrepancy = round(value - balance, decimals)
  return {
    companyId,
    asOfDate: nowUtc(),
    totalProductsCount: new Set(items.map(({ productId }) => productId)).size,
    totalInventoryValuation: round(value, decimals),
    reliableProductsCount: items.length - unreliableProductsCount,
    unreliableProductsCount,
    hasUnreliableValuations: unreliableProductsCount > 0,
    glAccount123Balance: balance,
    glAccount1200Balance: balance,
    reconciliationDiscrepancy,
    isReconciled: Math.abs(reconciliationDiscrepancy) < MIN_DIFFERENCE,
    items,
  }
}

function holdingsOf(companyId: string, filter: { warehouseId?: string; productId?: string }): Holding[] {
  const year = getEffectiveFiscalYear(companyId)
  // Each fiscal year has its own balances, in the ledger too.
  const quantity = `COALESCE(stock.${year ? 'held_in_year' : 'quantity'}, 0)`
  const held = year ? and({ sql: 'stock.is_latest AND stock.fiscal_year_id = ?', params: [year.id] }) : and()
  const { sql, params } = and(
    { sql: 'product.company_id = ?', params: [companyId] },
    equal('warehouse.id', filter.warehouseId),
    equal('product.id', filter.productId),
    { sql: `${KEEPS_STOCK} OR ${quantity} <> 0`, params: [] },
  )
  return db.all<Holding>(
    `SELECT product.id AS productId, product.name AS productName, product.sku, product.unit,
       warehouse.id AS warehouseId, warehouse.name AS warehouseName,
       ROUND(${quantity}, 4) AS quantityOnHand,
       ${COST_IN_YEAR('product')} AS wacUnitCost
     FROM products product
     JOIN warehouses warehouse ON warehouse.company_id = product.company_id
     LEFT JOIN ${year ? 'stock_days' : 'warehouse_stock'} stock ON stock.company_id = product.company_id
       AND stock.warehouse_id = warehouse.id AND stock.product_id = product.id AND ${held.sql}
     WHERE ${sql} ORDER BY warehouse.name, product.name`,
    year?.id,
    ...held.params,
    ...params,
  )
}

function warningOf({ quantityOnHand, wacUnitCost }: Holding): string | null {
  if (quantityOnHand < 0) return 'رصيد الصنف بالسالب بالمستودع'
  const isWorthless = quantityOnHand > 0 && wacUnitCost <= 0.0001
  return isWorthless ? 'تكلفة الصنف صفرية أو غير محددة (Cannot be valued reliably)' : null
}

/**
 * The balance of all inventory accounts, regardless of the report's filters. Work in progress is left out, although
 * some charts of accounts place it below inventory.
 */
export const inventoryBalance = (companyId: string): number =>
  ledgerBalance(
    companyId,
    `${KNOWN_CODE('account')} <> '1250' AND (${KNOWN_CODE('account')} LIKE '123%' OR ${KNOWN_CODE('parent')} = '123')`,
  )

/**
 * Debits minus credits of the posting accounts that meet the condition. It is computed from the entries, because the
 * stored balances may belong to another fiscal year.
 */
export function ledgerBalance(companyId: string, condition: string): number {
  const { movements } = readBooks(companyId)
  const accounts = db.all<{ id: string }>(
    `SELECT account.id
     FROM accounts account LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE account.company_id = ? AND account.is_posting = 1 AND ${condition}`,
    companyId,
  )
  const balanceOf = ({ id }: { id: string }) => {
    const { debit = 0, credit = 0 } = movements.get(id) ?? {}
    return debit - credit
  }
  return sum(accounts, balanceOf, bookDecimals(companyId))
}
