import {
  FINISHED_GOODS,
  isPackagingItem,
  matchesProductCategory,
  OWN_CATEGORY,
  RAW_MATERIALS,
} from '../../../core/reportMatching.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import { type FiscalYear, fiscalYears } from '../../ledger/fiscal/context.ts'
import type { ProductionOrderStatus } from '../records.ts'
import { filterValue } from './filters.ts'
import { dateExpr } from './orderSelection.ts'
import { MENTIONS_PRODUCTION } from './productionMoves.ts'
import type { ReportProduct, ReportRun } from './run.ts'

interface Choice {
  id: string
  code: string
  name: string
}

interface YearChoice extends Pick<FiscalYear, 'id' | 'name' | 'start_date' | 'end_date' | 'is_active'> {
  year: string
}

export type ReportFilterOptions = Awaited<ReturnType<typeof getReportFilterOptions>>

/**
 * The values that the report filters offer. A warehouse or category that is already set narrows the products.
 */
export async function getReportFilterOptions(run: ReportRun) {
  return {
    fiscalYears: await yearChoices(run.companyId),
    warehouses: warehouseChoices(run.companyId),
    categories: categoryChoices(run),
    statuses: statusChoices(run.companyId),
    products: productChoices(run),
  }
}

/** Fiscal years, and calendar years without a fiscal year that have manufacturing records. */
async function yearChoices(companyId: string): Promise<YearChoice[]> {
  const covered = new Set<string>()
  const recorded = fiscalYears(companyId).map(({ id, name, start_date, end_date, is_active }) => {
    const start = yearIn(start_date)
    const end = yearIn(end_date) || start
    for (const year of [start, end]) covered.add(year)
    const isNamed = [start, end].some((year) => year && name?.includes(year))
    const label = isNamed ? name : `${name || 'السنة المالية'} (${start})`
    return { id, year: start || end, name: label, start_date, end_date, is_active }
  })
  const others = (await yearsOfRecords(companyId, [...covered])).map((year) => ({
    id: year,
    year,
    name: `السنة المالية ${year}`,
    start_date: `${year}-01-01`,
    end_date: `${year}-12-31`,
    is_active: 1,
  }))
  const keyOf = ({ year, start_date }: YearChoice) => year || start_date || ''
  return [...recorded, ...others].sort((a, b) => (keyOf(a) === keyOf(b) ? 0 : keyOf(a) < keyOf(b) ? 1 : -1))
}

const yearIn = (date: string | null): string => (date ?? '').slice(0, 4)

const START = [
  'own.start_date',
  'own.planned_start_date',
  'own.released_at',
  'own.started_at',
  'own.created_at',
]
const END = ['own.end_date', 'own.planned_completion_date', 'own.completed_at', 'own.created_at']

/**
 * Records that show in which years the company manufactured, or sold: date columns, tables and conditions.
 */
const RECORDS: readonly [columns: readonly string[], from: string, where?: string][] = [
  [START, 'production_orders own'],
  [END, 'production_orders own'],
  [
    ['line.created_at', 'own.created_at'],
    'production_orders own JOIN production_material_issues line ON line.production_order_id = own.id',
  ],
  [['own.receipt_date', 'own.received_at'], 'production_finished_goods_receipts own'],
  [['own.scrap_date', 'own.created_at'], 'production_scrap_logs own'],
  [['own.returned_at'], 'production_material_returns own'],
  [['own.created_at'], 'boms own'],
  [
    ['own.created_at'],
    'stock_moves own',
    `own.reference_type IN ('PRODUCTION_ORDER', 'PRODUCTION', 'MANUFACTURING', 'PRODUCTION_RETURN',
       'PRODUCTION_REVERSAL', 'BOM', 'SCRAP')
     OR ${MENTIONS_PRODUCTION('own', 'هالك')}`,
  ],
  [
    ['own.invoice_date', 'own.created_at'],
    'sales_invoices own',
    'EXISTS (SELECT 1 FROM boms WHERE boms.company_id = own.company_id)',
  ],
]

/** Queries for the years of the records between two row numbers. */
const YEARS_OF_RECORDS = RECORDS.map(([columns, from, where = 'TRUE']) => {
  const year = `SUBSTR(${dateExpr({ columns, skipEmpty: true })}, 1, 4)`
  const [table] = from.split(' ')
  return {
    table,
    last: `SELECT MAX(rowid) AS row FROM ${table}`,
    // Known years are excluded before the other conditions are checked, because nearly every record belongs
    // to one.
    years: `SELECT DISTINCT ${year} AS year FROM ${from}
      WHERE own.rowid BETWEEN ? AND ? AND +own.company_id = ?
        AND ${year} NOT IN (SELECT value FROM json_each(?)) AND (${where})`,
  }
})

const ROWS_PER_QUERY = 2000

async function yearsOfRecords(companyId: string, known: readonly string[]): Promise<string[]> {
  const found = await flatMapInTurns(portionsOfRecords(companyId, known), ({ years, first }) =>
    db.all<{ year: string }>(years, first, first + ROWS_PER_QUERY - 1, companyId, JSON.stringify(known)),
  )
  return [...new Set(found.map(({ year }) => year))].filter((year) => /^\d{4}$/.test(year))
}

function* portionsOfRecords(
  companyId: string,
  known: readonly string[],
): Generator<{ years: string; first: number }> {
  for (const { table, last, years } of YEARS_OF_RECORDS) {
    const days = DAYS_BY_INDEX[table ?? '']
    if (days && allRecordsInYears(known, companyId, days)) continue
    const end = db.get<{ row: number | null }>(last)?.row ?? 0
    for (let first = 1; first <= end; first += ROWS_PER_QUERY) yield { years, first }
  }
}

/**
 * Queries for the days of the largest tables. They are answered by an index, so that the first and last day
 * are found at once.
 */
const DAYS_BY_INDEX: Readonly<Record<string, string>> = {
  stock_moves: 'created_at AS day FROM stock_moves WHERE ? IS NOT NULL',
  sales_invoices: 'invoice_date AS day FROM sales_invoices WHERE company_id = ?',
}

/** Whether all records of a table lie in known years. */
function allRecordsInYears(known: readonly string[], companyId: string, days: string): boolean {
  const firstYearBy = (order: 'ASC' | 'DESC') => {
    const end = db.get<{ day: string | null }>(`SELECT ${days} ORDER BY day ${order} LIMIT 1`, companyId)
    return Number(yearIn(end?.day ?? null))
  }
  const first = firstYearBy('ASC')
  const last = firstYearBy('DESC')
  const years = Array.from({ length: last - first + 1 }, (_, i) => String(first + i))
  return first > 0 && last >= first && years.every((year) => known.includes(year))
}

const warehouseChoices = (companyId: string) =>
  db.all<Choice & { is_default: number }>(
    `SELECT id, name, COALESCE(code, '') AS code, is_default FROM warehouses
     WHERE company_id = ? AND COALESCE(is_active, 1) = 1 ORDER BY is_default DESC, name`,
    companyId,
  )

const KINDS: Readonly<Record<string, string>> = {
  FINISHED_GOODS: 'منتج تام',
  RAW_MATERIAL: 'مادة خام أولية',
  PACKAGING: 'تعبئة وتغليف',
  SEMI_FINISHED: 'نصف مصنع',
  SERVICE: 'خدمة',
}

const choice = (code: string, name = code): Choice => ({ id: code, code, name })

/** Item types in use, then the categories named by the company. */
function categoryChoices(run: ReportRun): Choice[] {
  const products = [...run.products.values()]
  const found = new Set([...products.map(kindOf), ...kindsOnBills(run.companyId)])
  const others = [...found].filter((kind) => !(kind in KINDS))
  const own = new Set(
    products.map(({ category }) => textOf(category)).filter((name) => name && !isKind(name)),
  )
  return [
    ...Object.entries(KINDS)
      .filter(([kind]) => found.has(kind))
      .map(([kind, name]) => choice(kind, name)),
    ...others.map((kind) => choice(kind)),
    ...[...own].map((name) => choice(OWN_CATEGORY + name, name)),
  ]
}

const isKind = (name: string): boolean =>
  [...Object.keys(KINDS), ...FINISHED_GOODS, ...RAW_MATERIALS].includes(name.toUpperCase())

/** The type under which a product is listed. An unknown type stands for itself. */
function kindOf(product: ReportProduct): string {
  const type = textOf(product.item_type).toUpperCase()
  if (isPackagingItem(product)) return 'PACKAGING'
  if (RAW_MATERIALS.includes(type)) return 'RAW_MATERIAL'
  return !type || type === 'PRODUCT' || FINISHED_GOODS.includes(type) ? 'FINISHED_GOODS' : type
}

function kindsOnBills(companyId: string): string[] {
  const kinds: Readonly<Record<string, string>> = {
    MATERIAL: 'RAW_MATERIAL',
    RAW_MATERIAL: 'RAW_MATERIAL',
    PACKAGING: 'PACKAGING',
  }
  return db
    .all<{ kind: string }>(
      `SELECT DISTINCT UPPER(TRIM(item.item_category)) AS kind
       FROM bom_items item JOIN boms bom ON bom.id = item.bom_id WHERE bom.company_id = ?`,
      companyId,
    )
    .flatMap(({ kind }) => kinds[kind] ?? [])
}

const STATUS_DEFINITIONS: Readonly<Record<ProductionOrderStatus, string>> = {
  COMPLETED: 'مكتمل (Completed)',
  CANCELLED: 'ملغي (Cancelled)',
  IN_PROGRESS: 'قيد التنفيذ (In Progress)',
  PARTIALLY_COMPLETED: 'مكتمل جزئياً (Partially Completed)',
  RELEASED: 'معتمد / جاهز للتشغيل (Released)',
  DRAFT: 'مسودة (Draft)',
}

/** All statuses: completed, cancelled and those in use come first. */
function statusChoices(companyId: string): Choice[] {
  const stored = db
    .all<{ status: string }>(
      `SELECT DISTINCT UPPER(TRIM(status)) AS status FROM production_orders
       WHERE company_id = ? AND TRIM(status) <> '' ORDER BY status`,
      companyId,
    )
    .map(({ status }) => status)
  const present = new Set(['COMPLETED', 'CANCELLED', ...stored])
  const known = Object.keys(STATUS_DEFINITIONS)
  const codes = [
    ...known.filter((code) => present.has(code)),
    ...known.filter((code) => !present.has(code)),
    ...stored.filter((code) => !known.includes(code)),
  ]
  return codes.map((code) => choice(code, STATUS_DEFINITIONS[code as ProductionOrderStatus]))
}

/** With a warehouse filter, only active products that are linked to that warehouse. */
function productChoices(run: ReportRun) {
  const { warehouseId, category } = run.filters
  const isOfWarehouse = filterValue(warehouseId)
    ? ({ id, is_active }: ReportProduct) => is_active === 1 && run.warehouseProducts.has(id)
    : () => true
  return [...run.products.values()]
    .filter((product) => isOfWarehouse(product) && matchesProductCategory(product, category))
    .map(({ id, name, sku, unit, item_type, category }) => ({ id, name, sku, unit, item_type, category }))
}
