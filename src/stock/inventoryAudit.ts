import { announceBy } from '../audit/recorder.ts'
import { newRowId } from '../db/codes.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { knownUser } from './writer.ts'

export type AuditedEntity =
  'product_lot' | 'product_serial' | 'warehouse_document' | 'production_order' | 'bom' | 'product'

/** Manufacturing tells of its own records itself. */
const TOLD_HERE: readonly AuditedEntity[] = ['product_lot', 'product_serial', 'warehouse_document']

/** Notes what has happened to a record of the stock, and tells open pages. A note that fails must not undo the act. */
export function logInventoryAudit(
  ctx: Ctx,
  event: string,
  entityType: AuditedEntity,
  entityId: string,
  details: object,
): void {
  const { companyId, user } = ctx
  try {
    insertRow('inventory_audit_log', {
      id: newRowId('aud_', 'inventory_audit_log'),
      company_id: companyId,
      event_type: event,
      entity_type: entityType,
      entity_id: entityId,
      user_id: knownUser(user.id),
      action_details: JSON.stringify(details),
    })
  } catch (error) {
    console.warn('[Audit] Warning:', (error as Error).message)
  }
  if (TOLD_HERE.includes(entityType))
    announceBy(ctx, { action: event, module: 'INVENTORY', entityType, entityId })
}
