import { keepsStock } from '../../../core/itemTypes.ts'
import { matchesSearch } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { TOLERANCE } from '../requests.ts'
import { chosen } from './filters.ts'
import { getMaterialRequirementsReport, type RequiredMaterial } from './materialRequirements.ts'
import { buildRow, columnsOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

interface Stock {
  /** What lies in the warehouses in use or, where one is asked for, in that one. */
  available: number
  companyWide: number
}

interface Supply extends Stock {
  need: RequiredMaterial
  required: number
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

/** Whether there is enough of what open orders still need. */
export async function getRawMaterialAvailabilityAndShortages(run: ReportRun) {
  const { search, shortageOnly } = run.filters
  const stock = stockOf(run)
  const { materialSummary } = await getMaterialRequirementsReport(run)
  const rows = materialSummary
    .filter(({ rawMaterialId }) => keepsStock(run.product(rawMaterialId) ?? {}))
    .map((need) => {
      const found = stock.get(need.rawMaterialId) ?? { available: 0, companyWide: 0 }
      const required = need.totalRemainingRequiredQty
      const shortage = Math.max(0, required - found.available)
      return buildRow(run, COLUMNS, { ...found, need, required, shortage })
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

function stockOf({ companyId, filters }: ReportRun): Map<string, Stock> {
  const warehouse = chosen(filters.warehouseId) ?? null
  const found = db.all<Stock & { product_id: string }>(
    `SELECT stock.product_id, SUM(stock.quantity) AS companyWide,
       SUM(CASE WHEN warehouse.is_active = 1 AND warehouse.id = COALESCE(?, warehouse.id) THEN stock.quantity ELSE 0 END)
         AS available
     FROM warehouse_stock stock
     JOIN warehouses warehouse ON warehouse.id = stock.warehouse_id AND warehouse.company_id = stock.company_id
     WHERE stock.company_id = ? GROUP BY stock.product_id`,
    warehouse,
    companyId,
  )
  return new Map(found.map(({ product_id, ...stock }) => [product_id, stock]))
}
