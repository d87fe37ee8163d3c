import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { type Route, route } from '../../http/routes.ts'
import { generateReplenishmentPlan } from './planning.ts'
import { convertPlanToPurchaseDraft, getReplenishmentPlans } from './plans.ts'
import { getInventoryValuationReport } from './valuation.ts'

const order = can('purchasing.order.create')

export const replenishmentRoutes: Route[] = [
  route(
    'GET',
    'costing/inventory-valuation',
    can('accounting.report.view', 'inventory.product.view'),
    endpoint(({ companyId, query: { warehouseId, productId } }) =>
      getInventoryValuationReport(companyId, { warehouseId, productId }),
    ),
  ),
  route(
    'GET',
    'replenishment/plans',
    can('purchasing.order.view', 'inventory.product.view'),
    endpoint(({ companyId, query: { status } }) => getReplenishmentPlans(companyId, { status })),
  ),
  route(
    'POST',
    'replenishment/generate',
    order,
    endpoint((ctx) => generateReplenishmentPlan(ctx), {
      message: ({ generatedCount }) => `تم توليد خطة الشراء التلقائية (${generatedCount} مقترح).`,
    }),
  ),
  route(
    'POST',
    'replenishment/convert',
    order,
    endpoint((ctx) => convertPlanToPurchaseDraft(ctx, ctx.body.planId, ctx.body), {
      message: ({ message }) => message,
    }),
  ),
]
