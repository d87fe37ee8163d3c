import { nowUtc, storedNow } from '../../../core/dates.ts'
import { existingUserId } from '../../company/users.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { quantityLeaving } from '../../stock/lastPack.ts'
import { shortage } from '../../stock/leftBehind.ts'
import { allowsNegativeStock } from '../../stock/negativeStock.ts'
import { recordEvent } from '../audit.ts'
import type { Bom } from '../records.ts'
import { quantityText } from '../requests.ts'
import { syncProductionOrderCosts } from './costSync.ts'
import { type ProductionOrderDetails, requireProductionOrder } from './orders.ts'
import { planMaterials } from './planning.ts'
import { calculateMaterialRequirements } from './requirements.ts'

/**
 * Releases a draft, so that materials can be issued. Refuses if materials are missing and no shortage is
 * allowed.
 */
export function releaseProductionOrder(
  ctx: Ctx,
  id: string,
  { allowShortage = false }: { allowShortage?: boolean } = {},
): ProductionOrderDetails {
  const { companyId } = ctx
  const order = requireProductionOrder(companyId, id)
  const { status, target_quantity: targetQuantity, bom_id, start_date } = order
  if (status !== 'DRAFT')
    throw new Refusal(`لا يمكن إطلاق أمر إنتاج بحالة (${status}). يجب أن يكون الأمر في حالة مسودة (DRAFT).`)
  if (!(targetQuantity > 0)) throw new Refusal('الكمية المستهدفة لأمر الإنتاج يجب أن تكون أكبر من الصفر.')
  if (!findOwned<Bom>('boms', companyId, bom_id)?.is_active)
    throw new Refusal('شجرة المواد (BOM) المرتبطة بأمر الإنتاج معطلة أو غير نشطة.')
  assertOpenFor(ctx, 'PRODUCTION_RELEASE', start_date || nowUtc().slice(0, 10))
  if (!allowShortage && !allowsNegativeStock(companyId, 'stockMove')) assertMaterialsAvailable(order)

  const released_by = existingUserId(ctx.user.id) ?? null
  db.transaction(() => {
    planMaterials(companyId, id)
    updateRow('production_orders', id, {
      status: 'RELEASED',
      released_at: storedNow(),
      released_by,
      // Stores the plan with the order, so that later changes of the bill do not affect it.
      planned_labor_cost: order.planned_labor_cost,
      planned_overhead_cost: order.planned_overhead_cost,
      planned_labor_hours: order.planned_labor_hours,
      planned_machine_hours: order.planned_machine_hours,
    })
    const details = { orderNumber: order.order_number, targetQuantity }
    recordEvent(ctx, 'PROD_ORDER_RELEASE', 'production_order', id, details)
  })
  return requireProductionOrder(companyId, id)
}

function assertMaterialsAvailable({ company_id, id, source_warehouse_name }: ProductionOrderDetails): void {
  const { components } = calculateMaterialRequirements(company_id, { orderId: id })
  const short = components.find((component) => {
    const { product_id: productId, warehouse_id: warehouseId, shortage_quantity: missing } = component
    const available = component.warehouse_available_quantity
    const goods = { productId, warehouseId, quantity: available + missing }
    return missing > 0 && quantityLeaving(company_id, goods, nowUtc().slice(0, 10)) > available
  })
  if (!short) return
  const available = quantityText(short.warehouse_available_quantity)
  const required = quantityText(short.required_quantity)
  throw shortage(
    company_id,
    { productId: short.product_id, warehouseId: short.warehouse_id },
    `لا يمكن إطلاق أمر الإنتاج لعدم توفر رصيد كافٍ من المادة الخام (${short.name}) في المستودع المحدد (${source_warehouse_name ?? 'مستودع الصرف'}). المتاح: ${available}، المطلوب: ${required}.`,
  )
}

export function startProductionOrder(ctx: Ctx, id: string): ProductionOrderDetails {
  const { companyId } = ctx
  const order = requireProductionOrder(companyId, id)
  const { status, start_date, order_number: orderNumber } = order
  assertOpenFor(ctx, 'PRODUCTION_PLAN', start_date)
  if (status === 'IN_PROGRESS') return order
  if (status === 'DRAFT') throw new Refusal('يجب إطلاق أمر الإنتاج (RELEASED) أولاً قبل بدء التشغيل.')
  if (status !== 'RELEASED' && status !== 'PARTIALLY_COMPLETED')
    throw new Refusal(`لا يمكن بدء تشغيل أمر إنتاج بحالة (${status}).`)

  const started_at = order.started_at ?? storedNow()
  db.transaction(() => {
    updateRow('production_orders', id, { status: 'IN_PROGRESS', started_at })
    recordEvent(ctx, 'PROD_ORDER_START', 'production_order', id, { orderNumber })
  })
  return requireProductionOrder(companyId, id)
}

/**
 * Completes an order that has produced something. Its remaining work in progress stays until the order is
 * closed.
 */
export function completeProductionOrder(ctx: Ctx, id: string): ProductionOrderDetails {
  const { companyId } = ctx
  const order = requireProductionOrder(companyId, id)
  const { status, order_number: orderNumber, produced_quantity: producedQuantity } = order
  const day = order.end_date || order.start_date
  assertOpenFor(ctx, 'PRODUCTION_END', day)
  if (status === 'COMPLETED') return order
  if (status !== 'IN_PROGRESS' && status !== 'PARTIALLY_COMPLETED')
    throw new Refusal(`لا يمكن إتمام أمر إنتاج بحالة (${status}).`)
  if (!(producedQuantity > 0))
    throw new Refusal('لا يمكن إتمام أمر الإنتاج قبل استلام أي كمية من المنتج التام المصنع.')

  db.transaction(() => {
    updateRow('production_orders', id, { status: 'COMPLETED', completed_at: storedNow() })
    recordEvent(ctx, 'PROD_ORDER_COMPLETE', 'production_order', id, { orderNumber, producedQuantity })
  })
  syncProductionOrderCosts(ctx, id, day)
  return requireProductionOrder(companyId, id)
}
