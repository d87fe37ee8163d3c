import type { Rights } from '../../core/permissions.ts'
import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { canUserAccessWidget, WIDGET_CATALOG } from './widgets.ts'

/** Place and visibility of one widget on a user's dashboard. There is one row per user, company and widget. */
export interface WidgetPreference {
  widget_id: string
  is_visible: number
  sort_order: number
  config_json: string
}

/** Empty for a user without a company. */
export function getUserDashboardPreferences(userId: string, companyId: string | null): WidgetPreference[] {
  return db.all<WidgetPreference>(
    `SELECT widget_id, is_visible, sort_order, config_json FROM user_dashboard_preferences
     WHERE user_id = ? AND company_id = ? ORDER BY sort_order`,
    userId,
    companyId,
  )
}

export function saveUserDashboardPreferences(ctx: Ctx, sent: unknown): WidgetPreference[] {
  const { user, companyId } = ctx
  if (!Array.isArray(sent)) throw new Refusal('Preferences must be an array.')
  const preferences = sent.map(readPreference)
  assertAllowed(ctx, preferences)
  db.transaction(() => {
    for (const { widget_id, is_visible, sort_order, config_json } of preferences)
      db.run(
        `INSERT INTO user_dashboard_preferences
           (id, user_id, company_id, widget_id, is_visible, sort_order, config_json)
         VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (user_id, company_id, widget_id) DO UPDATE SET is_visible = excluded.is_visible,
           sort_order = excluded.sort_order, config_json = excluded.config_json, updated_at = datetime('now')`,
        `${user.id}_${companyId}_${widget_id}`,
        user.id,
        companyId,
        widget_id,
        is_visible,
        sort_order,
        config_json,
      )
  })
  auditBy(ctx, {
    action: 'UPDATE_DASHBOARD_PREFERENCES',
    module: 'SETTINGS',
    entityType: 'UserDashboardPreferences',
    entityId: user.id,
    newValues: { count: preferences.length },
  })
  return getUserDashboardPreferences(user.id, companyId)
}

/** Without `sort_order`, the widget's position in the request counts. */
function readPreference(sent: unknown, position: number): WidgetPreference {
  const entry: Readonly<Record<string, unknown>> = Object(sent)
  const widget_id = textOf(entry.widget_id)
  const { is_visible, sort_order = position, config_json } = entry
  if (!widget_id || !Number.isSafeInteger(sort_order)) throw new Refusal('بيانات ترتيب المؤشرات غير صالحة.')
  return {
    widget_id,
    is_visible: is_visible ? 1 : 0,
    sort_order: Number(sort_order),
    config_json: JSON.stringify(config_json || {}),
  }
}

function assertAllowed(viewer: Rights, preferences: readonly WidgetPreference[]): void {
  for (const { widget_id, is_visible } of preferences) {
    const widget = is_visible && WIDGET_CATALOG.find(({ id }) => id === widget_id)
    if (widget && !canUserAccessWidget(viewer, widget))
      throw new Refusal(`غير مصرح: لا تملك الصلاحية لتفعيل المؤشر [${widget.titleAr}].`)
  }
}

export function resetUserDashboardPreferences(userId: string, companyId: string | null): void {
  db.run('DELETE FROM user_dashboard_preferences WHERE user_id = ? AND company_id = ?', userId, companyId)
}
