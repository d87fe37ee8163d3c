import { numberOrZero, round } from '../../../core/numbers.ts'
import { getUnitArabicLabel } from '../../../core/units.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { findOwned } from '../../db/owned.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import { buildStockMoveFyClause, getEffectiveFiscalYear, getFiscalYear } from '../../ledger/fiscal/context.ts'
import {
  followStock,
  MOVE_POSITION,
  readMoves,
  type StockMove,
  type StockStep,
  stockBefore,
} from '../reading.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { type MoveWithNames, moveHistory } from './history.ts'
import { sourceDocument } from './sourceDocument.ts'

/** Labels of warehouse documents, by document type. */
const DOCUMENTS: Readonly<Record<string, string>> = {
  RECEIPT: 'إذن استلام وارد (سند مخزني)',
  ISSUE: 'إذن صرف صادر (سند مخزني)',
  TRANSFER: 'تحويل بين المستودعات (سند مخزني)',
  ADJUSTMENT: 'تسوية جردية (سند مخزني)',
}

const PURCHASE = 'استلام بضاعة مشتريات (فاتورة مشتريات)'
const OPENING = 'رصيد مخزني افتتاحي'

/** Labels of moves by `reference_type`. Types that are missing here are labelled by the type of the move. */
const REFERENCES: Readonly<Record<string, string>> = {
  SALES_INVOICE: 'صرف بضاعة لمبيعات (فاتورة مبيعات)',
  SALES_INVOICE_CANCEL: 'إرجاع بضاعة مبيعات ملغاة إلى المستودع',
  PURCHASE_INVOICE: PURCHASE,
  PURCHASE_RECEIPT: PURCHASE,
  PURCHASE,
  PRODUCTION_RETURN: 'إرجاع مواد متبقية من أمر إنتاج',
  PRODUCTION_REVERSAL: 'عكس حركة صرف إنتاج / إلغاء أمر التشغيل',
  FINISHED_GOODS_REVERSAL: 'عكس استلام منتج تام',
  OPENING,
  OPENING_STOCK: OPENING,
  PRODUCT_OPENING: OPENING,
}

/** These references cover both material issued to production and goods received from it. */
const PRODUCTION = [
  'PRODUCTION_ORDER',
  'PRODUCTION',
  'PRODUCTION_ISSUE',
  'FINISHED_GOODS_RECEIPT',
  'MANUFACTURING',
]

const TYPES: Readonly<Record<string, string>> = {
  IN: 'إضافة واردة إلى المستودع',
  OUT: 'صرف منصرف من المستودع',
  TRANSFER: 'تحويل بين المستودعات',
  ADJUSTMENT: 'تسوية جردية',
}

/** A single move, found by its id or number, with its document and the balance of its warehouse before and after it. */
export function getStockMove(companyId: string, idOrNumber: string) {
  const byNumber = 'SELECT id FROM stock_moves WHERE company_id = ? AND move_number = ?'
  const [move] = moveHistory(companyId, {
    sql: `sm.id IN (?, (${byNumber}))`,
    params: [idOrNumber, companyId, idOrNumber],
  })
  if (!move) return undefined
  const product = findOwned<{ barcode: string | null; category: string | null }>(
    'products',
    companyId,
    move.product_id,
  )
  const warehouse = findOwned<Warehouse>('warehouses', companyId, move.warehouse_id)
  const destination = findOwned<Warehouse>('warehouses', companyId, move.destination_warehouse_id)
  const { change, balance } = stepOf(move)
  const unit_cost = numberOrZero(move.unit_cost) || numberOrZero(move.cost_price)
  // The quantity of a count is what was found. The move itself is the difference from the expected quantity.
  const quantity = move.type === 'ADJUSTMENT' ? Math.abs(change) : numberOrZero(move.quantity)
  return {
    id: move.id,
    move_number: move.move_number,
    move_date: move.day,
    created_at: move.created_at,
    type: move.type,
    type_label: labelOf(move),
    direction: change < 0 ? 'OUT' : 'IN',
    quantity,
    unit_cost,
    total_value: round(quantity * unit_cost, getCompanyLocalizationConfig(companyId).decimals),
    balance_before: warehouse ? round(balance - change, 4) : 0,
    balance_after: warehouse ? balance : 0,
    notes: move.notes ?? '',
    reference_type: move.reference_type || 'MANUAL',
    reference_id: move.reference_id || null,
    product_id: move.product_id,
    product_name: move.product_name,
    product_sku: move.product_sku,
    product_barcode: product?.barcode ?? null,
    product_unit: move.unit,
    product_unit_label: getUnitArabicLabel(move.unit),
    product_category: product?.category ?? null,
    warehouse_id: move.warehouse_id,
    warehouse_name: warehouse?.name || 'المستودع الرئيسي',
    warehouse_code: warehouse?.code ?? '',
    destination_warehouse_id: move.destination_warehouse_id,
    destination_warehouse_name: destination?.name ?? null,
    destination_warehouse_code: destination?.code ?? null,
    creator_name: move.creator_name ?? 'النظام',
    status: 'POSTED',
    status_label: 'مرحلة ومقيدة بالدفاتر المخزنية',
    source_document: sourceDocument(move),
  }
}

/** The change that a move makes to its own warehouse, and the balance after it in the move's fiscal year. */
function stepOf(move: MoveWithNames): StockStep<StockMove> {
  const { company_id, product_id, warehouse_id, fiscal_year_id } = move
  const year = fiscal_year_id ? getFiscalYear(company_id, fiscal_year_id) : getEffectiveFiscalYear(company_id)
  const opening = stockBefore(move.day, product_id, year)
  const before = readMoves(
    company_id,
    { sql: 'sm.product_id = ?', params: [product_id] },
    { sql: `${MOVE_DATE('sm')} = ?`, params: [move.day] },
    {
      sql: `(${MOVE_POSITION('sm')}) < (SELECT ${MOVE_POSITION('this')} FROM stock_moves this WHERE this.id = ?)`,
      params: [move.id],
    },
    buildStockMoveFyClause(year),
  )
  const steps = [...followStock([...before, move], { warehouseId: warehouse_id ?? undefined, opening })]
  return steps.at(-1) as StockStep<StockMove>
}

function labelOf({ type, reference_type, document_type }: MoveWithNames): string {
  const reference = reference_type ?? ''
  if (reference === 'WAREHOUSE_DOCUMENT') return DOCUMENTS[document_type ?? type] ?? 'سند مخزني'
  if (PRODUCTION.includes(reference))
    return type === 'IN' ? 'استلام منتج تام مصنع من خط الإنتاج' : 'صرف خامات ومواد لتشغيل أمر إنتاج'
  return REFERENCES[reference] ?? TYPES[type] ?? type
}
