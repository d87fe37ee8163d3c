import { sum } from '../../../core/aggregates.ts'
import { allocate } from '../../../core/allocation.ts'
import { BOOKED_INVOICE } from '../../../core/invoiceStates.ts'
import { numberOrZero, positiveOrZero, ratio, round, safeDivide } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals, companyDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, inList, type SqlClause } from '../../db/sql.ts'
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
    // As `pricesContainTax` says it.
    containedTax: `IIF(document.tax_amount > 0 AND document.total_amount = document.subtotal, line.tax_amount, 0)`,
    counts: inList('document.status', BOOKED_INVOICE),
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
  /** `ALL` stands for no year. Dates that are named hold before those of the year. */
  fiscalYearId?: string
  fromDate?: string
  toDate?: string
  productId?: string
  category?: string
  warehouseId?: string
}

interface SoldLine {
  /** The place of its document among all. */
  document: number
  /** All discounts of the document, those of its lines included. */
  document_discount: number | null
  product_id: string | null
  /** That of the line, else that of the document. */
  warehouse_id: string | null
  quantity: number | null
  unit: string | null
  conversion_factor: number | null
  base_quantity: number | null
  /** Before all discounts, with the tax if the prices contain it. */
  gross: number | null
  contained_tax: number | null
  discount_amount: number | null
}

/** What has left the shelves for a document, or come back with it, and what that had cost. */
interface MovedGoods {
  document: number
  product_id: string
  quantity: number
  cost: number
  /** How much of it the lines of the document account for already. */
  sold: number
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
  const warehouseId = filters.warehouseId === 'ALL' ? undefined : filters.warehouseId
  const isAsked = ({ line }: Earned) => !warehouseId || line.warehouse_id === warehouseId

  const sold = await sumByProduct(earnings(companyId, 'sales', filters, known), isAsked)
  const returned = await sumByProduct(earnings(companyId, 'returns', filters, known), isAsked)
  const costChanges = costChangesOf(companyId, daysOf(companyId, filters))
  const soldAnywhere =
    warehouseId && (await sumByProduct(earnings(companyId, 'sales', filters, known), () => true))
  const decimals = bookDecimals(companyId)
  const rows = await oneByOne(products, (product) => {
    const { id } = product
    // A product costs the same in all warehouses, so each bears the changes by what it has sold.
    const share = soldAnywhere ? safeDivide(sold.get(id)?.units, soldAnywhere.get(id)?.units) : 1
    const costChange = round(share * (costChanges.get(id) ?? 0), decimals)
    return profitabilityRow(product, { sold: sold.get(id), returned: returned.get(id), costChange }, decimals)
  })
  return rows.sort((a, b) => b.netRevenue - a.netRevenue || a.productName.localeCompare(b.productName, 'ar'))
}

type ProductSums = Pick<Earned, 'units' | 'gross' | 'discount' | 'net' | 'cost'>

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
      // One by one, since a loop over their names takes several times as long.
      sum.units += earned.units
      sum.gross += earned.gross
      sum.discount += earned.discount
      sum.net += earned.net
      sum.cost += earned.cost
      sums.set(id, sum)
    }
  return sums
}

/** The first and the last day that are asked for, as far as there are any. */
function daysOf(companyId: string, { fiscalYearId, fromDate, toDate }: ProfitabilityFilters) {
  const year = getEffectiveFiscalYear(companyId, fiscalYearId)
  return { first: fromDate || year?.start_date, last: toDate || year?.end_date }
}

const within = (column: string, { first, last }: ReturnType<typeof daysOf>): SqlClause =>
  and(
    first ? { sql: `${column} >= ?`, params: [first] } : undefined,
    last ? { sql: `${column} <= ?`, params: [last] } : undefined,
  )

/** How much more the sold goods of each product have cost than their moves say, as the ledger has booked it on these days. */
function costChangesOf(companyId: string, days: ReturnType<typeof daysOf>): ReadonlyMap<string, number> {
  const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, within('day', days))
  const rows = db.all<{ product_id: string; amount: number }>(
    `SELECT product_id, TOTAL(amount) AS amount FROM sale_cost_changes WHERE ${sql} GROUP BY product_id`,
    ...params,
  )
  return new Map(rows.map(({ product_id, amount }) => [product_id, amount]))
}

/** What sales or returns come to. They are read document by document, each with all its lines. */
function earnings(
  companyId: string,
  kind: keyof typeof DOCUMENTS,
  filters: ProfitabilityFilters,
  products: ReadonlyMap<string, Product>,
): LongList<Earned> {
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
      const moved = db.all<MovedGoods>(
        `SELECT document.rowid AS document, move.product_id, IIF(move.type = 'IN', -move.quantity, move.quantity) AS quantity,
           IIF(move.type = 'IN', -1, 1) * move.quantity * move.unit_cost AS cost, 0 AS sold
         FROM ${table} CROSS JOIN stock_moves move
           ON move.company_id = document.company_id AND move.reference_id = document.id
         WHERE ${sql}`,
        ...params,
      )
      // As their documents were rounded, and not as finely as the ledger.
      return earnedBy(sold, moved, products, companyDecimals(companyId), kind === 'sales')
    },
  })
}

/** Discounts are spread over all lines of a document, also over those of products that nobody asks for. */
function earnedBy(
  lines: readonly SoldLine[],
  moved: readonly MovedGoods[],
  products: ReadonlyMap<string, Product>,
  decimals: number,
  isSale: boolean,
): Earned[] {
  const earned: Earned[] = []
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

/** Gives each line its own discount and its part of that on the whole document. The tax is nobody's earning. */
function spreadDiscount(lines: readonly SoldLine[], decimals: number) {
  const money = (amount: unknown) => round(amount, decimals)
  const priced = lines.map((line) => ({ line, gross: money(line.gross), own: money(line.discount_amount) }))
  const common = Math.max(0, money(numberOrZero(lines[0]?.document_discount) - sum(priced, 'own', decimals)))
  const worths = () => priced.map(({ gross, own }) => Math.max(0, money(gross - own)))
  const shares = common > 0 ? allocate(common, worths(), decimals, 'withinWeights') : []
  return priced.map(({ line, gross, own }, position) => ({
    line,
    gross: money(gross - numberOrZero(line.contained_tax)),
    discount: money(own + (shares[position] ?? 0)),
  }))
}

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
 * Says of a document what its goods have cost as the shelves have it, corrections included. What was sold without leaving any
 * costs as much as its product does; what came back but not into stock keeps its cost.
 */
function costsOf(moves: readonly MovedGoods[], isSale: boolean) {
  const goods = new Map<string, MovedGoods>()
  for (const move of moves) {
    const others = goods.get(move.product_id)
    if (others) {
      move.quantity += others.quantity
      move.cost += others.cost
    }
    goods.set(move.product_id, move)
  }
  return ({ id, cost_price }: Product, units: number): number => {
    const there = goods.get(id)
    const moved = there ? Math.min(units, Math.abs(there.quantity) - there.sold) : 0
    if (there) there.sold += moved
    const others = isSale ? (units - moved) * numberOrZero(cost_price) : 0
    return moved * safeDivide(there?.cost, there?.quantity) + others
  }
}

function profitabilityRow(
  product: Product,
  { sold, returned, costChange }: { sold?: ProductSums; returned?: ProductSums; costChange: number },
  decimals: number,
) {
  const left = (figure: keyof ProductSums, exactly: number) =>
    round(round(sold?.[figure], exactly) - round(returned?.[figure], exactly), exactly)
  const currentUnitCost = numberOrZero(product.cost_price)
  const netRevenue = left('net', decimals)
  const costOfGoodsSold = round(left('cost', decimals) + costChange, decimals)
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
    isTraded: (sold ?? returned) !== undefined || costChange !== 0,
  }
}
