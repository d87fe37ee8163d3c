import { matchesSearch } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import type { FinishedGoodsReceipt, ProductionOrderStatus } from '../records.ts'
import { filterValue } from './filters.ts'
import {
  type DateRule,
  dateExpr,
  matchesProductAndCategory,
  statusCondition,
  within,
} from './orderSelection.ts'
import { buildRow, columnsOf, shownPercent, totals } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

interface StoredReceipt extends FinishedGoodsReceipt {
  order_number: string
  order_status: ProductionOrderStatus
  bom_id: string | null
  warehouse_name: string | null
  received_by_name: string | null
}

interface Receipt {
  receipt: StoredReceipt
  product: ReportProduct
}

const COLUMNS = columnsOf<Receipt>()(
  ['id', null, ({ receipt }) => receipt.id],
  ['orderId', null, ({ receipt }) => receipt.production_order_id],
  ['orderNumber', null, ({ receipt }) => receipt.order_number],
  ['orderStatus', null, ({ receipt }) => receipt.order_status],
  ['productId', null, ({ product }) => product.id],
  ['productName', null, ({ product }) => product.name],
  ['productSku', null, ({ product }) => product.sku],
  ['unit', null, ({ product }) => product.unit],
  ['warehouseId', null, ({ receipt }) => receipt.warehouse_id],
  ['warehouseName', null, ({ receipt }) => receipt.warehouse_name || '-'],
  ['receiptDate', null, ({ receipt }) => receipt.receipt_date || receipt.received_at],
  ['receivedAt', null, ({ receipt }) => receipt.received_at],
  ['acceptedQuantity', 4, ({ receipt }) => receipt.quantity],
  ['rejectedQuantity', 4, ({ receipt }) => receipt.rejected_quantity],
  ['unitCost', 4, ({ receipt }) => receipt.unit_cost],
  ['totalCost', 'money', ({ receipt }) => receipt.total_cost],
  ['lotNumber', null, ({ receipt }) => receipt.lot_number || '-'],
  ['receivedByName', null, ({ receipt }) => receipt.received_by_name || 'النظام الآلي'],
  ['notes', null, ({ receipt }) => receipt.notes || ''],
)

/** Receipts of finished goods, the latest first. */
export async function getFinishedProductionQuantities(run: ReportRun) {
  const receipts = selectReceipts(run)
  run.expectOrders(receipts.map(({ production_order_id: id }) => ({ id })))
  const found = await flatMapInTurns(receipts, (receipt) => {
    const { production_order_id: id, product_id, bom_id } = receipt
    const product = run.product(product_id)
    const isWanted = product && matchesProductAndCategory(run, { id, product_id, bom_id })
    return isWanted ? [buildRow(run, COLUMNS, { receipt, product })] : []
  })
  const rows = found.filter((row) =>
    matchesSearch(row, run.filters.search, [
      'orderNumber',
      'productName',
      'productSku',
      'warehouseName',
      'lotNumber',
      'receivedByName',
      'notes',
    ]),
  )
  const sums = totals(
    run,
    rows,
    ['totalAcceptedQuantity', 4, 'acceptedQuantity'],
    ['totalRejectedQuantity', 4, 'rejectedQuantity'],
    ['totalValuation', 'money', 'totalCost'],
  )
  const { totalAcceptedQuantity: accepted, totalRejectedQuantity: rejected } = sums
  const rejectionRate = shownPercent(rejected, accepted + rejected)
  return { summary: { receiptsCount: rows.length, ...sums, rejectionRate }, rows }
}

const RECEIVED: DateRule = { columns: ['receipt.receipt_date', 'receipt.received_at'], skipEmpty: true }

function selectReceipts({ companyId, filters, range }: ReportRun): StoredReceipt[] {
  const warehouse = filterValue(filters.warehouseId)
  const { sql, params } = and(
    { sql: 'receipt.company_id = ?', params: [companyId] },
    statusCondition(filters),
    equal('own.id', filters.orderId),
    warehouse
      ? {
          sql: '? IN (receipt.warehouse_id, own.destination_warehouse_id, own.warehouse_id)',
          params: [warehouse],
        }
      : undefined,
    within(range, RECEIVED),
  )
  return db.all<StoredReceipt>(
    `SELECT receipt.*, own.order_number, own.status AS order_status, own.bom_id,
       warehouse.name AS warehouse_name, receiver.name AS received_by_name
     FROM production_finished_goods_receipts receipt
     JOIN production_orders own ON own.id = receipt.production_order_id AND own.company_id = receipt.company_id
     LEFT JOIN warehouses warehouse
       ON warehouse.id = receipt.warehouse_id AND warehouse.company_id = receipt.company_id
     LEFT JOIN users receiver ON receiver.id = receipt.received_by
     WHERE ${sql} ORDER BY ${dateExpr(RECEIVED)} DESC, receipt.received_at DESC, receipt.rowid DESC`,
    ...params,
  )
}
