import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, route } from '../../http/routes.ts'
import { readFilters } from './filters.ts'
import { getReportFilterOptions } from './options.ts'
import { getReport, getReportsCatalog } from './registry.ts'
import { openRun, type ReportRun } from './run.ts'

const view = can('accounting.report.view', 'manufacturing.bom.view', 'manufacturing.order.view')

/** Always uses the user's own company, regardless of the request. Platform administrators have none. */
function openRequestedRun({ user, query }: Ctx): ReportRun {
  if (!user.company_id) throw new Refusal('معرف الشركة مطلوب.')
  return openRun(user.company_id, readFilters(query))
}

export const manufacturingReportRoutes: Route[] = [
  route('GET', 'manufacturing-reports/catalog', view, endpoint(getReportsCatalog)),
  route(
    'GET',
    ['manufacturing-reports/filter-options', 'manufacturing-reports/lookups'],
    view,
    endpoint((ctx) => getReportFilterOptions(openRequestedRun(ctx))),
  ),
  route(
    'GET',
    'manufacturing-reports/:id',
    view,
    endpoint((ctx) => getReport(ctx.params.id, openRequestedRun(ctx))),
  ),
]
