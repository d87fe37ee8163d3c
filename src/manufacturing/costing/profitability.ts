import { sum } from '../../../core/aggregates.ts'
import { allocate } from '../../../core/allocation.ts'
import { POSTED_INVOICE } from '../../../core/invoiceStates.ts'
import { numberOrZero, positiveOrZero, ratio, round, safeDivide } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals, companyDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, inList, type SqlClause } from '../../db/sql.ts'
import { inTurns, mapInTurns } from '../../http/turns.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import type { Product } from '../../stock/products/products.ts'
import { withCostsOfYear } from '../../stock/yearCosts.ts'

/**
 * The SQL that differs between sales and sales returns. The unit price of a return is rounded and excludes
 * tax, so the gross amount is computed from the line's total.
 */
const DOCUMENTS = {
  sales: {
    table: 'sales_invoices document',
    lines: 'sales_invoice_lines line ON line.invoice_id = document.id',
    date: 'document.invoice_date',
    gross: 'line.quantity * line.unit_price',
    containedTax: 'IIF(document.prices_contain_tax, line.tax_amount, 0)',
    counts: inList('document.status', POSTED_INVOICE),
  },
  returns: {
    table: 'sales_returns document',
    lines: 'sales_return_lines line ON line.return_id = document.id',
    date: 'document.return_date',
    gross: `IIF(line.total_amount, line.total_amount - line.tax_amount + line.discount_amount,
      line.quantity * line.unit_price)`,
    containedTax: '0',
    counts: equal('document.status', 'POSTED'),
  },
} as const

export interface ProfitabilityFilters {
  /** `ALL` means no year. `fromDate` and `toDate` take precedence over the dates of the year. */
  fiscalYearId?: string
  fromDate?: string
  toDate?: string
  productId?: string
  category?: string
  warehouseId?: string
}

interface SoldLine {
  /** The rowid of its document. */
  document: number
  /** All discounts of the document, including those of its lines. */
  document_discount: number | null
  product_id: string | null
  /** The line's warehouse, otherwise the document's. */
  warehouse_id: string | null
  quantity: number | null
  unit: string | null
  conversion_factor: number | null
  base_quantity: number | null
  /** Before all discounts; includes tax if the prices do. */
  gross: number | null
  contained_tax: number | null
  discount_amount: number | null
}

/** Goods moved for one document, and their cost. Both are negative for goods that came back. */
interface DocumentGoods {
  document: number
  product_id: string
  quantity: number
  cost: number
  /** The quantity that `costsOf` has already assigned to lines. */
  sold: number
}

/** Revenue and cost of a line; `units` are base units. */
interface LineProfit {
  line: SoldLine
  product: Product
  units: number
  gross: number
  discount: number
  net: number
  /**
   * Cost of the goods when they left stock. Of returned goods, only those that came back into stock count.
   */
  cost: number
}

export type ProductProfitabilityRow = ReturnType<typeof profitabilityRow>

/** Revenue, cost and profit of each product, the highest net revenue first. */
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
  const products = withCostsOfYear(
    year,
    db.all<Product>(`SELECT * FROM products WHERE ${sql} ORDER BY name`, ...params),
  )
  if (products.length === 0) return []
  const known = new Map(products.map((product) => [product.id, product]))
  const warehouseId = filters.warehouseId === 'ALL' ? undefined : filters.warehouseId
  const isOfWarehouse = ({ line }: LineProfit) => !warehouseId || line.warehouse_id === warehouseId

  const sold = await sumByProduct(lineProfitList(companyId, 'sales', filters, known), isOfWarehouse)
  const returned = await sumByProduct(lineProfitList(companyId, 'returns', filters, known), isOfWarehouse)
  const costChanges = costChangesOf(companyId, daysOf(companyId, filters))
  const soldAnywhere =
    warehouseId && (await sumByProduct(lineProfitList(companyId, 'sales', filters, known), () => true))
  const decimals = bookDecimals(companyId)
  const rows = await mapInTurns(products, (product) => {
    const { id } = product
    // A product has one cost in all warehouses, so each warehouse bears corrections in proportion to its
    // sales.
    const share = soldAnywhere ? safeDivide(sold.get(id)?.units, soldAnywhere.get(id)?.units) : 1
    const costChange = round(share * (costChanges.get(id) ?? 0), decimals)
    return profitabilityRow(product, { sold: sold.get(id), returned: returned.get(id), costChange }, decimals)
  })
  return rows.sort((a, b) => b.netRevenue - a.netRevenue || a.productName.localeCompare(b.productName, 'ar'))
}

type ProductSums = Pick<LineProfit, 'units' | 'gross' | 'discount' | 'net' | 'cost'>

/** Sums up lines by product while reading them in parts, because there may be too many to keep in memory. */
async function sumByProduct(
  list: LongList<LineProfit>,
  isCounted: (earned: LineProfit) => boolean,
): Promise<Map<string, ProductSums>> {
  const sums = new Map<string, ProductSums>()
  for await (const { rows } of inTurns(list.parts()))
    for (const earned of rows.filter(isCounted)) {
      const { id } = earned.product
      const sum = sums.get(id) ?? { units: 0, gross: 0, discount: 0, net: 0, cost: 0 }
      // Written out, because a loop over the names takes several times as long.
      sum.units += earned.units
      sum.gross += earned.gross
      sum.discount += earned.discount
      sum.net += earned.net
      sum.cost += earned.cost
      sums.set(id, sum)
    }
  return sums
}

/** The requested days; an open end is undefined. */
function daysOf(companyId: string, { fiscalYearId, fromDate, toDate }: ProfitabilityFilters) {
  const year = getEffectiveFiscalYear(companyId, fiscalYearId)
  return { first: fromDate || year?.start_date, last: toDate || year?.end_date }
}

const within = (column: string, { first, last }: ReturnType<typeof daysOf>): SqlClause =>
  and(
    first ? { sql: `${column} >= ?`, params: [first] } : undefined,
    last ? { sql: `${column} <= ?`, params: [last] } : undefined,
  )

/**
 * Corrections of the cost of goods sold, by product, as booked to the ledger in these days. The stock moves
 * of the sales do not contain them.
 */
function costChangesOf(companyId: string, days: ReturnType<typeof daysOf>): ReadonlyMap<string, number> {
  const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, within('day', days))
  const rows = db.all<{ product_id: string; amount: number }>(
    `SELECT product_id, TOTAL(amount) AS amount FROM sale_cost_changes WHERE ${sql} GROUP BY product_id`,
    ...params,
  )
  return new Map(rows.map(({ product_id, amount }) => [product_id, amount]))
}

/** Lines of sales or returns, read by whole documents because discounts are spread over all lines of one. */
function lineProfitList(
  companyId: string,
  kind: keyof typeof DOCUMENTS,
  filters: ProfitabilityFilters,
  products: ReadonlyMap<string, Product>,
): LongList<LineProfit> {
  const { table, lines, date, counts, gross, containedTax } = DOCUMENTS[kind]
  return new LongList({
    table,
    by: date,
    scope: and(
      { sql: 'document.company_id = ?', params: [companyId] },
      within(date, daysOf(companyId, filters)),
    ),
    filters: [counts],
    read: ({ sql, params }) => {
      const sold = db.all<SoldLine>(
        `SELECT document.rowid AS document, document.discount_amount AS document_discount, line.product_id,
           COALESCE(NULLIF(line.warehouse_id, ''), document.warehouse_id) AS warehouse_id, line.quantity, line.unit,
           line.conversion_factor, line.base_quantity, ${gross} AS gross, ${containedTax} AS contained_tax,
           line.discount_amount
         FROM ${table} JOIN ${lines} WHERE ${sql} ORDER BY document.rowid, line.rowid`,
        ...params,
      )
      const moved = db.all<DocumentGoods>(
        `SELECT document.rowid AS document, move.product_id, IIF(move.type = 'IN', -move.quantity, move.quantity) AS quantity,
           IIF(move.type = 'IN', -1, 1) * move.quantity * move.unit_cost AS cost, 0 AS sold
         FROM ${table} CROSS JOIN stock_moves move
           ON move.company_id = document.company_id AND move.reference_id = document.id
         WHERE ${sql}`,
        ...params,
      )
      // Rounds like the documents, whose decimals may be fewer than the ledger's.
      return computeLineProfits(sold, moved, products, companyDecimals(companyId), kind === 'sales')
    },
  })
}

/** Spreads discounts over all lines of a document, including those of products that the filters exclude. */
function computeLineProfits(
  lines: readonly SoldLine[],
  moved: readonly DocumentGoods[],
  products: ReadonlyMap<string, Product>,
  decimals: number,
  isSale: boolean,
): LineProfit[] {
  const earned: LineProfit[] = []
  const movedFor = Map.groupBy(moved, ({ document }) => document)
  for (const [document, ofDocument] of Map.groupBy(lines, ({ document }) => document)) {
    const costOf = costsOf(movedFor.get(document) ?? [], isSale)
    for (const { line, gross, discount } of spreadDiscount(ofDocument, decimals)) {
      const product = products.get(line.product_id ?? '')
      if (!product) continue
      const { normalizedQty: units } = resolveLineNormalizedQuantity(line, product)
      const net = Math.max(0, round(gross - discount, decimals))
      earned.push({ line, product, units, gross, discount, net, cost: costOf(product, units) })
    }
  }
  return earned
}

/** Each line's own discount plus its share of the document's discount. `gross` excludes tax. */
function spreadDiscount(lines: readonly SoldLine[], decimals: number) {
  const money = (amount: unknown) => round(amount, decimals)
  const priced = lines.map((line) => ({ line, gross: money(line.gross), own: money(line.discount_amount) }))
  const common = Math.max(0, money(numberOrZero(lines[0]?.document_discount) - sum(priced, 'own', decimals)))
  const remainingWorths = () => priced.map(({ gross, own }) => Math.max(0, money(gross - own)))
  const shares = common > 0 ? allocate(common, remainingWorths(), decimals, 'withinWeights') : []
  return priced.map(({ line, gross, own }, position) => ({
    line,
    gross: money(gross - numberOrZero(line.contained_tax)),
    discount: money(own + (shares[position] ?? 0)),
  }))
}

const PACK_NAMES = ['كرتونة', 'كرتونه', 'carton', 'pack', 'علبة', 'علبه', 'box']

/** The quantity of a line in base units: the stored `base_quantity`, if there is one. */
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
  const defaultFactor = isInPacks || (!stored && isNamedPack) ? pieces : 1
  const conversionFactor = stored && stored !== 1 ? stored : defaultFactor
  const normalizedQty =
    positiveOrZero(line.base_quantity) || round(numberOrZero(line.quantity) * conversionFactor, 4)
  return { normalizedQty, conversionFactor, isPack: conversionFactor > 1 }
}

/**
 * Returns the cost of one document's goods by its stock moves, corrections included. Units sold without
 * leaving stock cost the product's current cost. Units returned without coming back into stock keep their
 * cost in the sale.
 */
function costsOf(moves: readonly DocumentGoods[], isSale: boolean) {
  const goods = new Map<string, DocumentGoods>()
  for (const move of moves) {
    const known = goods.get(move.product_id)
    if (known) {
      move.quantity += known.quantity
      move.cost += known.cost
    }
    goods.set(move.product_id, move)
  }
  return ({ id, cost_price }: Product, units: number): number => {
    const goodsOfProduct = goods.get(id)
    const moved = goodsOfProduct
      ? Math.min(units, Math.abs(goodsOfProduct.quantity) - goodsOfProduct.sold)
      : 0
    if (goodsOfProduct) goodsOfProduct.sold += moved
    const costOfRest = isSale ? (units - moved) * numberOrZero(cost_price) : 0
    return moved * safeDivide(goodsOfProduct?.cost, goodsOfProduct?.quantity) + costOfRest
  }
}

function profitabilityRow(
  product: Product,
  { sold, returned, costChange }: { sold?: ProductSums; returned?: ProductSums; costChange: number },
  decimals: number,
) {
  const net = (figure: keyof ProductSums, roundedTo: number) =>
    round(round(sold?.[figure], roundedTo) - round(returned?.[figure], roundedTo), roundedTo)
  const currentUnitCost = numberOrZero(product.cost_price)
  const netRevenue = net('net', decimals)
  const costOfGoodsSold = round(net('cost', decimals) + costChange, decimals)
  const grossProfit = round(netRevenue - costOfGoodsSold, decimals)
  return {
    productId: product.id,
    productName: product.name,
    sku: product.sku,
    category: product.category || 'عام',
    unit: product.unit || 'قطعة',
    packUnit: product.pack_unit || null,
    piecesPerPack: product.pieces_per_pack || 1,
    unitsSold: net('units', 4),
    currentUnitCost,
    catalogPrice: numberOrZero(product.sale_price),
    grossRevenue: net('gross', decimals),
    discounts: net('discount', decimals),
    netRevenue,
    costOfGoodsSold,
    grossProfit,
    grossMarginPercentage: netRevenue > 0 ? ratio(grossProfit, netRevenue) : 0,
    markupPercentage: costOfGoodsSold > 0 ? ratio(grossProfit, costOfGoodsSold) : 0,
    isProfitable: grossProfit >= 0,
    /** The sums do not show this, because sales and returns can cancel each other out. */
    isTraded: (sold ?? returned) !== undefined || costChange !== 0,
  }
}
