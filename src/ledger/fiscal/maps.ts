import { numberOrZero, round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and } from '../../db/sql.ts'
import { stockOfYear, stockQuantities } from '../../stock/reading.ts'
import { dated, type Movement, movementsByAccount } from '../journal/scope.ts'
import { COUNTED_ENTRY } from '../journal/writer.ts'
import {
  buildDateColumnFyClause,
  buildJournalFyClause,
  buildStockMoveFyClause,
  type FiscalYear,
} from './context.ts'

export interface PartnerBalances {
  customerBalanceMap: Map<string, number>
  supplierBalanceMap: Map<string, number>
}

export interface WarehouseStats {
  /** How many products it has anything of. */
  products_count: number
  total_stock_quantity: number
  /** At what the products cost now. */
  stock_valuation: number
}

/** A voucher that no journal entry stands for: cash came in from a party's account, or went out to it. */
interface BareVoucher {
  isReceipt: number
  amount: number
  cashAccount: string | null
  partyAccount: string | null
}

/** What every account, or one of them, has moved in a year, or ever, up to a day; not rounded. */
export function computeAccountMovementsMapForFy(
  companyId: string,
  year: FiscalYear | undefined,
  asOfDate?: string | null,
  accountId?: string,
): Map<string, Movement> {
  const movements = movementsByAccount(
    { sql: `je.company_id = ? AND ${COUNTED_ENTRY('je')}`, params: [companyId] },
    buildJournalFyClause(year),
    dated('<=', asOfDate),
    accountId ? { sql: 'line.account_id = ?', params: [accountId] } : undefined,
  )
  const add = (account: string | null, debit: number, credit: number) => {
    if (!account) return
    const moved = movements.get(account) ?? { debit: 0, credit: 0 }
    movements.set(account, { debit: moved.debit + debit, credit: moved.credit + credit })
  }
  for (const { isReceipt, amount, cashAccount, partyAccount } of bareVouchers(companyId, year, asOfDate)) {
    add(isReceipt ? cashAccount : partyAccount, amount, 0)
    add(isReceipt ? partyAccount : cashAccount, 0, amount)
  }
  return movements
}

function bareVouchers(
  companyId: string,
  year: FiscalYear | undefined,
  asOfDate: string | null | undefined,
): BareVoucher[] {
  const within = and(
    buildDateColumnFyClause(year, 'date'),
    asOfDate ? { sql: 'date <= ?', params: [asOfDate] } : undefined,
  )
  return db.all<BareVoucher>(
    `SELECT type = 'CUSTOMER_RECEIPT' AS isReceipt, amount, account_id AS cashAccount,
       CASE COALESCE(NULLIF(party_type, ''), IIF(type = 'SUPPLIER_PAYMENT', 'SUPPLIER', 'CUSTOMER'))
         WHEN 'SUPPLIER' THEN (SELECT account_id FROM suppliers WHERE id = party_id)
         ELSE (SELECT account_id FROM customers WHERE id = party_id) END AS partyAccount
     FROM erp_payments
     WHERE company_id = ? AND status = 'POSTED' AND COALESCE(journal_entry_id, '') = '' AND amount > 0
       AND type IN ('CUSTOMER_RECEIPT', 'SUPPLIER_PAYMENT') AND ${within.sql}`,
    companyId,
    ...within.params,
  )
}

/** What customers owe and suppliers are owed by the movements of one year, or what whoever has an account does. */
export function computePartnerBalancesForFy(
  companyId: string,
  year: FiscalYear,
  accountId?: string,
): PartnerBalances {
  return partnerBalances(
    companyId,
    computeAccountMovementsMapForFy(companyId, year, null, accountId),
    accountId,
  )
}

/** The same where the movements have been read already. */
export function partnerBalances(
  companyId: string,
  movements: ReadonlyMap<string, Movement>,
  accountId?: string,
): PartnerBalances {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const balances = (table: 'customers' | 'suppliers') => {
    const sign = table === 'customers' ? 1 : -1
    const { sql, params } = and(
      { sql: 'company_id = ?', params: [companyId] },
      accountId ? { sql: 'account_id = ?', params: [accountId] } : undefined,
    )
    const parties = db.all<{ id: string; account_id: string | null }>(
      `SELECT id, account_id FROM ${table} WHERE ${sql}`,
      ...params,
    )
    return new Map(
      parties.map(({ id, account_id }) => {
        const { debit, credit } = movements.get(account_id ?? '') ?? { debit: 0, credit: 0 }
        return [id, round(sign * (debit - credit), decimals)]
      }),
    )
  }
  return { customerBalanceMap: balances('customers'), supplierBalanceMap: balances('suppliers') }
}

/** What a year has left of each product that moved in it, in one warehouse or in all together. */
export function computeProductStockMapForFy(
  companyId: string,
  year: FiscalYear,
  warehouseId?: string | null,
): Map<string, number> {
  const left = new Map<string, number>()
  for (const { product_id, quantity } of stockOfYear(companyId, year, { warehouseId }))
    left.set(product_id, (left.get(product_id) ?? 0) + quantity)
  return new Map([...left].map(([productId, quantity]) => [productId, round(quantity, 4)]))
}

/** What each warehouse holds by all moves of a year: those of a voided document and of its voiding cancel out. */
export function computeWarehouseStatsMapForFy(
  companyId: string,
  year: FiscalYear,
): Map<string, WarehouseStats> {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const costs = productCosts(companyId)
  const stats = new Map<string, WarehouseStats>()
  const ofCompany = { sql: 'sm.company_id = ?', params: [companyId] }
  for (const held of stockQuantities(and(ofCompany, buildStockMoveFyClause(year)))) {
    const cost = costs.get(held.product_id)
    if (!held.warehouse_id || cost === undefined) continue
    const quantity = round(held.quantity, 4)
    const before = stats.get(held.warehouse_id)
    stats.set(held.warehouse_id, {
      products_count: (before?.products_count ?? 0) + (quantity > 0.0001 ? 1 : 0),
      total_stock_quantity: round((before?.total_stock_quantity ?? 0) + quantity, 4),
      stock_valuation: round((before?.stock_valuation ?? 0) + quantity * cost, decimals),
    })
  }
  return stats
}

function productCosts(companyId: string): Map<string, number> {
  const rows = db.all<{ id: string; cost_price: unknown }>(
    'SELECT id, cost_price FROM products WHERE company_id = ?',
    companyId,
  )
  return new Map(rows.map(({ id, cost_price }) => [id, numberOrZero(cost_price)]))
}
