import { entryDecimals } from '../../core/entries.ts'
import { decimalPlaces } from '../../core/numbers.ts'
import { extendSettings } from '../company/companySettings.ts'
import { db } from '../db/connections.ts'
import { ROUNDED } from '../db/stockDays.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { resolveWarehouseAccount } from './documents/accounts.ts'
import { addWaitingAmount } from './smallDifferences.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/*
 * Keeps stock and inventory accounts equal when a company changes the decimals of its amounts, such as from two to the
 * three of a dinar. Its accounts keep what was booked with the former decimals, but the value of its stock is rounded to
 * the new ones from now on. The difference waits for the next entry of each inventory account.
 */
extendSettings({
  read: () => ({}),
  changed(companyId, changes, before) {
    const former = placesOf(before.number_decimal_places)
    const current = placesOf(changes.number_decimal_places ?? before.number_decimal_places)
    if (former === current) return
    for (const { gained, warehouseId, yearId } of newRoundings(companyId, former, current)) {
      const { id } =
        resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
      addWaitingAmount({ companyId, accountId: id, yearId }, gained)
    }
  },
})

const placesOf = (setting: unknown): number => entryDecimals(decimalPlaces(setting))

/** By how much the value of the stock changes in each fiscal year and warehouse. */
function newRoundings(companyId: string, former: number, current: number) {
  const worth = `ABS(held_in_year) * ${COST_IN_YEAR('product', 'stock.fiscal_year_id')}`
  const rounded = (decimals: number) => ROUNDED(worth, String(10 ** decimals))
  return db.all<{ gained: number; warehouseId: string | null; yearId: string }>(
    `SELECT stock.fiscal_year_id AS yearId, stock.warehouse_id AS warehouseId,
       TOTAL(SIGN(held_in_year) * (${rounded(current)} - ${rounded(former)})) AS gained
     FROM stock_days stock JOIN products product ON product.id = product_id
     WHERE stock.company_id = ? AND is_latest AND held_in_year <> 0 GROUP BY 1, 2`,
    companyId,
  )
}
