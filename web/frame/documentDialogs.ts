import type { MemberFor } from '../kit/index.ts'

interface Dialog {
  call: MemberFor<[id: string]>
  types: readonly string[]
}

/** The dialogs that show documents, by the reference types of their journal entries and stock moves. */
const DIALOGS = [
  { call: 'openViewSalesInvoiceModal', types: ['SALES', 'SALES_INVOICE'] },
  { call: 'openViewPurchaseInvoiceModal', types: ['PURCHASE', 'PURCHASE_INVOICE'] },
  { call: 'openViewSalesReturnModal', types: ['SALES_RETURN'] },
  { call: 'openViewPurchaseReturnModal', types: ['PURCHASE_RETURN'] },
  {
    call: 'openViewPaymentModal',
    types: ['CUSTOMER_RECEIPT', 'SUPPLIER_PAYMENT', 'RECEIPT', 'PAYMENT', 'PAYMENT_VOUCHER'],
  },
  { call: 'openViewWarehouseDocModal', types: ['WAREHOUSE_DOCUMENT', 'WAREHOUSE', 'STOCK_MOVE'] },
  {
    call: 'openProductionOrderDetailsModal',
    types: [
      'PRODUCTION_ORDER',
      'PRODUCTION',
      'PRODUCTION_ISSUE',
      'PRODUCTION_RETURN',
      'PRODUCTION_REVERSAL',
      'FINISHED_GOODS_RECEIPT',
      'FINISHED_GOODS_REVERSAL',
      'MANUFACTURING',
    ],
  },
  // Of the opening entries, only those of a product's opening stock have a document: its stock move.
  { call: 'openStockMovementDetailsModal', types: ['OPENING', 'PRODUCT_OPENING'] },
  { call: 'openProductLedgerModal', types: ['COST_CHANGE'] },
  { call: 'openViewJournalEntryModal', types: ['REVERSAL'] },
] as const satisfies readonly Dialog[]

/** The `erpModules` member that shows the document with an entry's or move's `reference_id`. */
export const findDocumentDialog = (type: string) =>
  DIALOGS.find(({ types }: Dialog) => types.includes(type))?.call
