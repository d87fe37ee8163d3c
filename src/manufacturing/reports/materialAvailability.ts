import { sum } from '../../../core/aggregates.ts'
import { keepsStock } from '../../../core/itemTypes.ts'
import { matchesSearch } from '../../../core/reportMatching.ts'
import { TOLERANCE } from '../requests.ts'
import { stockOf } from '../stock.ts'
import { getMaterialRequirementsReport, type RequiredMaterial } from './materialRequirements.ts'
import { buildRow, columnsOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'
import { activeWarehouses } from './yearStock.ts'

interface Supply {
  need: RequiredMaterial
  required: number
  /** Stock in all active warehouses, or in the filtered one. */
  available: number
  companyWide: number
  shortage: number
}

const isShort = ({ shortage }: Supply): boolean => shortage > TOLERANCE

const COLUMNS = columnsOf<Supply>()(
  ['rawMaterialId', null, ({ need }) => need.rawMaterialId],
  ['rawMaterialName', null, ({ need }) => need.rawMaterialName],
  ['rawMaterialSku', null, ({ need }) => need.rawMaterialSku],
  ['unit', null, ({ need }) => need.unit],
  ['unitCost', 4, ({ need }) => need.unitCost],
  ['totalRemainingRequiredQty', 4, 'required'],
  ['availableWarehouseStock', 4, 'available'],
  ['companyWideStock', 4, 'companyWide'],
  ['shortageQuantity', 4, 'shortage'],
  ['shortageCost', 'money', ({ shortage, need }) => shortage * need.unitCost],
  [
    'coveragePercentage',
    'percent',
    ({ available, required }) => (required > 0 ? Math.min(100, (available / required) * 100) : 100),
  ],
  ['stockStatus', null, statusOf],
  ['isShortage', null, isShort],
)

function statusOf(supply: Supply): 'AVAILABLE' | 'PARTIAL' | 'CRITICAL_SHORTAGE' {
  if (!isShort(supply)) return 'AVAILABLE'
  return supply.available > 0 ? 'PARTIAL' : 'CRITICAL_SHORTAGE'
}

/**
 * Compares the current stock with what open orders still need. Orders of all years count, because they all
 * take their materials from the stock of the effective year.
 */
export async function getRawMaterialAvailabilityAndShortages(run: ReportRun) {
  const { search, shortageOnly } = run.filters
  const { materialSummary } = await getMaterialRequirementsReport(run)
  const stock = stockOf(
    run.companyId,
    materialSummary.map(({ rawMaterialId }) => rawMaterialId),
  )
  const warehouses = activeWarehouses(run)
  const rows = materialSummary
    .filter(({ rawMaterialId }) => keepsStock(run.product(rawMaterialId) ?? {}))
    .map((need) => {
      const { rawMaterialId, totalRemainingRequiredQty: required } = need
      const available = sum(warehouses, ({ id }) => stock(rawMaterialId, id), 4)
      const shortage = Math.max(0, required - available)
      const companyWide = stock(rawMaterialId)
      return buildRow(run, COLUMNS, { need, required, available, companyWide, shortage })
    })
    .filter(
      (row) =>
        (!shortageOnly || row.isShortage) &&
        matchesSearch(row, search, ['rawMaterialName', 'rawMaterialSku']),
    )
  const shortageItemsCount = rows.filter(({ isShortage }) => isShortage).length
  const summary = {
    totalMaterialsEvaluated: rows.length,
    shortageItemsCount,
    criticalShortageCount: rows.filter(({ stockStatus }) => stockStatus === 'CRITICAL_SHORTAGE').length,
    ...totals(run, rows, ['totalShortageValue', 'money', 'shortageCost']),
    fullyAvailableCount: rows.length - shortageItemsCount,
  }
  return { filters: run.filters, summary, rows }
}
