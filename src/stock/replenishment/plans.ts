import { POSTED_INVOICE } from '../../../core/invoiceStates.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { and, inList, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { namedId } from '../lots/references.ts'
import { COST_IN_YEAR } from '../yearCosts.ts'

/** A proposal to buy a product, with the figures that it was computed from. */
export interface ReplenishmentPlan {
  id: string
  company_id: string
  product_id: string
  current_stock: number
  /** Quantity that open production orders still need, like `open_orders_demand` and `bom_demand`. */
  reserved_stock: number
  available_stock: number
  open_orders_demand: number
  bom_demand: number
  reorder_point: number
  safety_stock: number
  suggested_quantity: number
  lead_time_days: number
  calculation_rationale: string
  /** A product has at most one draft. */
  status: 'DRAFT' | 'ORDER_CREATED'
  created_at: string
  updated_at: string
}

export interface PlanAnswer extends ReplenishmentPlan {
  product_name: string
  product_sku: string | null
  product_unit: string | null
  standard_cost: number
  estimated_cost: number
}

/** The plans with one status, by default the drafts. The largest quantity first. */
export const getReplenishmentPlans = (
  companyId: string,
  { status }: { status?: string } = {},
): PlanAnswer[] => readPlans(companyId, { sql: 'plan.status = ?', params: [status || 'DRAFT'] })

export const getReplenishmentPlan = (companyId: string, id: string): PlanAnswer | undefined =>
  readPlans(companyId, { sql: 'plan.id = ?', params: [id] })[0]

export function readPlans(companyId: string, condition: SqlClause): PlanAnswer[] {
  const { sql, params } = and({ sql: 'plan.company_id = ?', params: [companyId] }, condition)
  return db.all<PlanAnswer>(
    `SELECT plan.*, product.name AS product_name, product.sku AS product_sku, product.unit AS product_unit,
       product.cost AS standard_cost, plan.suggested_quantity * product.cost AS estimated_cost
     FROM purchasing_replenishment_plans plan
     JOIN (SELECT id, name, sku, unit, ${COST_IN_YEAR('products')} AS cost FROM products) product
       ON product.id = plan.product_id
     WHERE ${sql} ORDER BY plan.suggested_quantity DESC, plan.rowid`,
    getEffectiveFiscalYear(companyId)?.id,
    ...params,
  )
}

/** Marks a plan as ordered and returns the data for a purchase. The purchase itself is not created here. */
export function convertPlanToPurchaseDraft(
  { companyId }: Ctx,
  planId: unknown,
  { supplierId, warehouseId }: { supplierId?: unknown; warehouseId?: unknown } = {},
) {
  const plan = typeof planId === 'string' ? getReplenishmentPlan(companyId, planId) : undefined
  if (!plan) throw new Refusal('خطة التوريد غير موجودة.')
  if (plan.status !== 'DRAFT') throw new Refusal('الخطة محولة أو مغلقة مسبقاً.')
  const { product_name: productName, suggested_quantity: suggestedQuantity } = plan
  const answer = {
    success: true,
    planId: plan.id,
    suggestedQuantity,
    productId: plan.product_id,
    productName,
    estimatedCost: plan.estimated_cost,
    supplierId: namedId(companyId, 'suppliers', supplierId) ?? usualSupplier(companyId, plan.product_id),
    warehouseId: namedId(companyId, 'warehouses', warehouseId),
    message: `تم تحويل اقتراح الشراء للمنتج (${productName}) بكمية (${suggestedQuantity}) إلى طلب توريد مسودة بنجاح.`,
  }
  updateRow('purchasing_replenishment_plans', plan.id, { status: 'ORDER_CREATED' })
  return answer
}

/** The supplier who delivered the product last, or the company's only one. Otherwise the user chooses. */
function usualSupplier(companyId: string, productId: string): string | null {
  const isPosted = inList('invoice.status', POSTED_INVOICE)
  const last = db.get<{ supplier_id: string }>(
    `SELECT invoice.supplier_id FROM purchase_invoice_lines line JOIN purchase_invoices invoice
       ON invoice.id = line.invoice_id AND invoice.company_id = ?
     WHERE line.product_id = ? AND invoice.supplier_id IS NOT NULL AND ${isPosted.sql}
     ORDER BY invoice.invoice_date DESC, invoice.rowid DESC LIMIT 1`,
    companyId,
    productId,
    ...isPosted.params,
  )
  if (last) return last.supplier_id
  const suppliers = db.all<{ id: string }>('SELECT id FROM suppliers WHERE company_id = ? LIMIT 2', companyId)
  return suppliers.length === 1 ? (suppliers[0]?.id ?? null) : null
}
