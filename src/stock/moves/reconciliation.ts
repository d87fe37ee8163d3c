/** Compares the value of the stock with its inventory accounts, for the movement report. */
import { sum } from '../../../core/aggregates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import { type Account, getKnownAccount, knownCode } from '../../ledger/chart/accounts.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { computeAccountMovementsMapForFy } from '../../ledger/fiscal/maps.ts'
import { agreementOf } from '../agreement.ts'
import { INVENTORY } from '../documents/accounts.ts'
import { stockOfYear } from '../reading.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { valueAt } from '../worth.ts'
import { withCostsOfYear } from '../yearCosts.ts'

/** What a report covers. Undefined fields don't restrict it. */
export interface Scope {
  companyId: string
  year: FiscalYear | undefined
  warehouse: Warehouse | undefined
  productId: string | undefined
  decimals: number
}

/** Total quantity and its value at the costs of the fiscal year. */
export function valuationOf(scope: Scope): Valuation {
  const { companyId, year, productId } = scope
  const products = db.all<{ id: string; cost_price: number | null }>(
    'SELECT id, cost_price FROM products WHERE company_id = ? AND id = COALESCE(?, id)',
    companyId,
    productId,
  )
  const costs = withCostsOfYear(year, products).map(({ id, cost_price }) => [id, cost_price ?? 0] as const)
  return valueAtCosts(scope, currentQuantities(scope), new Map(costs))
}

interface Valuation {
  quantity: number
  valuation: number
}

interface Holding {
  product_id: string
  quantity: number
}

/** The value of quantities in single warehouses, rounded for each of them. */
export function valueAtCosts(
  { year, decimals }: Scope,
  holdings: readonly Holding[],
  costs: ReadonlyMap<string, number>,
): Valuation {
  const held = [...Map.groupBy(holdings, ({ product_id }) => product_id)].map(([id, ofProduct]) => {
    const quantity = sum(ofProduct, 'quantity', 4)
    // Within a fiscal year, negative stock has no value. Stored totals over all years are valued as they are.
    if (year && quantity <= 0) return { quantity: 0, value: 0 }
    const cost = numberOrZero(costs.get(id))
    return { quantity, value: sum(ofProduct, (held) => valueAt(held.quantity, cost, decimals), decimals) }
  })
  return { quantity: sum(held, 'quantity', 4), valuation: sum(held, 'value', decimals) }
}

function currentQuantities({ companyId, year, warehouse, productId }: Scope): Holding[] {
  return year
    ? stockOfYear(companyId, year, { productId, warehouseId: warehouse?.id })
    : db.all<Holding>(
        `SELECT product_id, quantity FROM warehouse_stock
         WHERE company_id = ? AND warehouse_id = COALESCE(?, warehouse_id)`,
        companyId,
        warehouse?.id,
      )
}

/**
 * Compares the value of the stock with the inventory accounts. Always covers all products, because accounts don't
 * distinguish them.
 */
export function reconcile(scope: Scope) {
  const { companyId, year, warehouse, decimals } = scope
  const { account, balance, groupBalance } = ledgerBalances(scope)
  const stockScope = { companyId, yearId: year?.id, warehouse }
  const { worth, agrees: is_reconciled } = agreementOf(stockScope, balance)
  const { worth: manual_moves_value, moves } = worthByHand(scope)
  const byHand = () =>
    agreementOf(stockScope, balance + manual_moves_value, moves).agrees
      ? BY_HAND
      : `${BY_HAND} ${OTHER_DIFFERENCE}`
  const reason = () => (manual_moves_value ? byHand() : warehouse ? ONE_WAREHOUSE : DISAGREEMENT)
  return {
    gl_account_id: account?.id ?? null,
    gl_account_code: account?.code ?? INVENTORY,
    gl_account_name: account?.name_ar ?? 'المخزون',
    gl_account_balance: balance,
    gl_group_balance: groupBalance,
    warehouse_valuation: worth,
    discrepancy: round(worth - balance, decimals),
    manual_moves_value,
    is_reconciled,
    status_label: is_reconciled
      ? 'مطابق تماماً مع الأستاذ العام'
      : 'يوجد فارق تسوية بين المخزون التشغيلي والحساب المالي',
    status_color: is_reconciled ? 'green' : 'amber',
    notes: is_reconciled ? AGREEMENT : reason(),
  }
}

/** Total value and number of the manual moves, which have no journal entry. */
function worthByHand({ companyId, year, warehouse, decimals }: Scope): { worth: number; moves: number } {
  const { sql, params } = and(
    { sql: "reference_type = 'MANUAL' AND company_id = ?", params: [companyId] },
    equal('fiscal_year_id', year?.id),
  )
  const into = db.get<{ worth: number; moves: number }>(
    `SELECT TOTAL(worth) AS worth, COUNT(worth) AS moves FROM (
       SELECT unit_cost * CASE
         WHEN type = 'TRANSFER' THEN quantity * ((destination_warehouse_id = asked) - (warehouse_id = asked))
         WHEN asked IS NULL OR warehouse_id = asked
           THEN COALESCE(stock_change, CASE type WHEN 'IN' THEN quantity WHEN 'OUT' THEN -quantity END) END AS worth
       FROM stock_moves, (SELECT ? AS asked) WHERE ${sql})`,
    warehouse?.id,
    ...params,
  )
  return { worth: round(into?.worth ?? 0, decimals), moves: into?.moves ?? 0 }
}

const AGREEMENT = 'رصيد المخزون الفعلي بالمستودعات متطابق 100% مع حساب مراقبة المخزون بدليل الحسابات العام.'
const ONE_WAREHOUSE =
  'تنبيه: حساب الأستاذ العام للمخزون يمثل إجمالي قيمة كافة المستودعات مجتمعة، بينما التقرير الحالي معروض لمستودع محدد.'
const BY_HAND =
  'تنبيه: غيّرت حركات يدوية كمية المخزون دون قيد محاسبي، فصار الرصيد الفعلي مختلفاً عن الحساب بقيمتها.'
const OTHER_DIFFERENCE = 'ويبقى بعدها فارق قد يعود لقيود يدوية على حساب المخزون.'
const DISAGREEMENT = 'تنبيه: يوجد فارق تسوية، قد يعود لقيود يدوية على حساب المخزون.'

const inventoryAccounts = (companyId: string): Account[] =>
  db.all<Account>(
    'SELECT * FROM accounts WHERE company_id = ? AND ? IN (id, parent_id)',
    companyId,
    getKnownAccount(companyId, INVENTORY)?.id,
  )

/**
 * The inventory account of the warehouse, or the group account for all, with its balance and that of the whole group.
 */
function ledgerBalances({ companyId, year, warehouse, decimals }: Scope) {
  const accounts = inventoryAccounts(companyId)
  const movements = year && computeAccountMovementsMapForFy(companyId, year)
  const balanceOf = ({ id, balance, is_posting }: Account): number => {
    if (!movements) return is_posting ? balance : 0
    const { debit, credit } = movements.get(id) ?? { debit: 0, credit: 0 }
    return debit - credit
  }
  const group = accounts.find((account) => knownCode(account) === INVENTORY)
  const groupBalance = sum(accounts, balanceOf, decimals)
  if (!warehouse?.account_id) return { account: group, balance: groupBalance, groupBalance }
  const own = accounts.find(({ id }) => id === warehouse.account_id)
  return { account: own ?? group, balance: own ? round(balanceOf(own), decimals) : 0, groupBalance }
}
