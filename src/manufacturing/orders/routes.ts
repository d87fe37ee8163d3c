import { requireApproval } from '../../access/approval.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { type Route, route } from '../../http/routes.ts'
import { cancellationDayRoute } from '../../ledger/fiscal/cancellationDay.ts'
import { inActiveYear } from '../../ledger/fiscal/context.ts'
import { allocationsOf } from '../costing/inputs.ts'
import { MISSING_ORDER } from '../movementPoster.ts'
import { readTextField } from '../requests.ts'
import { recordDirectLaborAndOverhead, recordProductionCostAllocation } from './costs.ts'
import { cancelProductionOrder, closeProductionOrder } from './ending.ts'
import { recordQcInspection } from './inspection.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { reverseMaterialIssue } from './issueReversal.ts'
import { completeProductionOrder, releaseProductionOrder, startProductionOrder } from './lifecycle.ts'
import { getProductionOrder, orderList, type ProductionOrderDetails } from './orders.ts'
import { createProductionOrder, updateProductionOrder } from './planning.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { receiptToUndo, reverseFinishedGoodsReceipt } from './receiptReversal.ts'
import { calculateMaterialRequirements } from './requirements.ts'
import { returnMaterialsFromProduction } from './returns.ts'
import { recordScrapAndLoss } from './scrap.ts'
import { canChangeStatus, updateProductionOrderStatus } from './status.ts'

const viewOrders = can('manufacturing.order.view')

type Act = (ctx: Ctx, id: string, data: RequestData) => ProductionOrderDetails

/** A route for an action on one order. */
const actionRoute = (
  path: string,
  permission: PermissionKey,
  run: Act,
  message: string,
  fieldsWithOwnMessage?: readonly string[],
): Route =>
  route(
    'POST',
    `production-orders/:id/${path}`,
    can(permission),
    endpoint((ctx) => run(ctx, ctx.params.id, ctx.body), { message, fieldsWithOwnMessage }),
  )

function approve(ctx: Ctx, action: string): void {
  requireApproval(ctx, { action, entityType: 'ProductionOrder', entityId: ctx.params.id })
}

export const orderRoutes: Route[] = [
  route(
    'GET',
    'production-orders',
    viewOrders,
    endpoint(({ companyId, query }) =>
      orderList(companyId, {
        status: query.status,
        productId: readTextField(query, 'productId'),
        bomId: readTextField(query, 'bomId'),
        warehouseId: readTextField(query, 'warehouseId'),
      }),
    ),
  ),
  route(
    'POST',
    'production-orders',
    can('manufacturing.order.create'),
    endpoint((ctx) => createProductionOrder(ctx, ctx.body), {
      status: 201,
      message: 'تم إنشاء أمر الإنتاج بنجاح.',
    }),
  ),
  route(
    'POST',
    'production-orders/calculate-requirements',
    viewOrders,
    endpoint(({ companyId, body }) => calculateMaterialRequirements(companyId, body)),
  ),
  route(
    'GET',
    'production-orders/:id/requirements',
    viewOrders,
    endpoint(({ companyId, params }) => calculateMaterialRequirements(companyId, { orderId: params.id })),
  ),
  actionRoute(
    'start',
    'manufacturing.order.approve',
    startProductionOrder,
    'تم بدء تشغيل أمر الإنتاج بنجاح.',
  ),
  route(
    'POST',
    'production-orders/:id/cancel',
    can('manufacturing.order.cancel'),
    endpoint(
      inActiveYear((ctx) => {
        approve(ctx, 'CANCEL_PRODUCTION_ORDER')
        return cancelProductionOrder(ctx, ctx.params.id, ctx.body)
      }),
      { message: 'تم إلغاء أمر الإنتاج بنجاح.' },
    ),
  ),
  actionRoute('complete', 'manufacturing.order.post', completeProductionOrder, 'تم إتمام أمر الإنتاج بنجاح.'),
  route(
    'PUT',
    'production-orders/:id/status',
    [can('manufacturing.order.edit'), canChangeStatus],
    endpoint(
      (ctx) => {
        approve(ctx, 'UPDATE_PRODUCTION_ORDER_STATUS')
        return updateProductionOrderStatus(ctx, ctx.params.id, ctx.body.status, ctx.body)
      },
      { message: 'تم تحديث حالة أمر الإنتاج بنجاح.' },
    ),
  ),
  route(
    'GET',
    'production-orders/:id',
    viewOrders,
    endpoint(({ companyId, params, query }) => getProductionOrder(companyId, params.id, query.date), {
      missing: MISSING_ORDER,
    }),
  ),
  route(
    'PUT',
    'production-orders/:id',
    can('manufacturing.order.edit'),
    endpoint((ctx) => updateProductionOrder(ctx, ctx.params.id, ctx.body), {
      message: 'تم تعديل أمر الإنتاج بنجاح.',
    }),
  ),
  actionRoute(
    'release',
    'manufacturing.order.approve',
    (ctx, id) => releaseProductionOrder(ctx, id),
    'تم إطلاق أمر التصنيع بنجاح.',
  ),
  actionRoute(
    'issue-materials',
    'manufacturing.consumption.create',
    issueMaterialsToProduction,
    'تم صرف الخامات ورسملتها في الإنتاج تحت التشغيل بنجاح.',
    ['quantity'],
  ),
  actionRoute(
    'return-materials',
    'manufacturing.consumption.create',
    returnMaterialsFromProduction,
    'تم إرجاع المواد غير المستخدمة إلى المستودع وتخفيض الإنتاج تحت التشغيل بنجاح.',
  ),
  actionRoute(
    'reverse-issue',
    'manufacturing.consumption.create',
    inActiveYear(reverseMaterialIssue),
    'تم عكس حركة صرف الخامات بحركة تعويضية موثقة بنجاح.',
  ),
  actionRoute(
    'conversion-cost',
    'manufacturing.order.edit',
    recordDirectLaborAndOverhead,
    'تم تحميل تكاليف العمالة والتشغيل على الإنتاج تحت التشغيل بنجاح.',
  ),
  actionRoute(
    'scrap',
    'manufacturing.scrap.create',
    recordScrapAndLoss,
    'تم إثبات تالف وخسائر التصنيع بنجاح.',
    ['quantity'],
  ),
  actionRoute('qc', 'manufacturing.order.edit', recordQcInspection, 'تم تسجيل فحص الجودة بنجاح.'),
  actionRoute(
    'receive-fg',
    'manufacturing.order.post',
    receiveFinishedGoods,
    'تم استلام المنتج التام وتخفيض الإنتاج تحت التشغيل بنجاح.',
    ['quantity'],
  ),
  actionRoute(
    'reverse-receipt',
    'manufacturing.order.post',
    inActiveYear(reverseFinishedGoodsReceipt),
    'تم عكس استلام المنتج التام وإعادة تكلفته إلى الإنتاج تحت التشغيل بنجاح.',
    ['quantity'],
  ),
  cancellationDayRoute(
    'production-orders',
    can('manufacturing.order.post'),
    ({ companyId, clientLocalDate, params }) => {
      const order = getProductionOrder(companyId, params.id)
      return order && receiptToUndo(order, clientLocalDate)
    },
  ),
  actionRoute(
    'close',
    'manufacturing.order.post',
    closeProductionOrder,
    'تم إقفال أمر التصنيع واحتساب فروق التكلفة بنجاح.',
  ),
  actionRoute(
    'cost-allocation',
    'manufacturing.order.edit',
    recordProductionCostAllocation,
    'تم تحميل التكلفة الإضافية على أمر الإنتاج بنجاح.',
  ),
  route(
    'GET',
    'production-orders/:id/cost-allocations',
    viewOrders,
    endpoint(({ companyId, params }) => allocationsOf(companyId, [params.id])),
  ),
]
