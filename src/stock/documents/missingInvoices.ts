import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'

/**
 * The hint for a purchase invoice whose goods may already be in stock, because a receipt with the purpose `PURCHASE` has
 * recorded them before their invoice arrived. Only the user knows whether this is the same delivery.
 */
export function hintOfEarlierReceipt(companyId: string, productIds: readonly string[]): string | undefined {
  const { sql, params } = inList('item.product_id', productIds)
  const receipts = db.all<{ document_number: string }>(
    // The unary plus keeps SQLite from reading all documents by their number, instead of those with this purpose.
    `SELECT document_number FROM warehouse_documents document
     WHERE company_id = ? AND doc_type = 'RECEIPT' AND purpose = 'PURCHASE' AND status = 'POSTED'
       AND reversal_document_id IS NULL
       AND EXISTS (SELECT 1 FROM warehouse_document_items item WHERE item.document_id = document.id AND ${sql})
     ORDER BY +document_number`,
    companyId,
    ...params,
  )
  if (receipts.length === 0) return undefined
  const numbers = receipts.map(({ document_number }) => document_number).join('، ')
  return `دخلت أصناف من هذه الفاتورة قبل وصول فاتورتها (${numbers}). إن كانت البضاعة نفسها، فاعكس سندها من «سندات المخازن» أو اطلب ذلك من أمين المستودعات، وإلا بقيت في المخزون وفي حساب الموردين مرتين.`
}
