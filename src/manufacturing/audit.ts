import { auditBy } from '../audit/recorder.ts'
import type { Ctx } from '../http/context.ts'
import { type AuditedEntity, logInventoryAudit } from '../stock/inventoryAudit.ts'

export type ManufacturingAuditEvent =
  | 'BOM_CREATE'
  | 'BOM_UPDATE'
  | 'BOM_STATUS_CHANGE'
  | 'BOM_COST_SYNCHRONIZED'
  | 'BOM_COST_SYNC'
  | 'PROD_ORDER_CREATE'
  | 'PROD_ORDER_UPDATE'
  | 'PROD_ORDER_RELEASE'
  | 'PROD_ORDER_START'
  | 'PROD_ORDER_COMPLETE'
  | 'PROD_ORDER_CANCEL'
  | 'PROD_ORDER_CLOSE'
  | 'PROD_MATERIAL_ISSUE'
  | 'PROD_MATERIAL_RETURN'
  | 'PROD_MATERIAL_REVERSAL'
  | 'PROD_CONVERSION_COST'
  | 'PROD_COST_ALLOCATION'
  | 'PROD_SCRAP_RECORD'
  | 'PROD_FG_RECEIPT'
  | 'PROD_FG_REVERSAL'

/**
 * Records an event in the stock audit log and in the company's audit trail, within the caller's transaction.
 * Never throws.
 */
export function recordEvent(
  ctx: Ctx,
  event: ManufacturingAuditEvent,
  entityType: Extract<AuditedEntity, 'bom' | 'product' | 'production_order'>,
  entityId: string,
  details: object,
): void {
  logInventoryAudit(ctx, event, entityType, entityId, details)
  auditBy(ctx, { action: event, module: 'MANUFACTURING', entityType, entityId, newValues: details })
}
