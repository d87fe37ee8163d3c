import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { postedAs } from './checks.ts'
import { isTypeByHand, type JournalEntry } from './writer.ts'

/** The documents that write entries and take them back themselves: their table, their number, what they are called. */
const DOCUMENTS = [
  ['sales_invoices', 'invoice_number', 'فاتورة المبيعات'],
  ['purchase_invoices', 'invoice_number', 'فاتورة المشتريات'],
  ['sales_returns', 'return_number', 'مردود المبيعات'],
  ['purchase_returns', 'return_number', 'مردود المشتريات'],
  ['erp_payments', 'voucher_number', 'السند المالي'],
  ['warehouse_documents', 'document_number', 'سند المخزن'],
  ['payroll_runs', 'code', 'مسير الرواتب'],
  ['employee_advances', 'code', 'سلفة الموظف'],
] as const

/**
 * Refuses to undo by hand what a document has written, the reversals of its own included: the accounts would move, and
 * the document, its party and its goods would stay as they are.
 */
export function assertUndoneInJournal(entry: JournalEntry): void {
  const { company_id, reference_type, reference_id } = entry
  const reversed =
    reference_type === 'REVERSAL' && findOwned<JournalEntry>('journal_entries', company_id, reference_id)
  if (reversed) {
    assertUndoneInJournal(reversed)
    return
  }
  const type = postedAs(entry)
  if (type === 'PRODUCT_OPENING') assertNoOpeningStock(entry)
  else if (!isTypeByHand(type)) assertNoDocument(entry)
}

function assertNoDocument({ company_id, reference_id }: JournalEntry): void {
  for (const [table, column, name] of DOCUMENTS) {
    const document = findOwned<Record<string, unknown>>(table, company_id, reference_id)
    if (document) {
      throw new Refusal(
        `هذا القيد أنشأه مستند (${name} رقم ${document[column]}) ولا يمكن عكسه من دفتر اليومية. يرجى فتح المستند وإلغاؤه من شاشته.`,
      )
    }
  }
}

function assertNoOpeningStock({ id, company_id, reference_id }: JournalEntry): void {
  const product = db.get<{ name: string }>(
    `SELECT product.name FROM stock_moves move JOIN products product ON product.id = move.product_id
     WHERE move.company_id = ? AND (move.id = ? OR move.reference_id = ?)`,
    company_id,
    reference_id,
    id,
  )
  if (!product) return
  throw new Refusal(
    `هذا القيد أنشأه الرصيد المخزني الافتتاحي للصنف (${product.name}) ولا يمكن عكسه من دفتر اليومية. يرجى تصحيح الكمية بسند تسوية مخزنية للصنف.`,
  )
}
