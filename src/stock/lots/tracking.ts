import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { MoveType } from '../writer.ts'
import type { ProductLot } from './lots.ts'
import { findSerial, type Serial, trackSerialEvent } from './serials.ts'
import { changeLotQuantity, lotsToTake, splitOverLots } from './shares.ts'

/** The movement of a document whose lines may name lots and serial numbers. */
export interface TrackedMovement {
  companyId: string
  type: MoveType
  /** The source warehouse, if the goods must be available there. */
  takenFrom: string | null
  /** The destination warehouse, if the goods stay in the company. */
  broughtTo: string | null
  referenceType: string
  referenceId: string
  number: string
}

/** Quantities are in base units. */
export interface TrackedLine {
  product_id: string
  product_name: string
  base_quantity: number
  lot_id: string | null
  serial_number: string | null
}

/**
 * How each type of move changes the quantity of a lot, and the event that it records for a serial number. Counts and
 * adjustments do neither.
 */
const EFFECTS: Readonly<Partial<Record<MoveType, { lot: -1 | 0 | 1; event: string; notes: string }>>> = {
  IN: { lot: 1, event: 'RECEIPT', notes: 'استلام مخزني بموجب السند' },
  OUT: { lot: -1, event: 'ISSUE', notes: 'صرف مخزني بموجب السند' },
  TRANSFER: { lot: 0, event: 'TRANSFER', notes: 'تحويل بين المستودعات بموجب السند' },
}

export const missingLot = (productName: string): string =>
  `التشغيلة المحددة للمنتج (${productName}) غير موجودة.`

/** Refuses lines whose lots or serial numbers are unknown, not available or listed twice. */
export function assertTrackable(movement: TrackedMovement, lines: readonly TrackedLine[]): void {
  if (!EFFECTS[movement.type]) return
  const inLots = lines.filter(({ lot_id }) => lot_id)
  for (const ofLot of Map.groupBy(inLots, ({ lot_id, product_id }) => `${lot_id} ${product_id}`).values())
    assertLot(movement, ofLot)

  const units = lines.filter(({ serial_number }) => serial_number)
  const sameUnit = ({ serial_number, product_id }: TrackedLine) => `${product_id} ${serial_number}`
  for (const [unit, again] of Map.groupBy(units, sameUnit).values()) {
    if (again) throw new Refusal(`الرقم التسلسلي (${again.serial_number}) مكرر في أكثر من بند بالسند.`)
    if (unit) assertUnit(movement, unit)
  }
}

function assertLot({ companyId, takenFrom }: TrackedMovement, lines: readonly TrackedLine[]): void {
  const [line] = lines as [TrackedLine]
  const quantity = sum(lines, 'base_quantity', 4)
  const lot = findOwned<ProductLot>('product_lots', companyId, line.lot_id)
  if (lot?.product_id !== line.product_id) throw new Refusal(missingLot(line.product_name))
  if (!takenFrom) return
  const { lot_number, qc_status } = lot
  if (qc_status !== 'RELEASED')
    throw new Refusal(`التشغيلة (${lot_number}) ليست في حالة جاهزة للصرف (الحالة: ${qc_status}).`)
  const available = round(lot.quantity_available, 4)
  if (available < quantity) {
    throw new Refusal(
      `رصيد التشغيلة (${lot_number}) غير كافٍ. المتاح بالتشغيلة: ${available}، المطلوب: ${quantity}.`,
    )
  }
}

function assertUnit(movement: TrackedMovement, line: TrackedLine): void {
  const unit = serialOf(movement, line)
  if (!movement.takenFrom) {
    if (!unit) throw new Refusal('الرقم التسلسلي غير موجود.')
  } else if (unit?.status !== 'IN_STOCK' || unit.warehouse_id !== movement.takenFrom) {
    throw new Refusal(`الرقم التسلسلي (${line.serial_number}) غير متاح في مستودع الصرف المحدد.`)
  }
}

/** Updates the lot and the serial number of a line when its goods move. */
export function trackLine(ctx: Ctx, movement: TrackedMovement, line: TrackedLine): void {
  const { type, broughtTo, referenceType, referenceId, number } = movement
  const effect = EFFECTS[type]
  if (!effect) return
  if (line.lot_id) {
    changeLotQuantity(line.lot_id, effect.lot * line.base_quantity)
    if (type === 'TRANSFER' && broughtTo) setLotWarehouse(line.lot_id, broughtTo)
  }
  const unit = line.serial_number ? serialOf(movement, line) : undefined
  if (unit) {
    trackSerialEvent(ctx, unit.id, effect.event, {
      toWarehouseId: broughtTo,
      referenceType,
      referenceId,
      notes: `${effect.notes} ${number}`,
    })
  }
}

/**
 * Moves lots to another warehouse along with their goods. A lot has only one warehouse, so it moves only if all of it
 * does.
 */
export function moveWholeLots(
  companyId: string,
  goods: { productId: string; quantity: number; from: string; to: string },
): void {
  const { productId, quantity, from, to } = goods
  const held = lotsToTake(companyId, { productId, warehouseId: from })
  for (const { lot_id, quantity: share } of splitOverLots(held, quantity))
    if (lot_id && held.some((lot) => lot.lot_id === lot_id && lot.quantity === share))
      setLotWarehouse(lot_id, to)
}

const setLotWarehouse = (id: string, warehouseId: string): void =>
  updateRow('product_lots', id, { warehouse_id: warehouseId })

const serialOf = ({ companyId }: TrackedMovement, line: TrackedLine): Serial | undefined =>
  findSerial(companyId, line.product_id, line.serial_number)
