import { safeDivide } from '../../../core/numbers.ts'
import { matchesProductCategory } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import { flatMapInTurns, mapInTurns } from '../../http/turns.ts'
import { filterValue } from './filters.ts'
import { statusCondition, within } from './orderSelection.ts'
import { buildRow, byText, columnsOf, percent, type RowOf } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

type LossCategory = 'OPERATIONAL_SCRAP' | 'FG_REJECTED'

interface StoredLoss {
  id: string
  production_order_id: string
  order_number: string
  order_status: string | null
  target_quantity: number | null
  bom_code: string | null
  bom_name: string | null
  product_id: string
  warehouse_id: string | null
  warehouse_name: string | null
  quantity: number
  cost: number
  reason: string | null
  notes: string | null
  recorded_by: string | null
  recorded_at: string
}

interface Loss {
  loss: StoredLoss
  product: ReportProduct
  category: LossCategory
}

const COLUMNS = columnsOf<Loss>()(
  ['id', null, ({ loss }) => loss.id],
  ['orderId', null, ({ loss }) => loss.production_order_id],
  ['orderNumber', null, ({ loss }) => loss.order_number],
  ['orderStatus', null, ({ loss }) => loss.order_status || 'IN_PROGRESS'],
  ['productId', null, ({ product }) => product.id],
  ['productName', null, ({ product }) => product.name],
  ['productSku', null, ({ product }) => product.sku],
  ['unit', null, ({ product }) => product.unit],
  ['bomCode', null, ({ loss }) => loss.bom_code || '-'],
  ['bomName', null, ({ loss }) => loss.bom_name || '-'],
  ['warehouseId', null, ({ loss }) => loss.warehouse_id],
  ['warehouseName', null, ({ loss }) => loss.warehouse_name || '-'],
  ['lossCategory', null, 'category'],
  ['quantity', 4, ({ loss }) => loss.quantity],
  ['unitCost', 4, ({ loss }) => safeDivide(loss.cost, loss.quantity)],
  ['scrapCost', 'money', ({ loss }) => loss.cost],
  ['wastePercentage', 'percent', ({ loss }) => percent(loss.quantity, loss.target_quantity ?? 0)],
  ['reason', null, ({ loss }) => loss.reason || 'هالك إنتاجي'],
  ['reportedByName', null, ({ loss }) => loss.recorded_by || 'مسؤول الإنتاج'],
  ['recordedAt', null, ({ loss }) => loss.recorded_at],
  ['notes', null, ({ loss }) => loss.notes || ''],
)

type LossIncidentRow = RowOf<Loss, typeof COLUMNS>

/** SQL for each kind of loss. The alias of its table is `loss`. */
const SOURCES: Readonly<
  Record<
    LossCategory,
    { figures: string; from: string; warehouses: string; products: string; days: string[]; stamp: string }
  >
> = {
  OPERATIONAL_SCRAP: {
    figures: 'loss.quantity, loss.scrap_cost AS cost, loss.reason',
    from: `production_scrap_logs loss JOIN production_orders own ON own.id = loss.production_order_id
      LEFT JOIN warehouses warehouse ON warehouse.id = own.source_warehouse_id AND warehouse.company_id = own.company_id
      LEFT JOIN users person ON person.id = loss.reported_by`,
    warehouses: 'own.source_warehouse_id, own.destination_warehouse_id, own.warehouse_id',
    products: 'loss.product_id, own.product_id',
    days: ['loss.scrap_date', 'loss.created_at'],
    stamp: 'loss.created_at',
  },
  FG_REJECTED: {
    figures: `loss.rejected_quantity AS quantity, loss.rejected_quantity * loss.unit_cost AS cost,
      'تالف فحص الجودة واستلام المنتج التام' AS reason`,
    from: `production_finished_goods_receipts loss
      JOIN production_orders own ON own.id = loss.production_order_id AND loss.rejected_quantity > 0
      LEFT JOIN warehouses received ON received.id = loss.warehouse_id AND received.company_id = own.company_id
      LEFT JOIN warehouses warehouse ON warehouse.id = COALESCE(received.id, own.destination_warehouse_id)
        AND warehouse.company_id = own.company_id
      LEFT JOIN users person ON person.id = loss.received_by`,
    warehouses: 'loss.warehouse_id, own.destination_warehouse_id, own.warehouse_id',
    products: 'loss.product_id',
    days: ['loss.receipt_date', 'loss.received_at'],
    stamp: 'loss.received_at',
  },
}

/** The losses in the report's range of days, regardless of the date of their order, the latest first. */
export async function lossIncidents(run: ReportRun): Promise<LossIncidentRow[]> {
  const losses = await flatMapInTurns(['OPERATIONAL_SCRAP', 'FG_REJECTED'] as const, (category) =>
    lossesOf(run, category).filter(({ product }) => matchesProductCategory(product, run.filters.category)),
  )
  losses.sort((a, b) => byText(b.loss.recorded_at, a.loss.recorded_at))
  return mapInTurns(losses, (loss) => buildRow(run, COLUMNS, loss))
}

function lossesOf(run: ReportRun, category: LossCategory): Loss[] {
  const { companyId, filters, range } = run
  const { figures, from, warehouses, products, days, stamp } = SOURCES[category]
  const oneOf = (columns: string, id: string | null | undefined) =>
    id ? { sql: `? IN (${columns})`, params: [id] } : undefined
  const { sql, params } = and(
    { sql: 'own.company_id = ?', params: [companyId] },
    statusCondition(filters),
    equal('own.id', filters.orderId),
    oneOf(products, filters.productId),
    oneOf(warehouses, filterValue(filters.warehouseId)),
    within(range, { columns: days, skipEmpty: true }),
  )
  return db
    .all<StoredLoss>(
      `SELECT loss.id, loss.production_order_id, own.order_number, own.status AS order_status, own.target_quantity,
         bom.code AS bom_code, bom.name AS bom_name, loss.product_id, warehouse.id AS warehouse_id,
         warehouse.name AS warehouse_name, loss.notes, person.name AS recorded_by, ${stamp} AS recorded_at, ${figures}
       FROM ${from} LEFT JOIN boms bom ON bom.id = own.bom_id AND bom.company_id = own.company_id
       WHERE ${sql} ORDER BY loss.rowid`,
      ...params,
    )
    .flatMap((loss) => {
      const product = run.product(loss.product_id)
      return product ? [{ loss, product, category }] : []
    })
}
