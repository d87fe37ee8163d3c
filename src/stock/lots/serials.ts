import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { knownUser } from '../writer.ts'

/** One unit of a product. */
export interface Serial {
  id: string
  company_id: string
  product_id: string
  serial_number: string
  /** Where it lies, as long as it is in stock. */
  warehouse_id: string | null
  status: 'IN_STOCK' | 'ISSUED' | 'SOLD' | 'SCRAPPED'
  lot_id: string | null
  production_order_id: string | null
  customer_id: string | null
  notes: string
  created_at: string
  updated_at: string
}

export interface SerialEvent {
  toWarehouseId?: string | null
  referenceType?: string | null
  referenceId?: string | null
  notes?: string | null
  customerId?: string | null
}

/** What becomes of a unit by an event; any other event leaves it as it is. */
const STATES: Readonly<Record<string, Serial['status']>> = {
  RECEIPT: 'IN_STOCK',
  TRANSFER: 'IN_STOCK',
  RETURN: 'IN_STOCK',
  ISSUE: 'ISSUED',
  SALE: 'SOLD',
  SCRAP: 'SCRAPPED',
}

/** Notes what has happened to a unit, and where it is now. */
export function trackSerialEvent(ctx: Ctx, serialId: string, type: string, event: SerialEvent = {}): Serial {
  const serial = requireOwned<Serial>('product_serials', ctx.companyId, serialId, 'الرقم التسلسلي غير موجود.')
  const { toWarehouseId = null, referenceType, referenceId, notes, customerId } = event
  if (type === 'TRANSFER' && !toWarehouseId)
    throw new Refusal('مستودع الوجهة مطلوب لعملية نقل الرقم التسلسلي.')
  const status = STATES[type] ?? serial.status
  const arrival = STATES[type] === 'IN_STOCK' ? toWarehouseId : null
  const isGone = STATES[type] !== undefined && status !== 'IN_STOCK'
  return db.transaction(() => {
    updateRow('product_serials', serialId, {
      status,
      warehouse_id: isGone ? null : (arrival ?? serial.warehouse_id),
      customer_id: customerId || undefined,
    })
    insertRow('serial_lifecycle_events', {
      id: newRowId('sev_', 'serial_lifecycle_events'),
      serial_id: serialId,
      event_type: type,
      from_warehouse_id: serial.warehouse_id,
      to_warehouse_id: toWarehouseId,
      reference_type: referenceType,
      reference_id: referenceId,
      user_id: knownUser(ctx.user.id),
      notes: notes ?? '',
    })
    logInventoryAudit(ctx, 'SERIAL_STATUS_CHANGE', 'product_serial', serialId, {
      eventType: type,
      previousStatus: serial.status,
      newStatus: status,
      fromWh: serial.warehouse_id,
      toWh: toWarehouseId,
    })
    return findOwned('product_serials', ctx.companyId, serialId) as Serial
  })
}
