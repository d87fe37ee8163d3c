import { findOwned } from '../db/owned.ts'
import { registerDocumentKinds, type SourceDocument, type SourcedMove } from '../ledger/documentKinds.ts'

interface InvoiceRow {
  id: string
  invoice_number: string
  invoice_date: string
  status: string
  total_amount: number | null
  customer_id?: string | null
  supplier_id?: string | null
}

const INVOICE_STATES: Readonly<Record<string, string>> = {
  POSTED: 'مرحلة ومعتمدة',
  PAID: 'مرحلة ومعتمدة',
  VOID: 'ملغاة',
  CANCELLED: 'ملغاة',
}

const VOUCHER = { table: 'erp_payments', number: 'voucher_number' }

registerDocumentKinds(
  {
    name: 'فاتورة المبيعات',
    table: 'sales_invoices',
    number: 'invoice_number',
    entries: ['SALES', 'SALES_INVOICE'],
    list: 'salesInvoices',
    moves: {
      SALES_INVOICE: 'average',
      SALES_INVOICE_EDIT: 'correction',
      SALES_INVOICE_CANCEL: 'reversal',
    },
    source: salesInvoice,
  },
  {
    name: 'فاتورة المشتريات',
    table: 'purchase_invoices',
    number: 'invoice_number',
    entries: ['PURCHASE', 'PURCHASE_INVOICE'],
    list: 'purchaseInvoices',
    moves: {
      PURCHASE_INVOICE: 'own',
      PURCHASE_INVOICE_CANCEL: 'reversal',
      PURCHASE: 'own',
      PURCHASE_RECEIPT: 'own',
    },
    bringsGoods: {
      as: ['PURCHASE_INVOICE', 'PURCHASE', 'PURCHASE_RECEIPT'],
      when: "status NOT IN ('CANCELLED', 'DRAFT', 'VOID')",
    },
    source: purchaseInvoice,
  },
  {
    name: 'مردود المبيعات',
    table: 'sales_returns',
    number: 'return_number',
    entries: ['SALES_RETURN'],
    list: 'automated',
    moves: { SALES_RETURN: 'average', SALES_RETURN_CANCEL: 'reversal' },
  },
  {
    name: 'مردود المشتريات',
    table: 'purchase_returns',
    number: 'return_number',
    entries: ['PURCHASE_RETURN'],
    list: 'automated',
    moves: { PURCHASE_RETURN: 'average', PURCHASE_RETURN_CANCEL: 'reversal' },
    undoes: 'original_invoice_id',
  },
  { name: 'سند القبض', ...VOUCHER, entries: ['CUSTOMER_RECEIPT', 'RECEIPT'], list: 'receipts' },
  { name: 'سند الصرف', ...VOUCHER, entries: ['SUPPLIER_PAYMENT', 'PAYMENT'], list: 'payments' },
  { name: 'السند المالي', ...VOUCHER, entries: ['PAYMENT_VOUCHER'], list: 'vouchers' },
  {
    name: 'سند المصروف',
    table: 'expenses',
    number: 'expense_number',
    entries: ['EXPENSE'],
    list: 'automated',
    // The account of an expense may be that of a customer or supplier.
    updatesPartyBalances: true,
    undoneBy: 'JOURNAL',
  },
)

function salesInvoice(move: SourcedMove): SourceDocument | undefined {
  const row = findOwned<InvoiceRow>('sales_invoices', move.company_id, move.reference_id)
  const isCancelled = move.reference_type === 'SALES_INVOICE_CANCEL'
  return (
    row && {
      type: 'SALES_INVOICE',
      type_label: isCancelled ? 'فاتورة مبيعات ملغاة' : 'فاتورة مبيعات',
      party_name: nameOf('customers', move, row.customer_id) ?? 'عميل نقدي',
      view_action: 'viewSalesInvoice',
      ...invoiceFacts(row),
    }
  )
}

function purchaseInvoice(move: SourcedMove): SourceDocument | undefined {
  const row = findOwned<InvoiceRow>('purchase_invoices', move.company_id, move.reference_id)
  return (
    row && {
      type: 'PURCHASE_INVOICE',
      type_label: 'فاتورة مشتريات',
      party_name: nameOf('suppliers', move, row.supplier_id) ?? 'مورد عام',
      view_action: 'viewPurchaseInvoice',
      ...invoiceFacts(row),
    }
  )
}

function invoiceFacts({ id, invoice_number, invoice_date, status, total_amount }: InvoiceRow) {
  return {
    id,
    document_number: invoice_number,
    document_date: invoice_date,
    status,
    status_label: INVOICE_STATES[status] ?? 'مسودة',
    total_amount,
    can_view: true,
  }
}

function nameOf(table: string, { company_id }: SourcedMove, id: string | null | undefined) {
  return findOwned<{ name: string | null }>(table, company_id, id)?.name
}
