import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { readField } from '../requests.ts'

/** Refuses components that contain the product itself, directly or through their own bills. */
export function detectCircularBOM(
  companyId: string,
  targetProductId: string,
  items: readonly RequestData[],
  currentBomId = '',
): void {
  if (!targetProductId) return
  const components = items.map((item) => textOf(readField(item, 'rawMaterialId')) || textOf(item.product_id))
  if (components.includes(targetProductId)) {
    throw new Refusal('لا يمكن أن يحتوي المنتج التام على نفسه كأحد مكونات التصنيع المباشرة (Circular BOM).')
  }

  const nameOf = (id: string) => findOwned<{ name: string }>('products', companyId, id)?.name ?? id
  const madeOf = componentsOfAll(companyId, currentBomId)
  const visited = new Set<string>()
  const visit = (productId: string, path: readonly string[]): void => {
    const walked = [...path, productId]
    if (productId === targetProductId) {
      throw new Refusal(
        `تم اكتشاف تبعية دائرية غير صالحة في شجرة المنتج (Circular Multi-Level BOM Dependency): المنتج مطلوب لتصنيع مكوناته (${walked.map(nameOf).join(' -> ')}).`,
      )
    }
    if (visited.has(productId)) return
    visited.add(productId)
    for (const { component } of madeOf.get(productId) ?? []) visit(component, walked)
  }
  for (const component of components) visit(component, [targetProductId])
}

/** The components of each product over all its bills, inactive ones included. */
function componentsOfAll(companyId: string, exceptBomId: string) {
  const parts = db.all<{ product: string; component: string }>(
    `SELECT bom.finished_product_id AS product, item.raw_material_id AS component
     FROM boms bom JOIN bom_items item ON item.bom_id = bom.id
     WHERE bom.company_id = ? AND bom.id <> ? ORDER BY bom.rowid, item.rowid`,
    companyId,
    exceptBomId,
  )
  return Map.groupBy(parts, ({ product }) => product)
}
