import { endpoint } from '../../http/endpoint.ts'
import { requireAuth } from '../../http/guards.ts'
import { type Route, route } from '../../http/routes.ts'
import { getNotificationsForUser, markAllNotificationsRead, markNotificationRead } from './notifications.ts'
import { reconcileAll } from './runs.ts'

export const notificationRoutes: Route[] = [
  route(
    'GET',
    'notifications',
    requireAuth,
    endpoint(
      (ctx) => {
        reconcileAll(ctx.companyId)
        return getNotificationsForUser(ctx.companyId, ctx)
      },
      { message: null },
    ),
  ),
  route(
    'PUT',
    'notifications/read-all',
    requireAuth,
    endpoint(({ companyId, user }) => {
      markAllNotificationsRead(companyId, user.id)
      return { success: true }
    }),
  ),
  route(
    'PUT',
    'notifications/:id/read',
    requireAuth,
    endpoint(({ companyId, user, params }) => ({
      success: markNotificationRead(companyId, user.id, params.id),
    })),
  ),
]
