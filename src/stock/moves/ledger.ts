import { sum } from '../../../core/aggregates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { getUnitArabicLabel } from '../../../core/units.ts'
import { bookDecimals } from '../../company/localization.ts'
import { requireOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { collectInTurns } from '../../http/turns.ts'
import {
  buildStockMoveFyClause,
  type FiscalYear,
  fiscalYears,
  getEffectiveFiscalYear,
} from '../../ledger/fiscal/context.ts'
import { requireProductWithFreshCost } from '../products/products.ts'
import { availableStock, followStock, heldIn, type StockStep, stockBefore } from '../reading.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { withCostsOfYear } from '../yearCosts.ts'
import {
  type MoveWithNames,
  movesInOrder,
  movesSince,
  movesUntil,
  referenceText,
  warehouseText,
} from './history.ts'

/** Days are `YYYY-MM-DD`, and both ends of the range are included. */
export interface LedgerOptions {
  /** Defaults to all warehouses together. */
  warehouseId?: string
  startDate?: string
  endDate?: string
  /** "ALL" selects all years. */
  fiscalYearId?: string
  /** A calendar year, such as "2025". */
  year?: string
}

interface Scope {
  year?: FiscalYear
  startDate?: string
  endDate?: string
}

const REFERENCES: Readonly<Record<string, string>> = {
  SALES_INVOICE: 'فاتورة مبيعات',
  PURCHASE_INVOICE: 'فاتورة مشتريات',
  WAREHOUSE_DOCUMENT: 'سند مخزني',
  PRODUCTION_ORDER: 'أمر إنتاج',
  TRANSFER: 'تحويل',
  OPENING: 'رصيد افتتاحي',
}

const TYPES: Readonly<Record<string, string>> = {
  IN: 'إضافة واردة',
  OUT: 'صرف منصرف',
  TRANSFER: 'تحويل مخزني',
  ADJUSTMENT: 'تسوية جردية',
}

/** The moves of one product with the balance after each of them, and their totals. */
export async function getProductLedger(companyId: string, productId: string, options: LedgerOptions = {}) {
  const stored = requireProductWithFreshCost(companyId, productId, 'الصنف أو المنتج المحدد غير موجود.')
  const { year, startDate, endDate } = scopeOf(companyId, options)
  const product = withCostsOfYear(year, [stored])[0] ?? stored
  if (startDate && endDate && endDate < startDate)
    throw new Refusal('تاريخ نهاية الفترة لا يمكن أن يكون قبل تاريخ البداية.')
  const warehouse = options.warehouseId
    ? requireOwned<Warehouse>('warehouses', companyId, options.warehouseId, 'المستودع المحدد غير موجود.')
    : undefined

  const ofProduct = { sql: 'sm.product_id = ?', params: [productId] }
  const moves = movesInOrder(
    companyId,
    ofProduct,
    buildStockMoveFyClause(year),
    movesSince(startDate),
    movesUntil(endDate),
  )
  const opening = startDate ? stockBefore(startDate, productId, year) : []
  const openingBalance = heldIn(opening, warehouse?.id)
  const steps = followStock(moves, { warehouseId: warehouse?.id, opening })
  const decimals = bookDecimals(companyId)
  const movements = await collectInTurns(steps.map((step) => ledgerRow(step, decimals)))
  const totalIncoming = sum(movements, 'in_quantity', 4)
  const totalOutgoing = sum(movements, 'out_quantity', 4)
  const netChange = round(totalIncoming - totalOutgoing, 4)

  return {
    product: {
      id: product.id,
      name: product.name,
      sku: product.sku,
      barcode: product.barcode,
      category: product.category,
      unit: product.unit,
      unit_label: getUnitArabicLabel(product.unit),
      cost_price: numberOrZero(product.cost_price),
      sale_price: numberOrZero(product.sale_price),
      current_stock: availableStock(companyId, {
        productId,
        warehouseId: year && warehouse?.id,
        fiscalYearId: year?.id,
      }),
    },
    warehouse: warehouse ? { id: warehouse.id, name: warehouse.name, code: warehouse.code } : null,
    fiscalYear: year
      ? {
          id: year.id,
          name: year.name,
          start_date: year.start_date,
          end_date: year.end_date,
          is_active: year.is_active,
          is_closed: year.is_closed,
        }
      : null,
    filters: {
      warehouseId: options.warehouseId || null,
      fiscalYearId: year?.id ?? (options.fiscalYearId || null),
      startDate: startDate ?? null,
      endDate: endDate ?? null,
      year: options.year ?? null,
    },
    summary: {
      openingBalance,
      totalIncoming,
      totalOutgoing,
      netChange,
      closingBalance: round(openingBalance + netChange, 4),
    },
    movements,
  }
}

/**
 * The range of days and the fiscal year to read. Moves of other fiscal years are left out even if their date is in the
 * range.
 */
function scopeOf(companyId: string, options: LedgerOptions): Scope {
  const { fiscalYearId, year: named } = options
  const startDate = options.startDate?.slice(0, 10) || undefined
  const endDate = options.endDate?.slice(0, 10) || undefined
  const isWhole = Boolean(startDate && endDate)
  const year =
    (named && !fiscalYearId && !isWhole && yearNamed(companyId, named)) ||
    getEffectiveFiscalYear(companyId, fiscalYearId)
  if (year && !startDate && !endDate) return { year, startDate: year.start_date, endDate: year.end_date }
  if (named && !isWhole) return { year, startDate: `${named}-01-01`, endDate: `${named}-12-31` }
  return { year, startDate, endDate }
}

function yearNamed(companyId: string, text: string): FiscalYear | undefined {
  const named = fiscalYears(companyId).filter(
    ({ start_date, name }) => start_date.startsWith(text.slice(0, 4)) || name.includes(text),
  )
  return named.find(({ is_active }) => is_active) ?? named[0]
}

function ledgerRow({ move, change, balance }: StockStep<MoveWithNames>, decimals: number) {
  const isOpening = move.type === 'IN' && move.reference_type === 'OPENING'
  const unit_cost = numberOrZero(move.unit_cost)
  return {
    id: move.id,
    move_number: move.move_number,
    move_date: move.day,
    created_at: move.created_at,
    type: move.type,
    type_label: isOpening ? 'رصيد مخزني افتتاحي' : (TYPES[move.type] ?? ''),
    warehouse_id: move.warehouse_id,
    warehouse_name: warehouseText(move),
    in_quantity: Math.max(0, change),
    out_quantity: Math.max(0, -change),
    unit_cost,
    total_value: round(Math.abs(change) * unit_cost, decimals),
    running_balance: balance,
    party_name: move.party_name ?? '',
    reference_type: move.reference_type,
    reference_id: move.reference_id,
    reference_doc: referenceText(move, REFERENCES[move.reference_type ?? '']),
    notes: move.notes ?? '',
    created_by: move.creator_name ?? move.created_by ?? 'النظام',
  }
}
