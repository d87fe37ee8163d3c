import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, equal } from '../db/sql.ts'
import { ROUNDED } from '../db/stockDays.ts'
import { isLargeEnoughToBook } from './smallDifferences.ts'
import type { Warehouse } from './warehouses/warehouses.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/* Checks for reports that the stock is worth what its inventory accounts say. `settlement.ts` keeps both equal. */

/** Without `yearId` the stock of all years, without `warehouse` that of all warehouses. */
export interface StockScope {
  companyId: string
  yearId?: string
  warehouse?: Pick<Warehouse, 'id' | 'account_id'>
}

export interface Agreement {
  worth: number
  agrees: boolean
}

/**
 * Compares the value of the stock with the balance of its inventory accounts (`booked`), for reports. The value is
 * rounded for each product and warehouse, as when it was booked. Small differences that still wait for an entry
 * (`smallDifferences.ts`) don't count. `roundings` is the number of further roundings to tolerate.
 */
export function agreementOf(scope: StockScope, booked: number, roundings = 0): Agreement {
  const decimals = bookDecimals(scope.companyId)
  const worth = round(valueOfStock(scope, decimals), decimals)
  const apart = Math.abs(worth - booked - waitingAmount(scope)) - roundings / 10 ** decimals
  return { worth, agrees: apart <= 0 || !isLargeEnoughToBook(apart, decimals) }
}

function valueOfStock({ companyId, yearId, warehouse }: StockScope, decimals: number): number {
  const { sql, params } = and(
    { sql: 'stock.company_id = ? AND is_latest AND held_in_year <> 0', params: [companyId] },
    equal('stock.fiscal_year_id', yearId),
    equal('stock.warehouse_id', warehouse?.id),
  )
  const worth = ROUNDED(
    `ABS(held_in_year) * ${COST_IN_YEAR('product', 'stock.fiscal_year_id')}`,
    String(10 ** decimals),
  )
  return (
    db.get<{ worth: number }>(
      `SELECT TOTAL(SIGN(held_in_year) * ${worth}) AS worth
       FROM stock_days stock JOIN products product ON product.id = product_id WHERE ${sql}`,
      ...params,
    )?.worth ?? 0
  )
}

function waitingAmount({ companyId, yearId, warehouse }: StockScope): number {
  const { sql, params } = and(
    { sql: 'company_id = ?', params: [companyId] },
    equal('fiscal_year_id', yearId),
    equal('account_id', warehouse?.account_id),
  )
  const waiting = db.get<{ amount: number }>(
    `SELECT TOTAL(amount) AS amount FROM stock_fractions WHERE ${sql}`,
    ...params,
  )
  return waiting?.amount ?? 0
}
