import { round } from '../../../core/numbers.ts'
import { unitName } from '../../../core/units.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { quantitiesLeftBehind } from '../leftBehind.ts'
import { KEEPS_STOCK } from '../products/lowStock.ts'
import type { Product } from '../products/products.ts'
import { currentStockSql } from '../reading.ts'
import { type PlanAnswer, type ReplenishmentPlan, readPlans } from './plans.ts'

const PLANS = 'purchasing_replenishment_plans'

interface StockedProduct extends Product {
  /** Quantity in stock. */
  held: number
  /** Quantity that open production orders still need. */
  demand: number
  /** The existing draft plan of the product. */
  draft_id: string | null
}

type Figures = Omit<
  ReplenishmentPlan,
  'id' | 'company_id' | 'product_id' | 'status' | 'created_at' | 'updated_at'
>

export interface Replenishment {
  companyId: string
  generatedCount: number
  plans: PlanAnswer[]
}

/** Creates a purchase proposal for each active product that is running short. Existing drafts are updated. */
export function generateReplenishmentPlan({ companyId }: Ctx): Replenishment {
  return db.transaction(() => {
    const left = quantitiesLeftBehind(companyId)
    const written = activeProducts(companyId).flatMap((product) => {
      const figures = proposalFor(product, left.get(product.id))
      return figures ? writePlan(product, figures) : []
    })
    const plans = readPlans(companyId, inList('plan.id', written))
    return { companyId, generatedCount: plans.length, plans }
  })
}

function activeProducts(companyId: string): StockedProduct[] {
  const storedTotal = 'IIF(stock.total > 0, stock.total, product.stock_quantity)'
  const held = currentStockSql(companyId, { product: 'product.id', storedTotal })
  return db.all<StockedProduct>(
    `SELECT product.*, ${held.sql} AS held, COALESCE(needed.demand, 0) AS demand, plan.id AS draft_id
     FROM products product
     LEFT JOIN (SELECT product_id, SUM(quantity) AS total FROM warehouse_stock
       WHERE company_id = ? GROUP BY product_id) stock ON stock.product_id = product.id
     LEFT JOIN (SELECT material.product_id, SUM(material.planned_quantity - material.issued_quantity) AS demand
       FROM production_orders production
       JOIN production_material_issues material ON material.production_order_id = production.id
       WHERE production.company_id = ? AND production.status IN ('RELEASED', 'IN_PROGRESS')
       GROUP BY material.product_id) needed ON needed.product_id = product.id
     LEFT JOIN ${PLANS} plan ON plan.product_id = product.id AND plan.status = 'DRAFT'
     WHERE product.company_id = ? AND product.is_active = 1 AND ${KEEPS_STOCK}`,
    ...held.params,
    companyId,
    companyId,
    companyId,
  )
}

/**
 * The proposal for one product, or undefined if there is enough of it. `left` is the quantity that the previous year
 * has left.
 */
function proposalFor(product: StockedProduct, left = 0): Figures | undefined {
  const unit = unitName(product.unit)
  const current_stock = Math.max(0, round(product.held, 4))
  const demand = Math.max(0, round(product.demand, 4))
  const available_stock = Math.max(0, round(current_stock + left - demand, 4))
  const reorder_point = firstSet(product.reorder_point, product.min_quantity, 10)
  const safety_stock = firstSet(product.safety_stock, 5)
  if (available_stock >= Math.max(reorder_point, demand)) return undefined

  const deficit = Math.max(0, reorder_point - available_stock)
  const shortfall = Math.max(0, demand - available_stock)
  const suggested_quantity = Math.ceil(round(deficit + safety_stock + shortfall, 4))
  return {
    current_stock,
    reserved_stock: demand,
    available_stock,
    open_orders_demand: demand,
    bom_demand: demand,
    reorder_point,
    safety_stock,
    suggested_quantity,
    lead_time_days: firstSet(product.lead_time_days, 7),
    calculation_rationale: `المخزون المتاح (${available_stock} ${unit}) يقل عن نقطة إعادة الطلب (${reorder_point}) مع وجود احتياج أوامر تصنيع مفتوحة (${demand} ${unit}). الكمية المقترحة (${suggested_quantity}) لتغطية العجز ومخزون الأمان (${safety_stock}).`,
  }
}

/** The first figure above zero, because zero means not set. Pass the default last. */
const firstSet = (...figures: number[]): number => figures.find((figure) => figure > 0) ?? 0

function writePlan({ id, company_id, draft_id }: StockedProduct, figures: Figures): string {
  if (draft_id) {
    updateRow(PLANS, draft_id, { ...figures })
    return draft_id
  }
  const planId = newRowId('rpl_', PLANS, 10)
  insertRow(PLANS, { id: planId, company_id, product_id: id, ...figures })
  return planId
}
