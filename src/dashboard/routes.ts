import { wholeNumber } from '../../core/numbers.ts'
import { endpoint } from '../http/endpoint.ts'
import { type Guard, refuse, requireAuth } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'
import { getDashboardMetrics } from './dashboard.ts'
import { getMonthlyBusinessAnalytics } from './monthlyAnalytics.ts'
import {
  getUserDashboardPreferences,
  resetUserDashboardPreferences,
  saveUserDashboardPreferences,
} from './preferences.ts'
import { CHART_WIDGETS, canUserAccessWidget } from './widgets.ts'

const canSeeChart: Guard = (ctx) => {
  const closed = CHART_WIDGETS.find((widget) => !canUserAccessWidget(ctx, widget))
  return !closed || refuse(ctx, closed.requiredPermissions)
}

export const dashboardRoutes: Route[] = [
  route(
    'GET',
    'dashboard',
    requireAuth,
    endpoint((ctx) => getDashboardMetrics(ctx.companyId, ctx)),
  ),
  route(
    'GET',
    'dashboard/monthly-analytics',
    [requireAuth, canSeeChart],
    endpoint(({ companyId, query, clientLocalDate }) => {
      const period = query.period || (wholeNumber(query.months) === 12 ? '12m' : '6m')
      return getMonthlyBusinessAnalytics(companyId, period, clientLocalDate)
    }),
  ),
  route(
    'GET',
    'dashboard/preferences',
    requireAuth,
    endpoint(({ user }) => getUserDashboardPreferences(user.id, user.company_id)),
  ),
  route(
    'PUT',
    'dashboard/preferences',
    requireAuth,
    endpoint((ctx) => saveUserDashboardPreferences(ctx, ctx.body.preferences ?? ctx.bodyList), {
      message: 'تم حفظ تفضيلات لوحة التحكم بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'dashboard/preferences',
    requireAuth,
    endpoint(
      ({ user }) => {
        resetUserDashboardPreferences(user.id, user.company_id)
        return { success: true }
      },
      { message: 'تمت استعادة الترتيب الافتراضي لمؤشرات لوحة التحكم.' },
    ),
  ),
]
