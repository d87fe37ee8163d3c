import { round } from '../../../core/numbers.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { ProductLot } from '../lots/lots.ts'
import { findSerial, type Serial, trackSerialEvent } from '../lots/serials.ts'
import { changeLot } from '../lots/shares.ts'
import type { MoveType } from '../writer.ts'
import { addedUp } from './availability.ts'
import { type DocumentItem, placeOf, type WarehouseDocument } from './documents.ts'
import { kindOf, takesFromSource } from './kinds.ts'

/** What documents do to a lot and note of a single unit. Counts and adjustments leave both alone. */
const EFFECTS: Readonly<Partial<Record<MoveType, { lot: -1 | 0 | 1; event: string; notes: string }>>> = {
  IN: { lot: 1, event: 'RECEIPT', notes: 'استلام مخزني بموجب السند' },
  OUT: { lot: -1, event: 'ISSUE', notes: 'صرف مخزني بموجب السند' },
  TRANSFER: { lot: 0, event: 'TRANSFER', notes: 'تحويل بين المستودعات بموجب السند' },
}

export const missingLot = (productName: string): string =>
  `التشغيلة المحددة للمنتج (${productName}) غير موجودة.`

/** Refuses a document that names lots or units which it cannot move. */
export function assertTrackable(document: WarehouseDocument): void {
  if (!EFFECTS[kindOf(document.doc_type).move]) return
  const inLots = document.items.filter(({ lot_id }) => lot_id)
  for (const line of addedUp(inLots, ({ lot_id, product_id }) => `${lot_id} ${product_id}`))
    assertLot(document, line)

  const units = document.items.filter(({ serial_number }) => serial_number)
  const sameUnit = ({ serial_number, product_id }: DocumentItem) => `${product_id} ${serial_number}`
  for (const [unit, again] of Map.groupBy(units, sameUnit).values()) {
    if (again) throw new Refusal(`الرقم التسلسلي (${again.serial_number}) مكرر في أكثر من بند بالسند.`)
    if (unit) assertUnit(document, unit)
  }
}

function assertLot({ company_id, doc_type }: WarehouseDocument, line: DocumentItem): void {
  const { base_quantity, product_id, product_name } = line
  const lot = findOwned<ProductLot>('product_lots', company_id, line.lot_id)
  if (lot?.product_id !== product_id) throw new Refusal(missingLot(product_name))
  if (!takesFromSource(doc_type)) return
  const { lot_number, qc_status } = lot
  if (qc_status !== 'RELEASED')
    throw new Refusal(`التشغيلة (${lot_number}) ليست في حالة جاهزة للصرف (الحالة: ${qc_status}).`)
  const available = round(lot.quantity_available, 4)
  if (available < base_quantity) {
    throw new Refusal(
      `رصيد التشغيلة (${lot_number}) غير كافٍ. المتاح بالتشغيلة: ${available}، المطلوب: ${base_quantity}.`,
    )
  }
}

function assertUnit(document: WarehouseDocument, line: DocumentItem): void {
  const unit = serialOf(document, line)
  if (!takesFromSource(document.doc_type)) {
    if (!unit) throw new Refusal('الرقم التسلسلي غير موجود.')
  } else if (unit?.status !== 'IN_STOCK' || unit.warehouse_id !== document.source_warehouse_id) {
    throw new Refusal(`الرقم التسلسلي (${line.serial_number}) غير متاح في مستودع الصرف المحدد.`)
  }
}

/** Takes the lot and the unit of a line along with its goods. */
export function trackLine(ctx: Ctx, document: WarehouseDocument, line: DocumentItem): void {
  const { move } = kindOf(document.doc_type)
  const effect = EFFECTS[move]
  if (!effect) return
  const destination = move === 'TRANSFER' ? document.destination_warehouse_id : null
  if (line.lot_id) {
    changeLot(line.lot_id, effect.lot * line.base_quantity)
    if (destination) updateRow('product_lots', line.lot_id, { warehouse_id: destination })
  }
  const unit = line.serial_number ? serialOf(document, line) : undefined
  if (unit) {
    trackSerialEvent(ctx, unit.id, effect.event, {
      toWarehouseId: move === 'IN' ? placeOf(document) : destination,
      referenceType: 'WAREHOUSE_DOCUMENT',
      referenceId: document.id,
      notes: `${effect.notes} ${document.document_number}`,
    })
  }
}

const serialOf = ({ company_id }: WarehouseDocument, line: DocumentItem): Serial | undefined =>
  findSerial(company_id, line.product_id, line.serial_number)
