import { sum } from '../../../core/aggregates.ts'
import { allocate } from '../../../core/allocation.ts'
import { pricesContainTax } from '../../../core/invoice.ts'
import { BOOKED_INVOICE } from '../../../core/invoiceStates.ts'
import { numberOrZero, positiveOrZero, ratio, round, safeDivide } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals, companyDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, inList } from '../../db/sql.ts'
import { ROUNDED } from '../../db/stockDays.ts'
import { inTurns, oneByOne } from '../../http/turns.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import type { Product } from '../../stock/products/products.ts'
import { atCostOf } from '../../stock/yearCosts.ts'

/** Sales and what came back of them are read alike, but for the price of returned goods: it has no tax, and is rounded. */
const DOCUMENTS = {
  sales: {
    table: 'sales_invoices document',
    lines: 'sales_invoice_lines line ON line.invoice_id = document.id',
    date: 'document.invoice_date',
    gross: 'line.quantity * line.unit_price',
    subtotal: 'document.subtotal',
    counts: inList('document.status', BOOKED_INVOICE),
  },
  returns: {
    table: 'sales_returns document',
    lines: 'sales_return_lines line ON line.return_id = document.id',
    date: 'document.return_date',
    gross: `IIF(line.total_amount, line.total_amount - line.tax_amount + line.discount_amount,
      line.quantity * line.unit_price)`,
    subtotal: 'NULL',
    counts: equal('document.status', 'POSTED'),
  },
} as const

export interface ProfitabilityFilters {
  /** `ALL` stands for no year. Dates that are named hold before those of the year. */
  fiscalYearId?: string
  fromDate?: string
  toDate?: string
  productId?: string
  category?: string
  warehouseId?: string
}

interface SoldLine {
  document_id: string
  /** All discounts of the document, those of its lines included. */
  document_discount: number | null
  /** Tell of an invoice whether its prices contain the tax. */
  subtotal: number
  document_tax: number
  document_total: number
  product_id: string | null
  /** That of the line, else that of the document. */
  warehouse_id: string | null
  quantity: number | null
  unit: string | null
  conversion_factor: number | null
  base_quantity: number | null
  /** Before all discounts, with the tax if the prices contain it. */
  gross: number | null
  discount_amount: number | null
  tax_amount: number | null
}

/** What a line has earned, in money and in base units. */
interface Earned {
  line: SoldLine
  product: Product
  units: number
  gross: number
  discount: number
  net: number
  /** What its goods had cost when they left; of a return what came back into stock. */
  cost: number
}

export type ProductProfitabilityRow = ReturnType<typeof profitabilityRow>

/** What each product of a company has earned, those that earned most first. */
export async function calculateProductProfitability(
  companyId: string,
  filters: ProfitabilityFilters = {},
): Promise<ProductProfitabilityRow[]> {
  const { sql, params } = and(
    { sql: 'company_id = ?', params: [companyId] },
    equal('id', filters.productId),
    equal('category', filters.category),
  )
  const year = getEffectiveFiscalYear(companyId, filters.fiscalYearId)
  const products = atCostOf(
    year,
    db.all<Product>(`SELECT * FROM products WHERE ${sql} ORDER BY name`, ...params),
  )
  if (products.length === 0) return []
  const known = new Map(products.map((product) => [product.id, product]))
  const isAsked = ({ line }: Earned) =>
    !filters.warehouseId || filters.warehouseId === 'ALL' || line.warehouse_id === filters.warehouseId

  const sold = await sumByProduct(earnings(companyId, 'sales', filters, known), isAsked)
  const returned = await sumByProduct(earnings(companyId, 'returns', filters, known), isAsked)
  const decimals = bookDecimals(companyId)
  const rows = await oneByOne(products, (product) =>
    profitabilityRow(product, sold.get(product.id), returned.get(product.id), decimals),
  )
  return rows.sort((a, b) => b.netRevenue - a.netRevenue || a.productName.localeCompare(b.productName, 'ar'))
}

const SUMMED = ['units', 'gross', 'discount', 'net', 'cost'] as const

type ProductSums = Record<(typeof SUMMED)[number], number>

/** What all lines of each product come to. There may be too many to be kept. */
async function sumByProduct(
  list: LongList<Earned>,
  isAsked: (earned: Earned) => boolean,
): Promise<Map<string, ProductSums>> {
  const sums = new Map<string, ProductSums>()
  for await (const { rows } of inTurns(list.parts()))
    for (const earned of rows.filter(isAsked)) {
      const { id } = earned.product
      const sum = sums.get(id) ?? { units: 0, gross: 0, discount: 0, net: 0, cost: 0 }
      for (const figure of SUMMED) sum[figure] += earned[figure]
      sums.set(id, sum)
    }
  return sums
}

/** What sales or returns come to. They are read document by document, each with all its lines. */
function earnings(
  companyId: string,
  kind: keyof typeof DOCUMENTS,
  { fiscalYearId, fromDate, toDate }: ProfitabilityFilters,
  products: ReadonlyMap<string, Product>,
): LongList<Earned> {
  const { table, lines, date, counts, gross, subtotal } = DOCUMENTS[kind]
  const year = getEffectiveFiscalYear(companyId, fiscalYearId)
  const [first, last] = [fromDate || year?.start_date, toDate || year?.end_date]
  return new LongList({
    table,
    by: date,
    scope: and(
      { sql: 'document.company_id = ?', params: [companyId] },
      first ? { sql: `${date} >= ?`, params: [first] } : undefined,
      last ? { sql: `${date} <= ?`, params: [last] } : undefined,
    ),
    filters: [counts],
    read: ({ sql, params }) => {
      const sold = db.all<SoldLine>(
        `SELECT document.id AS document_id, document.discount_amount AS document_discount, ${subtotal} AS subtotal,
           document.tax_amount AS document_tax, document.total_amount AS document_total, line.product_id,
           COALESCE(NULLIF(line.warehouse_id, ''), document.warehouse_id) AS warehouse_id, line.quantity, line.unit,
           line.conversion_factor, line.base_quantity, ${gross} AS gross, line.discount_amount, line.tax_amount
         FROM ${table} JOIN ${lines} WHERE ${sql} ORDER BY line.rowid`,
        ...params,
      )
      // As their documents were rounded, and not as finely as the ledger.
      const earned = earnedBy(sold, products, companyDecimals(companyId))
      return withCosts(companyId, earned, kind === 'sales')
    },
  })
}

/** Discounts are spread over all lines of a document, also over those of products that nobody asks for. */
function earnedBy(
  lines: readonly SoldLine[],
  products: ReadonlyMap<string, Product>,
  decimals: number,
): Earned[] {
  const earned: Earned[] = []
  for (const document of Map.groupBy(lines, ({ document_id }) => document_id).values())
    for (const { line, gross, discount } of spreadDiscount(document, decimals)) {
      const product = products.get(line.product_id ?? '')
      if (!product) continue
      const { normalizedQty: units } = resolveLineNormalizedQuantity(line, product)
      const net = Math.max(0, round(gross - discount, decimals))
      earned.push({ line, product, units, gross, discount, net, cost: 0 })
    }
  return earned
}

/** Gives each line its own discount and its part of that on the whole document. The tax is nobody's earning. */
function spreadDiscount(lines: readonly SoldLine[], decimals: number) {
  const money = (amount: unknown) => round(amount, decimals)
  const priced = lines.map((line) => ({ line, gross: money(line.gross), own: money(line.discount_amount) }))
  const common = Math.max(0, money(numberOrZero(lines[0]?.document_discount) - sum(priced, 'own', decimals)))
  const worths = priced.map(({ gross, own }) => Math.max(0, money(gross - own)))
  const shares = allocate(common, worths, decimals, 'withinWeights')
  return priced.map(({ line, gross, own }, position) => ({
    line,
    gross: money(gross - containedTax(line)),
    discount: money(own + (shares[position] as number)),
  }))
}

const containedTax = ({ subtotal, document_tax, document_total, tax_amount }: SoldLine): number =>
  pricesContainTax({ subtotal, tax_amount: document_tax, total_amount: document_total })
    ? numberOrZero(tax_amount)
    : 0

const PACK_NAMES = ['كرتونة', 'كرتونه', 'carton', 'pack', 'علبة', 'علبه', 'box']

/** How much a line is in the base unit of its product. A quantity that is stored in base units counts as it is. */
export function resolveLineNormalizedQuantity(
  line: Pick<SoldLine, 'quantity' | 'unit' | 'conversion_factor' | 'base_quantity'>,
  product: Pick<Product, 'unit' | 'pack_unit' | 'pieces_per_pack'>,
) {
  const unit = textOf(line.unit).toLowerCase()
  const ownUnit = (textOf(product.unit) || 'قطعة').toLowerCase()
  const packUnit = textOf(product.pack_unit).toLowerCase()
  const pieces = positiveOrZero(product.pieces_per_pack) || 1
  const isInPacks = packUnit !== '' && unit === packUnit && pieces > 1
  const isNamedPack = unit !== ownUnit && PACK_NAMES.includes(unit) && pieces > 1

  const stored = positiveOrZero(line.conversion_factor)
  const usual = isInPacks || (!stored && isNamedPack) ? pieces : 1
  const conversionFactor = stored && stored !== 1 ? stored : usual
  const normalizedQty =
    positiveOrZero(line.base_quantity) || round(numberOrZero(line.quantity) * conversionFactor, 4)
  return { normalizedQty, conversionFactor, isPack: conversionFactor > 1 }
}

/**
 * Adds what the shelves say that the goods have cost, corrections of their documents included. What was sold without leaving
 * any costs as much as its product does; what came back but not into stock keeps its cost.
 */
function withCosts(companyId: string, earned: Earned[], isSale: boolean): Earned[] {
  const { sql, params } = inList('reference_id', [...new Set(earned.map(({ line }) => line.document_id))])
  const scale = 10 ** bookDecimals(companyId)
  const moves = db.all<{ goods: string; quantity: number; cost: number }>(
    `SELECT reference_id || ' ' || product_id AS goods, SUM(IIF(type = 'IN', -quantity, quantity)) AS quantity,
       SUM(IIF(type = 'IN', -1, 1) * ${ROUNDED('quantity * unit_cost', '?')}) AS cost
     FROM stock_moves WHERE company_id = ? AND ${sql} GROUP BY reference_id, product_id`,
    ...[scale, scale, companyId],
    ...params,
  )
  const moved = new Map(
    moves.map(({ goods, quantity, cost }) => [
      goods,
      { left: Math.abs(quantity), unitCost: safeDivide(cost, quantity) },
    ]),
  )
  for (const one of earned) {
    const goods = moved.get(`${one.line.document_id} ${one.line.product_id}`) ?? { left: 0, unitCost: 0 }
    const units = Math.min(one.units, goods.left)
    goods.left -= units
    const others = isSale ? (one.units - units) * numberOrZero(one.product.cost_price) : 0
    one.cost = units * goods.unitCost + others
  }
  return earned
}

function profitabilityRow(
  product: Product,
  sold: ProductSums | undefined,
  returned: ProductSums | undefined,
  decimals: number,
) {
  const left = (figure: keyof ProductSums, exactly: number) =>
    round(round(sold?.[figure], exactly) - round(returned?.[figure], exactly), exactly)
  const currentUnitCost = numberOrZero(product.cost_price)
  const netRevenue = left('net', decimals)
  const costOfGoodsSold = left('cost', decimals)
  const grossProfit = round(netRevenue - costOfGoodsSold, decimals)
  return {
    productId: product.id,
    productName: product.name,
    sku: product.sku,
    category: product.category || 'عام',
    unit: product.unit || 'قطعة',
    packUnit: product.pack_unit || null,
    piecesPerPack: product.pieces_per_pack || 1,
    unitsSold: left('units', 4),
    currentUnitCost,
    catalogPrice: numberOrZero(product.sale_price),
    grossRevenue: left('gross', decimals),
    discounts: left('discount', decimals),
    netRevenue,
    costOfGoodsSold,
    grossProfit,
    grossMarginPercentage: netRevenue > 0 ? ratio(grossProfit, netRevenue) : 0,
    markupPercentage: costOfGoodsSold > 0 ? ratio(grossProfit, costOfGoodsSold) : 0,
    isProfitable: grossProfit >= 0,
    /** Sales and returns may leave nothing of each other, and yet there were some. */
    isTraded: (sold ?? returned) !== undefined,
  }
}
