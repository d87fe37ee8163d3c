import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { registerDocumentKinds, type SourceDocument, type SourcedMove } from '../ledger/documentKinds.ts'
import type { ProductionOrder } from './records.ts'
import { postsManufacturing } from './settings.ts'

const ORDER_STATES: Readonly<Record<string, string>> = {
  COMPLETED: 'مكتمل',
  PARTIALLY_COMPLETED: 'مكتمل جزئياً',
  IN_PROGRESS: 'قيد التشغيل',
  RELEASED: 'محرر ومصرح',
  CANCELLED: 'ملغي',
}
const MATERIAL_BACK: Readonly<Record<string, string>> = {
  PRODUCTION_RETURN: 'إرجاع مواد متبقية من التشغيل',
  PRODUCTION_REVERSAL: 'عكس حركة تشغيل (إلغاء أمر)',
  FINISHED_GOODS_REVERSAL: 'عكس استلام منتج تام',
}

/** Includes types written by earlier versions. */
const MOVES = {
  PRODUCTION_ORDER: 'production',
  PRODUCTION: 'production',
  PRODUCTION_ISSUE: 'production',
  PRODUCTION_RETURN: 'materialBack',
  PRODUCTION_REVERSAL: 'materialBack',
  FINISHED_GOODS_RECEIPT: 'production',
  FINISHED_GOODS_REVERSAL: 'productBack',
  MANUFACTURING: 'production',
} as const

registerDocumentKinds({
  name: 'أمر الإنتاج',
  table: 'production_orders',
  number: 'order_number',
  entries: Object.keys(MOVES),
  list: 'automated',
  moves: MOVES,
  // A cancelled order has taken all of its material back, so its moves count as never written. If they lie in
  // several years, each of them counts, because every year has its own stock.
  undoes: `IIF(status = 'CANCELLED' AND 1 >= (SELECT COUNT(DISTINCT fiscal_year_id) FROM stock_moves moved
    WHERE moved.company_id = document.company_id AND moved.reference_id = document.id), id, NULL)`,
  isUnbooked: (companyId) => !postsManufacturing(companyId),
  bringsGoods: {
    as: ['PRODUCTION_ORDER', 'PRODUCTION', 'FINISHED_GOODS_RECEIPT'],
    when: "status <> 'CANCELLED'",
  },
  source: productionOrder,
})

function productionOrder(move: SourcedMove): SourceDocument | undefined {
  const order = findOrder(move)
  if (!order) return undefined
  const { company_id, reference_type, type, created_at } = move
  const product = findOwned<{ name: string; sku: string | null }>('products', company_id, order.product_id)
  return {
    type: 'PRODUCTION_ORDER',
    type_label:
      MATERIAL_BACK[reference_type ?? ''] ??
      (type === 'IN' ? 'استلام منتج تام مصنع (أمر إنتاج)' : 'صرف مواد وخامات (أمر إنتاج)'),
    id: order.id,
    document_number: order.order_number,
    document_date: order.start_date || created_at?.slice(0, 10) || '—',
    status: order.status,
    status_label: ORDER_STATES[order.status] ?? order.status,
    party_name: product ? `المنتج التام: ${product.name} (${product.sku ?? ''})` : '',
    planned_quantity: order.target_quantity,
    produced_quantity: order.produced_quantity,
    bom_name: findOwned<{ name: string | null }>('boms', company_id, order.bom_id)?.name,
    can_view: true,
    view_action: 'viewProductionOrder',
  }
}

/** Stock moves of earlier versions refer to the material issue or the receipt instead of the order. */
function findOrder({ company_id, reference_id }: SourcedMove): ProductionOrder | undefined {
  return db.get<ProductionOrder>(
    `SELECT * FROM production_orders WHERE company_id = ? AND id IN (?,
       (SELECT production_order_id FROM production_material_issues WHERE id = ?),
       (SELECT production_order_id FROM production_finished_goods_receipts WHERE id = ?))`,
    company_id,
    reference_id,
    reference_id,
    reference_id,
  )
}
