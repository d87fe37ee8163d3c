import { type ConversionRule, normalizeUnit } from '../../../core/units.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { setProductCost } from '../cost.ts'
import { assertConvertible, changesOf } from './changes.ts'
import { getProduct, MISSING_PRODUCT, type ProductAnswer } from './products.ts'
import { replaceWarehouses } from './productWarehouses.ts'
import { deletionObstacles } from './usage.ts'

/** Fields missing from the form keep their value. */
export function updateProduct(ctx: Ctx, id: string, data: RequestData): ProductAnswer {
  const stored = approvedProduct(ctx, 'UPDATE_PRODUCT', id)
  const { cost_price, ...changes } = changesOf(stored, data)
  const isOtherCost = cost_price !== stored.cost_price
  // The cost in the form is that of the viewed fiscal year. Only a changed cost needs an open period.
  if (isOtherCost) assertOpenFor(ctx, 'STOCK')
  const change = {
    action: 'UPDATE_PRODUCT',
    module: 'INVENTORY',
    entityType: 'Product',
    entityId: id,
    // The cost and the warehouses are not columns of the product's own row.
    readRelated: () => {
      const { cost_price, assigned_warehouses } = answer(ctx, id)
      return { cost_price, warehouses: assigned_warehouses.map(({ name }) => name) }
    },
  }
  auditChange(ctx, change, () => {
    if (Array.isArray(data.warehouse_ids)) replaceWarehouses(ctx.companyId, id, data.warehouse_ids)
    if (isOtherCost) setProductCost(ctx, id, cost_price)
    // After `setProductCost`, because the form may contain its own cost for a pack.
    updateRow('products', id, changes)
  })
  return answer(ctx, id)
}

/**
 * Converts a product to another unit, if the rules allow it. No manager's password can be entered here, so the change
 * is refused if it needs one.
 */
export function convertProductUnit(
  ctx: Ctx,
  id: string,
  targetUnit: string,
  rules: ConversionRule | readonly ConversionRule[] = [],
): ProductAnswer {
  const act = { action: 'CONVERT_PRODUCT_UNIT', entityType: 'Product', entityId: id }
  requireApproval(ctx, act, undefined, {})
  const product = getProduct(ctx.companyId, id)
  if (!product) throw new Refusal('Product not found.')
  const unit = normalizeUnit(targetUnit)
  const conversionRules = [rules].flat()
  assertConvertible(product, unit, conversionRules)
  return updateProduct(ctx, id, { unit, conversionRules })
}

/** An archived product keeps its stock and history but is not offered in new documents. */
export function toggleProductActive(ctx: Ctx, id: string, isActive: boolean): ProductAnswer {
  const action = isActive ? 'ACTIVATE_PRODUCT' : 'ARCHIVE_PRODUCT'
  approvedProduct(ctx, action, id)
  const change = { action, module: 'INVENTORY', entityType: 'Product', entityId: id }
  auditChange(ctx, change, () => updateRow('products', id, { is_active: isActive }))
  return answer(ctx, id)
}

export function deleteProduct(ctx: Ctx, id: string): { success: true; message: string } {
  const product = approvedProduct(ctx, 'DELETE_PRODUCT', id)
  const obstacles = deletionObstacles(product)
  if (obstacles.length > 0) {
    throw new Refusal(
      `لا يمكن حذف المنتج "${product.name}" لارتباطه بسجلات تاريخية (${obstacles.join('، ')}). لحماية سلامة الحسابات ومطابقة المخزون، يمكنك أرشفة/تعطيل المنتج بدلاً من حذفه.`,
    )
  }
  db.transaction(() => {
    // Write the audit record first, while the name can still be read.
    record(ctx, 'DELETE_PRODUCT', id)
    db.run('DELETE FROM products WHERE id = ?', id)
  })
  return { success: true, message: 'تم حذف المنتج بنجاح.' }
}

function approvedProduct(ctx: Ctx, action: string, id: string): ProductAnswer {
  requireApproval(ctx, { action, entityType: 'Product', entityId: id })
  const product = getProduct(ctx.companyId, id)
  if (!product) throw new Refusal(MISSING_PRODUCT)
  return product
}

const answer = ({ companyId }: Ctx, id: string) => getProduct(companyId, id) as ProductAnswer

function record(ctx: Ctx, action: string, entityId: string): void {
  auditBy(ctx, { action, module: 'INVENTORY', entityType: 'Product', entityId })
}
