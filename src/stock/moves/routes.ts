import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { readTextField } from '../../http/requestFields.ts'
import { type Route, route } from '../../http/routes.ts'
import { getStockMove } from './detail.ts'
import { moveList } from './history.ts'
import { getProductLedger } from './ledger.ts'
import { getWarehouseMovementReport, reportedMoves, sentFilters } from './movementReport.ts'
import { createManualMove } from './recording.ts'

const view = can('inventory.transfer.view', 'inventory.movement.view')

export const moveRoutes: Route[] = [
  route(
    'GET',
    'stock-moves',
    view,
    endpoint(({ companyId, query }) =>
      moveList(companyId, {
        startDate: query.start_date || query.startDate,
        endDate: query.end_date || query.endDate,
        limit: query.limit,
        offset: query.offset,
      }),
    ),
  ),
  route(
    'POST',
    'stock-moves',
    can('inventory.transfer.create'),
    endpoint((ctx) => createManualMove(ctx, ctx.body), {
      fieldsWithOwnMessage: ['quantity'],
      status: 201,
      message: 'تم تسجيل الحركة المخزنية بنجاح.',
    }),
  ),
  route(
    'GET',
    'stock-moves/:id',
    view,
    endpoint(({ companyId, params }) => getStockMove(companyId, params.id), {
      missing: 'حركة المخزون غير موجودة.',
    }),
  ),
  route(
    'GET',
    'products/:id/ledger',
    can('inventory.product.view'),
    endpoint(({ companyId, params, query }) =>
      getProductLedger(companyId, params.id, {
        warehouseId: readTextField(query, 'warehouseId'),
        fiscalYearId: readTextField(query, 'fiscalYearId'),
        startDate: readTextField(query, 'startDate'),
        endDate: readTextField(query, 'endDate'),
        year: query.year,
      }),
    ),
  ),
]

const viewReport = can('inventory.warehouse.view', 'accounting.report.view')

export const moveReportRoutes: Route[] = [
  route(
    'GET',
    ['warehouse-movements', 'warehouse-movement-report'],
    viewReport,
    endpoint(({ companyId, query }) => getWarehouseMovementReport(companyId, sentFilters(query))),
  ),
  route(
    'GET',
    'warehouse-movements/moves',
    viewReport,
    endpoint(({ companyId, query }) => reportedMoves(companyId, sentFilters(query))),
  ),
]
