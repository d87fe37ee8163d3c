import { safeParse } from '../../core/audit/values.ts'
import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'

/** The sidebar items that a user has hidden for himself in one company. */
export interface MenuPreferences {
  hiddenItems: string[]
}

const OF_USER = 'user_id = ? AND company_id = ?'

export function getUserMenuPreferences({ user, companyId }: Ctx): MenuPreferences {
  const row = db.get<{ hidden_items: string }>(
    `SELECT hidden_items FROM user_menu_preferences WHERE ${OF_USER}`,
    user.id,
    companyId,
  )
  const hidden = safeParse(row?.hidden_items)
  return { hiddenItems: Array.isArray(hidden) ? hidden : [] }
}

export function saveUserMenuPreferences(ctx: Ctx, items: readonly unknown[]): MenuPreferences {
  const { user, companyId } = ctx
  const hiddenItems = items.map(textOf).filter(Boolean)
  db.run(
    `INSERT INTO user_menu_preferences (id, user_id, company_id, hidden_items) VALUES (?, ?, ?, ?)
     ON CONFLICT (user_id, company_id)
     DO UPDATE SET hidden_items = excluded.hidden_items, updated_at = datetime('now')`,
    `${user.id}_${companyId}`,
    user.id,
    companyId,
    JSON.stringify(hiddenItems),
  )
  record(ctx, 'UPDATE_MENU_PREFERENCES', { hiddenCount: hiddenItems.length, hiddenItems })
  return { hiddenItems }
}

export function resetUserMenuPreferences(ctx: Ctx): MenuPreferences {
  db.run(`DELETE FROM user_menu_preferences WHERE ${OF_USER}`, ctx.user.id, ctx.companyId)
  record(ctx, 'RESET_MENU_PREFERENCES', { reset: true })
  return { hiddenItems: [] }
}

function record(ctx: Ctx, action: string, newValues: object): void {
  const entityId = ctx.user.id
  auditBy(ctx, { action, module: 'SETTINGS', entityType: 'UserMenuPreferences', entityId, newValues })
}
