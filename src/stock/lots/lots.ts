import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { companyToday } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { MISSING_PRODUCT, type Product } from '../products/products.ts'
import { namedId } from './references.ts'

/** Only released lots may be issued. */
const QC_STATUSES = ['RELEASED', 'QUARANTINE', 'REJECTED'] as const

/** Goods of one product with the same production and expiry date. Quantities are in base units. */
export interface ProductLot {
  id: string
  company_id: string
  product_id: string
  lot_number: string
  warehouse_id: string | null
  /** `YYYY-MM-DD`, like `exp_date`. */
  mfg_date: string | null
  /** The last day on which the goods may be used. */
  exp_date: string | null
  /** The initial quantity. */
  quantity_received: number
  /** The remaining quantity. Documents and production reduce it. */
  quantity_available: number
  quantity_reserved: number
  /** Usually one of `QC_STATUSES`, but creation accepts other values. */
  qc_status: string
  supplier_id: string | null
  production_order_id: string | null
  notes: string
  created_at: string
  updated_at: string
}

export interface LotAnswer extends ProductLot {
  product_name: string
  product_sku: string | null
  product_unit: string | null
  warehouse_name: string | null
  is_expired: number
  is_expiring_soon: number
}

export interface LotFilter {
  productId?: string | null
  warehouseId?: string | null
  qcStatus?: string | null
  onlyAvailable?: boolean
  onlyExpired?: boolean
  onlyExpiringSoon?: boolean
}

/** A lot as sent by a request or by production. */
export interface NewLot {
  productId?: unknown
  lotNumber?: unknown
  warehouseId?: unknown
  mfgDate?: unknown
  expDate?: unknown
  initialQuantity?: unknown
  qcStatus?: unknown
  supplierId?: unknown
  productionOrderId?: unknown
  notes?: unknown
}

// An expiry date that cannot be read counts as neither expired nor expiring.
const IS_EXPIRED = 'COALESCE(DATE(lot.exp_date) < today.day, 0)'
const IS_EXPIRING_SOON = `COALESCE(DATE(lot.exp_date) BETWEEN today.day
  AND DATE(today.day, COALESCE(product.expiry_warning_days, 30) || ' days'), 0)`

/** The lots of a company, the earliest expiry date first. */
export function getLots(companyId: string, filter: LotFilter = {}): LotAnswer[] {
  const { productId, warehouseId, qcStatus, onlyAvailable, onlyExpired, onlyExpiringSoon } = filter
  const only = (wanted: boolean | undefined, sql: string) => (wanted ? { sql, params: [] } : undefined)
  return readLots(
    companyId,
    equal('lot.product_id', productId),
    equal('lot.warehouse_id', warehouseId),
    equal('lot.qc_status', qcStatus),
    only(onlyAvailable, 'ROUND(lot.quantity_available, 4) > 0'),
    only(onlyExpired, IS_EXPIRED),
    only(onlyExpiringSoon, IS_EXPIRING_SOON),
  )
}

export const getLot = (companyId: string, id: string): LotAnswer | undefined =>
  readLots(companyId, { sql: 'lot.id = ?', params: [id] })[0]

function requireLot(companyId: string, id: string): LotAnswer {
  const lot = getLot(companyId, id)
  if (!lot) throw new Refusal('التشغيلة غير موجودة.')
  return lot
}

function readLots(companyId: string, ...conditions: (SqlClause | undefined)[]): LotAnswer[] {
  const { sql, params } = and({ sql: 'lot.company_id = ?', params: [companyId] }, ...conditions)
  return db.all<LotAnswer>(
    `SELECT lot.*, product.name AS product_name, product.sku AS product_sku, product.unit AS product_unit,
       warehouse.name AS warehouse_name, ${IS_EXPIRED} AS is_expired, ${IS_EXPIRING_SOON} AS is_expiring_soon
     FROM product_lots lot
     JOIN (SELECT ? AS day) today
     JOIN products product ON product.id = lot.product_id
     LEFT JOIN warehouses warehouse ON warehouse.id = lot.warehouse_id
     WHERE ${sql} ORDER BY lot.exp_date IS NULL, lot.exp_date, lot.created_at, lot.rowid`,
    companyToday(companyId),
    ...params,
  )
}

/** Registers a lot. This does not move any goods; documents do. */
export function createLot(ctx: Ctx, data: NewLot): LotAnswer {
  const { companyId } = ctx
  if (!data.productId) throw new Refusal('معرف المنتج مطلوب لإنشاء تشغيلة/دفعة.')
  const lotNumber = textOf(data.lotNumber).toUpperCase()
  if (!lotNumber) throw new Refusal('رقم التشغيلة/الدفعة مطلوب ولا يمكن تركه فارغاً.')
  const { id: productId } = requireOwned<Product>('products', companyId, data.productId, MISSING_PRODUCT)
  if (isTaken(companyId, productId, lotNumber))
    throw new Refusal(`رقم التشغيلة (${lotNumber}) مسجل مسبقاً لهذا المنتج.`)

  const id = newRowId('lot_', 'product_lots')
  const quantity = numberOrZero(data.initialQuantity)
  const expDate = businessDate(data.expDate)
  const qcStatus = textOf(data.qcStatus) || 'RELEASED'
  insertRow('product_lots', {
    id,
    company_id: companyId,
    product_id: productId,
    lot_number: lotNumber,
    warehouse_id: namedId(companyId, 'warehouses', data.warehouseId),
    mfg_date: businessDate(data.mfgDate),
    exp_date: expDate,
    quantity_received: quantity,
    quantity_available: quantity,
    qc_status: qcStatus,
    supplier_id: namedId(companyId, 'suppliers', data.supplierId),
    production_order_id: namedId(companyId, 'production_orders', data.productionOrderId),
    notes: textOf(data.notes),
  })
  const details = { lotNumber, productId, quantity, expDate, qcStatus }
  logInventoryAudit(ctx, 'LOT_CREATE', 'product_lot', id, details)
  return requireLot(companyId, id)
}

const isTaken = (companyId: string, productId: string, lotNumber: string): boolean =>
  db.get(
    'SELECT 1 FROM product_lots WHERE company_id = ? AND product_id = ? AND lot_number = ?',
    companyId,
    productId,
    lotNumber,
  ) !== undefined

/** Sets the result of quality control. Every status can follow any other. */
export function updateLotQcStatus(ctx: Ctx, id: string, status: unknown, reason?: unknown): LotAnswer {
  const newStatus = QC_STATUSES.find((known) => known === status)
  if (!newStatus) throw new Refusal(`حالة الجودة غير صالحة. الحالات المقبولة: ${QC_STATUSES.join(', ')}`)
  const { qc_status: previousStatus } = requireLot(ctx.companyId, id)
  updateRow('product_lots', id, { qc_status: newStatus })
  const details = { previousStatus, newStatus, reason: textOf(reason) || undefined }
  logInventoryAudit(ctx, 'LOT_QC_STATUS', 'product_lot', id, details)
  return requireLot(ctx.companyId, id)
}
