import { CHOOSING_KEYS } from '../../core/permissions.ts'
import { hideFields } from '../access/hiddenFields.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { can, requireAuth } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'
import { getBom, getBoms } from './bills/bills.ts'
import { createBom, deleteBom, toggleBomActive, updateBom } from './bills/maintenance.ts'
import { calculateRequirements } from './bills/scaling.ts'
import { getCostCenters } from './costCenters.ts'
import { calculateProductionOrderCosting } from './costing/orderCosting.ts'
import { calculateProductProfitability } from './costing/profitability.ts'
import { determineReturnOrReversalValuation } from './costing/returnValuation.ts'
import { orderRoutes } from './orders/routes.ts'

const viewBills = can('manufacturing.bom.view')

const findBills = ({ companyId, query }: Ctx) =>
  getBoms(companyId, {
    productId: query.product_id,
    status: query.status,
    search: query.q || query.search,
    isActive: query.is_active === undefined ? undefined : ['1', 'true'].includes(query.is_active),
  })
const showBill = endpoint(({ companyId, params }) => getBom(companyId, params.id), {
  missing: 'قائمة المواد (BOM) غير موجودة.',
})

const ownMessage = { message: ({ message }: { message: string }) => message }

const billRoutes: Route[] = [
  route(
    'GET',
    'boms',
    can(CHOOSING_KEYS.boms),
    endpoint((ctx) => hideFields(ctx, ['manufacturing.bom.view'], /cost/i, findBills(ctx))),
  ),
  route(
    'GET',
    'boms/print',
    [requireAuth, can('manufacturing.bom.print_list', 'manufacturing.bom.print')],
    endpoint(findBills),
  ),
  route(
    'POST',
    'boms',
    can('manufacturing.bom.create'),
    endpoint((ctx) => createBom(ctx, ctx.body), {
      fieldsWithOwnMessage: ['quantity'],
      status: 201,
      message: 'تم إنشاء قائمة المواد (BOM) بنجاح.',
    }),
  ),
  route(
    'POST',
    'boms/calculate',
    viewBills,
    endpoint(({ companyId, body }) => calculateRequirements(companyId, body)),
  ),
  route(
    'PUT',
    'boms/:id/toggle-active',
    can('manufacturing.bom.edit'),
    endpoint((ctx) => toggleBomActive(ctx, ctx.params.id), ownMessage),
  ),
  route(
    'GET',
    'boms/:id/print',
    [requireAuth, can('manufacturing.bom.print_details', 'manufacturing.bom.print')],
    showBill,
  ),
  route('GET', 'boms/:id', viewBills, showBill),
  route(
    'PUT',
    'boms/:id',
    can('manufacturing.bom.edit'),
    endpoint((ctx) => updateBom(ctx, ctx.params.id, ctx.body), {
      fieldsWithOwnMessage: ['quantity'],
      message: 'تم تحديث قائمة المواد (BOM) بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'boms/:id',
    can('manufacturing.bom.delete'),
    endpoint((ctx) => deleteBom(ctx, ctx.params.id), ownMessage),
  ),
]

/** The fiscal year named in the query or in a header. */
const namedYear = ({ query, req }: Ctx): string | undefined =>
  query.fiscal_year_id || query.fiscalYearId || [req.headers['x-fiscal-year-id']].flat()[0]

const costingRoutes: Route[] = [
  route(
    'GET',
    'cost-centers',
    can('accounting.account.view', 'manufacturing.order.view'),
    endpoint(({ companyId }) => getCostCenters(companyId)),
  ),
  route(
    'GET',
    ['production-orders/:id/costing', 'costing/production-orders/:id'],
    can('manufacturing.order.view'),
    endpoint(({ companyId, params }) => calculateProductionOrderCosting(companyId, params.id)),
  ),
  route(
    'GET',
    'costing/product-profitability',
    can('accounting.report.view', 'manufacturing.order.view'),
    endpoint((ctx) => {
      const { productId, fromDate, toDate } = ctx.query
      const filters = { productId, fromDate, toDate, fiscalYearId: namedYear(ctx) }
      return calculateProductProfitability(ctx.companyId, filters)
    }),
  ),
  route(
    'POST',
    'costing/reversal-valuation',
    can('accounting.report.view', 'inventory.product.view'),
    endpoint(({ companyId, body }) => determineReturnOrReversalValuation(companyId, body)),
  ),
]

export const manufacturingRoutes: Route[] = [...billRoutes, ...orderRoutes, ...costingRoutes]
