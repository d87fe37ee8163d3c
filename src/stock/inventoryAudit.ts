import { announceBy } from '../audit/recorder.ts'
import { existingUserId } from '../company/users.ts'
import { newRowId } from '../db/codes.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'

export type AuditedEntity =
  'product_lot' | 'product_serial' | 'warehouse_document' | 'production_order' | 'bom' | 'product'

/** Records of these types are announced to open pages here. Manufacturing announces its own. */
const ANNOUNCED_TYPES: readonly AuditedEntity[] = ['product_lot', 'product_serial', 'warehouse_document']

/**
 * Writes to the inventory audit log and notifies open pages. A failed write is only logged, so that the action itself
 * still succeeds.
 */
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
      user_id: existingUserId(user.id),
      action_details: JSON.stringify(details),
    })
  } catch (error) {
    console.warn('[Audit] Warning:', (error as Error).message)
  }
  if (ANNOUNCED_TYPES.includes(entityType))
    announceBy(ctx, { action: event, module: 'INVENTORY', entityType, entityId })
}
