import { textOf } from '../../../core/text.ts'
import { existingUserId } from '../../company/users.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { and, containing, equal, type Row, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { MISSING_PRODUCT, type Product } from '../products/products.ts'
import type { ProductLot } from './lots.ts'
import { namedId } from './references.ts'

/** One unit of a product with its own serial number. */
export interface Serial {
  id: string
  company_id: string
  product_id: string
  serial_number: string
  /** Null if the unit is not in stock. */
  warehouse_id: string | null
  status: 'IN_STOCK' | 'ISSUED' | 'SOLD' | 'SCRAPPED'
  lot_id: string | null
  production_order_id: string | null
  customer_id: string | null
  notes: string
  created_at: string
  updated_at: string
}

export interface SerialAnswer extends Serial {
  product_name: string
  product_sku: string | null
  warehouse_name: string | null
  lot_number: string | null
  exp_date: string | null
}

export interface SerialFilter {
  productId?: string
  warehouseId?: string
  status?: string
  /** Part of the serial number. */
  search?: string
}

/** A unit as sent by a request or by production. */
export interface NewSerial {
  productId?: unknown
  serialNumber?: unknown
  warehouseId?: unknown
  lotId?: unknown
  productionOrderId?: unknown
  customerId?: unknown
  notes?: unknown
}

export interface SerialEvent {
  toWarehouseId?: string | null
  referenceType?: string | null
  referenceId?: string | null
  notes?: string | null
  customerId?: string | null
}

/** A stored event with the names that pages show. */
export interface PastEvent {
  id: string
  serial_id: string
  event_type: string
  from_warehouse_id: string | null
  to_warehouse_id: string | null
  reference_type: string | null
  reference_id: string | null
  user_id: string | null
  notes: string
  created_at: string
  user_name: string | null
  from_warehouse_name: string | null
  to_warehouse_name: string | null
}

/** The status after each type of event. Other events leave it unchanged. */
const STATES = new Map<string, Serial['status']>([
  ['RECEIPT', 'IN_STOCK'],
  ['TRANSFER', 'IN_STOCK'],
  ['RETURN', 'IN_STOCK'],
  ['ISSUE', 'ISSUED'],
  ['SALE', 'SOLD'],
  ['SCRAP', 'SCRAPPED'],
])

/** The serial numbers of a company, the latest first. */
export function getSerials(companyId: string, filter: SerialFilter = {}): SerialAnswer[] {
  return readSerials(
    companyId,
    equal('serial.product_id', filter.productId),
    equal('serial.warehouse_id', filter.warehouseId),
    equal('serial.status', filter.status),
    containing(['serial.serial_number'], textOf(filter.search)),
  )
}

export const getSerial = (companyId: string, id: string): SerialAnswer | undefined =>
  readSerials(companyId, { sql: 'serial.id = ?', params: [id] })[0]

function requireSerial(companyId: string, id: string): SerialAnswer {
  const serial = getSerial(companyId, id)
  if (!serial) throw new Refusal('الرقم التسلسلي غير موجود.')
  return serial
}

function readSerials(companyId: string, ...conditions: (SqlClause | undefined)[]): SerialAnswer[] {
  const { sql, params } = and({ sql: 'serial.company_id = ?', params: [companyId] }, ...conditions)
  return db.all<SerialAnswer>(
    `SELECT serial.*, product.name AS product_name, product.sku AS product_sku, warehouse.name AS warehouse_name,
       lot.lot_number, lot.exp_date
     FROM product_serials serial
     JOIN products product ON product.id = serial.product_id
     LEFT JOIN warehouses warehouse ON warehouse.id = serial.warehouse_id
     LEFT JOIN product_lots lot ON lot.id = serial.lot_id
     WHERE ${sql} ORDER BY serial.created_at DESC, serial.rowid DESC`,
    ...params,
  )
}

/** A unit with all its events, the earliest first. */
export function getSerialLifecycleHistory(companyId: string, serialId: string) {
  const serial = requireSerial(companyId, serialId)
  const events = db.all<PastEvent>(
    `SELECT event.*, user.name AS user_name, source.name AS from_warehouse_name,
       destination.name AS to_warehouse_name
     FROM serial_lifecycle_events event
     LEFT JOIN users user ON user.id = event.user_id
     LEFT JOIN warehouses source ON source.id = event.from_warehouse_id
     LEFT JOIN warehouses destination ON destination.id = event.to_warehouse_id
     WHERE event.serial_id = ? ORDER BY event.created_at, event.rowid`,
    serialId,
  )
  return { serial, events }
}

/** Registers a serial number. This does not move any goods. */
export function registerSerial(ctx: Ctx, data: NewSerial): SerialAnswer {
  const { companyId } = ctx
  if (!data.productId) throw new Refusal('معرف المنتج مطلوب لتسجيل الرقم التسلسلي.')
  const serialNumber = textOf(data.serialNumber)
  if (!serialNumber) throw new Refusal('الرقم التسلسلي مطلوب ولا يمكن تركه فارغاً.')
  const { id: productId } = requireOwned<Product>('products', companyId, data.productId, MISSING_PRODUCT)
  const known = findSerial(companyId, productId, serialNumber)
  if (known)
    throw new Refusal(`الرقم التسلسلي (${serialNumber}) مسجل مسبقاً لهذا المنتج بحالة (${known.status}).`)

  const id = newRowId('ser_', 'product_serials')
  const warehouseId = namedId(companyId, 'warehouses', data.warehouseId)
  const notes = textOf(data.notes)
  const row = {
    id,
    company_id: companyId,
    product_id: productId,
    serial_number: serialNumber,
    warehouse_id: warehouseId,
    lot_id: lotOf(companyId, productId, data.lotId),
    production_order_id: namedId(companyId, 'production_orders', data.productionOrderId),
    customer_id: namedId(companyId, 'customers', data.customerId),
    notes,
  }
  return db.transaction(() => {
    insertRow('product_serials', row)
    insertEvent(ctx, id, {
      event_type: 'RECEIPT',
      to_warehouse_id: warehouseId,
      reference_type: 'REGISTRATION',
      notes: notes || 'تسجيل رقم تسلسلي جديد',
    })
    const details = { serialNumber, productId, warehouseId }
    logInventoryAudit(ctx, 'SERIAL_REGISTER', 'product_serial', id, details)
    return requireSerial(companyId, id)
  })
}

export const findSerial = (companyId: string, productId: string, number: string | null): Serial | undefined =>
  db.get<Serial>(
    'SELECT * FROM product_serials WHERE company_id = ? AND product_id = ? AND serial_number = ?',
    companyId,
    productId,
    number,
  )

function lotOf(companyId: string, productId: string, id: unknown): string | null {
  if (!id) return null
  const lot = findOwned<ProductLot>('product_lots', companyId, id)
  if (lot?.product_id !== productId) throw new Refusal('التشغيلة المحددة لهذا المنتج غير موجودة.')
  return lot.id
}

/** Records an event and updates status and warehouse of the unit. */
export function trackSerialEvent(
  ctx: Ctx,
  serialId: string,
  type: string,
  event: SerialEvent = {},
): SerialAnswer {
  const { companyId } = ctx
  const serial = requireSerial(companyId, serialId)
  const target = namedId(companyId, 'warehouses', event.toWarehouseId)
  const customerId = namedId(companyId, 'customers', event.customerId)
  if (type === 'TRANSFER' && !target) throw new Refusal('مستودع الوجهة مطلوب لعملية نقل الرقم التسلسلي.')
  const status = STATES.get(type) ?? serial.status
  return db.transaction(() => {
    updateRow('product_serials', serialId, {
      status,
      warehouse_id: warehouseAfter(type, serial, target),
      customer_id: customerId ?? undefined,
    })
    insertEvent(ctx, serialId, {
      event_type: type,
      from_warehouse_id: serial.warehouse_id,
      to_warehouse_id: target,
      reference_type: event.referenceType,
      reference_id: event.referenceId,
      notes: event.notes ?? '',
    })
    logInventoryAudit(ctx, 'SERIAL_STATUS_CHANGE', 'product_serial', serialId, {
      eventType: type,
      previousStatus: serial.status,
      newStatus: status,
      fromWh: serial.warehouse_id,
      toWh: target,
    })
    return requireSerial(companyId, serialId)
  })
}

/**
 * The warehouse after an event. A unit that comes in without a warehouse keeps its last one; a unit that leaves has
 * none.
 */
function warehouseAfter(type: string, { warehouse_id }: Serial, target: string | null): string | null {
  const state = STATES.get(type)
  if (!state) return warehouse_id
  return state === 'IN_STOCK' ? (target ?? warehouse_id) : null
}

function insertEvent({ user }: Ctx, serialId: string, event: Row): void {
  insertRow('serial_lifecycle_events', {
    id: newRowId('sev_', 'serial_lifecycle_events'),
    serial_id: serialId,
    user_id: existingUserId(user.id),
    ...event,
  })
}
