import { nowUtc } from '../../../core/dates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { setCostFromBill } from '../../stock/cost.ts'
import { registerBillCosting } from '../../stock/products/billCosting.ts'
import type { Product } from '../../stock/products/products.ts'
import { recordEvent } from '../audit.ts'
import type { Bom } from '../records.ts'
import { type BomStandardCost, calculateBomAuthoritativeCosting } from './standardCost.ts'

export const MISSING_BILL = 'شجرة المنتج (BOM) غير موجودة.'

export type BomCostSyncResult = ReturnType<typeof syncBomCostToProduct>

/**
 * Deactivates the other bills of the product, and sets the product's cost to that of this bill unless the
 * product is in stock. Does nothing for an inactive bill. Sale prices stay, and products made from this one
 * are not updated.
 */
export function syncBomCostToProduct(ctx: Ctx, bomId: string) {
  const { companyId } = ctx
  const bill = requireOwned<Bom>('boms', companyId, bomId, MISSING_BILL)
  const product = findOwned<Product>('products', companyId, bill.finished_product_id)
  if (!product) throw new Refusal('المنتج التام المرتبط بشجرة المنتج غير موجود.')
  const { id: productId, name: productName } = product
  const previousCost = numberOrZero(product.cost_price)
  if (!bill.is_active) {
    return {
      success: true,
      synchronized: false,
      reason: 'BOM_INACTIVE',
      productId,
      productName,
      currentCostPrice: previousCost,
      message: 'شجرة المنتج غير مفعلة، لم يتم تعديل سعر التكلفة في المخازن.',
    } as const
  }

  const breakdown = calculateBomAuthoritativeCosting(companyId, bomId)
  const { unitCost: newCost, warning } = breakdown
  const change = {
    productId,
    productName,
    previousCost,
    newCost,
    difference: round(newCost - previousCost, 4),
    bomId,
    bomCode: bill.code,
    bomVersion: bill.version || '1.0',
  }
  const isCostApplied = db.transaction(() => {
    deactivateOtherBills(ctx, bill)
    storeCosts(bill, breakdown)
    if (!setCostFromBill(ctx, product, newCost)) return false
    const details = { ...change, productSku: product.sku, ...auditedCost(breakdown) }
    for (const event of ['BOM_COST_SYNCHRONIZED', 'BOM_COST_SYNC'] as const)
      recordEvent(ctx, event, 'product', productId, details)
    return true
  })
  if (!isCostApplied) {
    return {
      success: true,
      synchronized: false,
      reason: 'IN_STOCK',
      productId,
      productName,
      currentCostPrice: previousCost,
      warning,
      message: 'توجد كمية من المنتج بالمخازن، وتبقى بالتكلفة التي دخلت بها.',
    } as const
  }
  const { decimals, currency } = getCompanyLocalizationConfig(companyId)
  const shown = round(newCost, decimals).toFixed(decimals)
  return {
    success: true,
    synchronized: true,
    ...change,
    breakdown,
    warning,
    message: `تمت مزامنة سعر تكلفة المنتج بالمخازن بنجاح إلى ${shown} ${currency}.`,
  } as const
}

/**
 * A product has at most one active bill. Users have to know which one is deactivated, because drafts of production orders
 * with that bill cannot be released.
 */
function deactivateOtherBills(ctx: Ctx, { id, company_id, finished_product_id }: Bom): void {
  const others = db.all<{ name: string }>(
    `UPDATE boms SET is_active = 0, updated_at = datetime('now')
     WHERE company_id = ? AND finished_product_id = ? AND id <> ? AND is_active = 1 RETURNING name`,
    company_id,
    finished_product_id,
    id,
  )
  if (others.length === 0) return
  const names = others.map(({ name }) => `"${name}"`).join('، ')
  ctx.hints.add(`تم تعطيل الوصفة السابقة ${names}، لأن لكل منتج وصفة نشطة واحدة.`)
}

function storeCosts(bill: Bom, breakdown: BomStandardCost): void {
  const { unitCost, rawMaterialCost, packagingCost, scrapCost, totalCost } = breakdown
  updateRow('boms', bill.id, {
    raw_material_cost: rawMaterialCost,
    packaging_cost: packagingCost,
    scrap_cost: scrapCost,
    total_cost: totalCost,
    unit_cost: unitCost,
  })
}

function auditedCost(breakdown: BomStandardCost) {
  const now = nowUtc()
  return {
    breakdown: {
      materialCost: breakdown.materialCost,
      packagingCost: breakdown.packagingCost,
      totalDirectMaterialsCost: breakdown.totalDirectMaterialsCost,
      directLaborCost: breakdown.directLaborCost,
      manufacturingOverheadCost: breakdown.manufacturingOverheadCost,
      otherEligibleProductionCost: breakdown.otherEligibleProductionCost,
      recoverableScrapAdjustment: breakdown.recoverableScrapAdjustment,
      totalBatchManufacturingCost: breakdown.totalBatchManufacturingCost,
      yieldQuantity: breakdown.yieldQuantity,
      totalManufacturingUnitCost: breakdown.totalManufacturingUnitCost,
    },
    timestamp: now,
    synchronizedAt: now,
  }
}

/** Updates a product's cost from its newest active bill. Returns null if it has none. */
export function syncNewestBill(ctx: Ctx, productId: string): BomCostSyncResult | null {
  const newest = db.get<{ id: string }>(
    `SELECT id FROM boms WHERE company_id = ? AND finished_product_id = ? AND is_active = 1
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    ctx.companyId,
    productId,
  )
  return newest ? syncBomCostToProduct(ctx, newest.id) : null
}

/** Updates the products that contain a component. To be called after the component's cost has changed. */
export const syncActiveBomsForRawMaterial = (ctx: Ctx, rawMaterialId: string): BomCostSyncResult[] =>
  syncActiveBills(ctx, {
    sql: 'id IN (SELECT bom_id FROM bom_items WHERE raw_material_id = ?)',
    params: [rawMaterialId],
  })

/** Updates the products that a cost centre makes. To be called after its rates have changed. */
export const syncActiveBomsForCostCenter = (ctx: Ctx, costCenterId: string): BomCostSyncResult[] =>
  syncActiveBills(ctx, { sql: 'cost_center_id = ?', params: [costCenterId] })

/** A bill that fails is rolled back, logged and skipped. */
function syncActiveBills(ctx: Ctx, { sql, params }: SqlClause): BomCostSyncResult[] {
  const bills = db.all<{ id: string }>(
    `SELECT id FROM boms WHERE company_id = ? AND is_active = 1 AND ${sql}`,
    ctx.companyId,
    ...params,
  )
  return bills.flatMap(({ id }) => {
    try {
      return [db.savepoint(() => syncBomCostToProduct(ctx, id))]
    } catch (error) {
      console.error(`[Manufacturing] Failed to sync BOM ${id}:`, (error as Error).message)
      return []
    }
  })
}

registerBillCosting({
  unitCostOf: (companyId, billId) => calculateBomAuthoritativeCosting(companyId, billId).unitCost,
  componentCostChanged: syncActiveBomsForRawMaterial,
})
