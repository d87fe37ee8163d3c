import { auditBy } from '../../audit/recorder.ts'
import type { Ctx } from '../../http/context.ts'

export const authorOf = ({ user }: Ctx): string => user.name || user.username || 'User'

/** The audit action. Opening and adjustment entries have their own. */
export function auditActionOf(act: 'CREATE' | 'POST', type: string): string {
  return type === 'OPENING' || type === 'ADJUSTMENT' ? `${act}_${type}_JOURNAL_ENTRY` : `${act}_JOURNAL_ENTRY`
}

export function auditEntry(ctx: Ctx, action: string, entityId: string, newValues?: object): void {
  auditBy(ctx, { action, module: 'ACCOUNTING', entityType: 'JournalEntry', entityId, newValues })
}
