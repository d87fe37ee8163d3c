import { textOf } from '../../../core/text.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { type Guard, requirePermission } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { readField } from '../requests.ts'
import { cancelProductionOrder } from './ending.ts'
import { completeProductionOrder, releaseProductionOrder, startProductionOrder } from './lifecycle.ts'
import { type ProductionOrderDetails, requireProductionOrder } from './orders.ts'

interface Change {
  /** The right that the change's own route requires. */
  permission: PermissionKey
  run(ctx: Ctx, id: string, details: RequestData): ProductionOrderDetails
}

const CHANGES: ReadonlyMap<string, Change> = new Map([
  ['RELEASED', { permission: 'manufacturing.order.approve', run: release }],
  ['IN_PROGRESS', { permission: 'manufacturing.order.approve', run: startProductionOrder }],
  ['COMPLETED', { permission: 'manufacturing.order.post', run: completeProductionOrder }],
  ['CANCELLED', { permission: 'manufacturing.order.cancel', run: cancelProductionOrder }],
  ['DRAFT', { permission: 'manufacturing.order.edit', run: returnToDraft }],
])

/**
 * Requires the right for the target status, so that a user who may only edit orders cannot release or cancel
 * them here.
 */
export const canChangeStatus: Guard = (ctx) => {
  const change = CHANGES.get(textOf(ctx.body.status))
  return !change || requirePermission(change.permission)(ctx)
}

/** Changes an order's status by running the action that leads to it. */
export function updateProductionOrderStatus(
  ctx: Ctx,
  id: string,
  target: unknown,
  details: RequestData = {},
): ProductionOrderDetails {
  const order = requireProductionOrder(ctx.companyId, id)
  const wanted = textOf(target)
  if (wanted === order.status) return order
  if (order.status === 'COMPLETED') throw new Refusal('أمر الإنتاج مكتمل نهائياً ولا يمكن تغيير حالته.')
  if (order.status === 'CANCELLED')
    throw new Refusal('أمر الإنتاج ملغي ولا يمكن إعادة تفعيله أو تغيير حالته.')
  const change = CHANGES.get(wanted)
  if (!change) throw new Refusal(`حالة أمر الإنتاج المطلوبة (${wanted}) غير صالحة.`)
  return change.run(ctx, id, details)
}

function release(ctx: Ctx, id: string, details: RequestData): ProductionOrderDetails {
  const allowShortage = ['allowShortage', 'ignoreShortage'].some((name) => readField(details, name) === true)
  return releaseProductionOrder(ctx, id, { allowShortage })
}

function returnToDraft(ctx: Ctx, id: string): ProductionOrderDetails {
  const { status } = requireProductionOrder(ctx.companyId, id)
  if (status !== 'RELEASED') throw new Refusal(`لا يمكن إعادة أمر الإنتاج إلى مسودة من حالة (${status}).`)
  updateRow('production_orders', id, {
    status: 'DRAFT',
    released_at: null,
    released_by: null,
    planned_labor_cost: null,
    planned_overhead_cost: null,
    planned_labor_hours: null,
    planned_machine_hours: null,
  })
  return requireProductionOrder(ctx.companyId, id)
}
