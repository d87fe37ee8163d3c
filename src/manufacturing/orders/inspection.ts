import { existingUserId } from '../../company/users.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { ProductLot } from '../../stock/lots/lots.ts'
import { newRecordId, type QcStatus } from '../records.ts'
import { readOptionalAmount, readTextField } from '../requests.ts'
import { getProductionOrder, type ProductionOrderDetails, requireProductionOrder } from './orders.ts'

/** Records a quality inspection. Its result becomes the order's `qc_status`. */
export function recordQcInspection(ctx: Ctx, orderId: string, data: RequestData): ProductionOrderDetails {
  const { companyId } = ctx
  const order = getProductionOrder(companyId, orderId)
  if (!order) throw new Refusal('أمر التصنيع غير موجود.')
  const quantityOf = (name: string) => readOptionalAmount(data, name) ?? 0
  const accepted = quantityOf('acceptedQuantity')
  const rejected = quantityOf('rejectedQuantity')
  const lotId = readTextField(data, 'lotId')
  if (lotId) requireOwned<ProductLot>('product_lots', companyId, lotId, 'التشغيلة غير موجودة.')
  const status = resultOf(accepted, rejected)
  const inspection = {
    id: newRecordId('qc_inspections'),
    company_id: companyId,
    production_order_id: orderId,
    lot_id: lotId || null,
    product_id: order.product_id,
    inspected_quantity: quantityOf('inspectedQuantity'),
    accepted_quantity: accepted,
    rejected_quantity: rejected,
    rework_quantity: quantityOf('reworkQuantity'),
    defect_category: readTextField(data, 'defectCategory'),
    status,
    notes: readTextField(data, 'notes'),
    inspector_id: existingUserId(ctx.user.id),
  }
  db.transaction(() => {
    insertRow('qc_inspections', inspection)
    updateRow('production_orders', orderId, { qc_status: status })
  })
  return requireProductionOrder(companyId, orderId)
}

function resultOf(accepted: number, rejected: number): QcStatus {
  if (rejected === 0) return 'PASSED'
  return accepted > 0 ? 'PARTIAL' : 'REJECTED'
}
